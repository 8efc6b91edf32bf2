import type { OVPrivatesList } from "./ovPrivatesList.ts";
import { userFields } from "./privateDialog.ts";

/** A partner's new name or picture shows in his dialog as soon as the user directory has it. */
export function partnerNews(list: OVPrivatesList): void {
  const { root } = list;
  root.$on("setAllUsersInfo", (_event, [users]) => {
    for (const { UIN } of users) {
      const info = list.get(UIN)?.info;
      if (!info) continue;
      const news = userFields(root.$broadcast("getUserSmallInfo", [info.UIN]));
      if (news.DisplayName === info.DisplayName && news.Avatar === info.Avatar) continue;
      list.merge({ ...news, UIN: info.UIN });
    }
  });
}
