import type { OVPrivatesList } from "./ovPrivatesList.ts";
import { userFields } from "./privateDialog.ts";

/** Updates the name and picture of partners when the user directory changes. */
export function updatePartnerNames(list: OVPrivatesList): void {
  const { root } = list;
  root.$on("setAllUsersInfo", (_event, [users]) => {
    for (const { UIN } of users) {
      const dialog = list.get(UIN);
      if (!dialog) continue;
      const { info } = dialog;
      const fields = userFields(root.$broadcast("getUserSmallInfo", [info.UIN]));
      const isNewProfile = fields.ChangeID !== undefined && fields.ChangeID !== info.ChangeID;
      const hasVisibleChange = fields.DisplayName !== info.DisplayName || fields.Avatar !== info.Avatar;
      if (hasVisibleChange) list.merge({ ...fields, UIN: info.UIN });
      else if (isNewProfile) info.ChangeID = Number(fields.ChangeID);
      if (!isNewProfile) continue;
      // Clears the cache, so that the profile is requested again.
      dialog.profile = {};
      root.$broadcast("profileChanged", [info.UIN]);
    }
  });
}
