import { CMD } from "../../modules/cmd/cmd.ts";
import { askHost } from "../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "./ovConst.ts";

/**
 * Whether the server answers. Ask before anything that only makes sense at once, such as a call: the pings take up to a
 * minute to notice a dead connection. If the server is silent, the client reconnects and tells the user so.
 */
export async function isServerThere(root: Pick<RootScope, "SendCMDToServer">): Promise<boolean> {
  const isThere = await askHost(CMD.ce_probe_connection);
  // The answer to a ping is how the page learns that the host has closed the connection.
  if (!isThere && ovConst.SessionID) root.SendCMDToServer([CMD.Ping, ovConst.SessionID]);
  return isThere;
}
