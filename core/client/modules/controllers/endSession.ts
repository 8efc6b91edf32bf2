/** The ways out: the end of the program, before which the session is closed in order, and the login of another user. */

import { ovConst } from "../../source/service/ovConst.ts";
import { keepUsers } from "../../source/service/ovUsersSmallInfo/lastUsers.ts";
import { session } from "../../source/service/session.ts";
import { CMD } from "../cmd/cmd.ts";
import { tellHost, within } from "../ovtools/other/askHost.ts";
import type { RootScope } from "../ovtools/other/ovComponents.ts";
import type { OvStatistics } from "../ovtools/other/ovStatistics.ts";
import { ovService } from "../ovtools/ovService/ovServices.ts";

/** Whatever could not be stored by then is not worth a program that can't be closed. */
const patience = 3000;

/** What somebody has said is nowhere else: for that a slow computer gets more time. */
const recordingPatience = 15_000;

const keepRecording = (root: RootScope) => within(recordingPatience, Promise.resolve(root.$broadcast("keepRecording")));

export async function quitProgram(root: RootScope, statistics?: OvStatistics): Promise<void> {
  if (!ovConst.LoggedIn) {
    await keepRecording(root);
    setTimeout(tellHost, 10, CMD.ce_quit_from_program);
    return;
  }
  root.$broadcast("stopCurrentCall");
  root.hotKeyDispatcher.removePreset("SYSTEM_EVENTS");
  await Promise.all([within(patience, keepUsers(root)), keepRecording(root)]);

  tellHost(CMD.ce_hide_window);
  root.SendCMDToServer([CMD.cs_quit, ovConst.SessionID]);
  const { ServerInfo, UserInfo } = ovConst;
  if (statistics) await within(patience, statistics.saveStat(ServerInfo.ID, UserInfo.UIN));
  tellHost(CMD.ce_quit_from_program);
}

/** How long the server gets to hear the farewell. */
const farewell = 200;

/** Back to the login screen, which then waits for a login by hand. */
export async function logOut(root: RootScope): Promise<void> {
  root.$broadcast("stopCurrentCall");
  root.$broadcast("saveStat", [ovConst.ServerInfo.ID, ovConst.UserInfo.UIN]);
  ovService.ClearSessionSettings(true, true);
  await keepRecording(root);
  root.SendCMDToServer([ovConst.lockInterface, CMD.cs_quit, ovConst.SessionID]);
  setTimeout(() => {
    session.change("out");
    history.replaceState(null, "", location.pathname);
    location.reload();
  }, farewell);
}
