/** Quits the program, or returns to the login screen for another user. */

import { ovConst } from "../../source/service/ovConst.ts";
import { keepUsers } from "../../source/service/ovUsersSmallInfo/lastUsers.ts";
import { session } from "../../source/service/session.ts";
import { CMD } from "../cmd/cmd.ts";
import { tellHost, within } from "../ovtools/other/askHost.ts";
import type { RootScope } from "../ovtools/other/ovComponents.ts";
import type { OvStatistics } from "../ovtools/other/ovStatistics.ts";
import { ovService } from "../ovtools/ovService/ovServices.ts";

/** How long quitting waits for data to be stored. After that the program closes without it. */
const storageTimeoutMs = 3000;

/** A recording exists nowhere else, so slow computers get more time to save it. */
const recordingTimeoutMs = 15_000;

const saveRecording = (root: RootScope) =>
  within(recordingTimeoutMs, Promise.resolve(root.$broadcast("keepRecording")));

export async function quitProgram(root: RootScope, statistics?: OvStatistics): Promise<void> {
  if (!ovConst.LoggedIn) {
    await saveRecording(root);
    setTimeout(tellHost, 10, CMD.ce_quit_from_program);
    return;
  }
  root.$broadcast("stopCurrentCall");
  root.hotKeyDispatcher.removePreset("SYSTEM_EVENTS");
  await Promise.all([within(storageTimeoutMs, keepUsers(root)), saveRecording(root)]);

  tellHost(CMD.ce_hide_window);
  root.SendCMDToServer([CMD.cs_quit, ovConst.SessionID]);
  const { ServerInfo, UserInfo } = ovConst;
  if (statistics) await within(storageTimeoutMs, statistics.saveStat(ServerInfo.ID, UserInfo.UIN));
  tellHost(CMD.ce_quit_from_program);
}

/** Time for the logout command to reach the server before the page reloads. */
const logoutDelayMs = 200;

/** Returns to the login screen. The user then logs in manually. */
export async function logOut(root: RootScope): Promise<void> {
  root.$broadcast("stopCurrentCall");
  root.$broadcast("saveStat", [ovConst.ServerInfo.ID, ovConst.UserInfo.UIN]);
  ovService.ClearSessionSettings(true, true);
  await saveRecording(root);
  root.SendCMDToServer([ovConst.lockInterface, CMD.cs_quit, ovConst.SessionID]);
  setTimeout(() => {
    session.change("out");
    history.replaceState(null, "", location.pathname);
    location.reload();
  }, logoutDelayMs);
}
