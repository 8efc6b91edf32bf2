import type { OVPrivatesList } from "./ovPrivatesList.ts";
import { userFields } from "./privateDialog.ts";

/** A partner's new name or picture shows in his dialog as soon as the user directory has it. */
export function updatePartnerNames(list: OVPrivatesList): void {
  const { root } = list;
  root.$on("setAllUsersInfo", (_event, [users]) => {
    for (const { UIN } of users) {
      const dialog = list.get(UIN);
      if (!dialog) continue;
      const { info } = dialog;
      const news = userFields(root.$broadcast("getUserSmallInfo", [info.UIN]));
      const isNewProfile = news.ChangeID !== undefined && news.ChangeID !== info.ChangeID;
      const isSeen = news.DisplayName !== info.DisplayName || news.Avatar !== info.Avatar;
      if (isSeen) list.merge({ ...news, UIN: info.UIN });
      else if (isNewProfile) info.ChangeID = Number(news.ChangeID);
      if (!isNewProfile) continue;
      // It is asked for anew.
      dialog.profile = {};
      root.$broadcast("profileChanged", [info.UIN]);
    }
  });
}
