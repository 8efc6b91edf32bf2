import { CMD } from "../../modules/cmd/cmd.ts";
import { askHost } from "../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "./ovConst.ts";

/**
 * Whether the server responds. Check it before an action that only makes sense immediately, such as a call: the regular
 * pings take up to a minute to detect a lost connection. If the server doesn't respond, the client reconnects and shows
 * that.
 */
export async function isServerThere(root: Pick<RootScope, "SendCMDToServer">): Promise<boolean> {
  const isThere = await askHost(CMD.ce_probe_connection);
  // The failed ping tells the page that the host has closed the connection.
  if (!isThere && ovConst.SessionID) root.SendCMDToServer([CMD.Ping, ovConst.SessionID]);
  return isThere;
}
