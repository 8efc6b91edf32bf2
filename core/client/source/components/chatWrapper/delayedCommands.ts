import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";

const askDelay = 100;

/** Asks for the orders that the server gave while the user was away: those behind the last one that was taken. */
export async function askDelayedCommands(root: RootScope): Promise<void> {
  const { TechID = 0 } = ovConst.UserInfo;
  const known = Number((await root.Storage.options.load()).TechID) || 0;
  if (known === Number(TechID)) return;
  setTimeout(() => root.SendCMDToServer([CMD.cs_get_delayed_commands, ovConst.SessionID, known]), askDelay);
  void root.Storage.options.save({ TechID });
}
