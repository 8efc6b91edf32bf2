import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { UserActions } from "./rootMembers.ts";

/** Whether the user can open profiles. If the profile view is missing, opening it would only hide the conversation. */
export function canOpenProfile(root: RootScope): boolean {
  const isAllowed = ovService.checkRights(CMD.RS.QAllowViewRemoteUserProfile) && !ovConst.UserInfo.hasInvite;
  return isAllowed && root.$isAnswered("showUserProfile");
}

/** Creates the built-in actions for clicks in rendered markup. */
export function userActions(root: RootScope): UserActions {
  let spinning: ReturnType<typeof setTimeout> | undefined;
  return {
    showUserGeolocation: () => root.$broadcast("showUserGeoposition"),
    openUserProfile(uin) {
      if (canOpenProfile(root)) root.$broadcast("setChatViewAndTools", [{ frame: "UserProfile", params: uin }]);
    },
    refreshUserProcess(icon) {
      icon.classList.add("fa-spin");
      root.$broadcast("getActiveProcess", [Number(root.GetChatID())]);
      clearTimeout(spinning);
      spinning = setTimeout(() => icon.classList.remove("fa-spin"), 5000);
    },
  };
}
