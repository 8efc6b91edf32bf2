import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";

const requestDelayMs = 100;

/** Requests the commands that the server has stored while the user was away, starting after the last one received. */
export async function requestDelayedCommands(root: RootScope): Promise<void> {
  const { TechID = 0 } = ovConst.UserInfo;
  const lastKnownId = Number((await root.Storage.options.load()).TechID) || 0;
  if (lastKnownId === Number(TechID)) return;
  setTimeout(() => root.SendCMDToServer([CMD.cs_get_delayed_commands, ovConst.SessionID, lastKnownId]), requestDelayMs);
  void root.Storage.options.save({ TechID });
}
