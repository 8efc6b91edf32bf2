import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";

/**
 * Tells that the connection is being restored, and goes about it. The user can break it off; with `forget` the next start
 * then waits for him to log in.
 * `reason` is what keeps it from being restored, where somebody has to mend that.
 */
export function showReconnectNotice(root: RootScope, forget: boolean, reason = ""): void {
  root.restoreConnection = false;
  root.$broadcast("ReconnectLoop");
  const stop = () => {
    if (forget) ovService.ClearSessionSettings(true, true);
    location.reload();
  };
  const message = `${ovService.Error(CMD.Errors.Disconnected)}\n${ovService.Lang(539)}\n${reason}`.trimEnd();
  root.$broadcast("ErrorMsg", [CMD.Errors.Disconnected, message, [], stop, ovService.Lang(540)]);
}
