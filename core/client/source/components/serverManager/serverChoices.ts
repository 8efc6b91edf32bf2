import type { ServerEntry } from "../../../modules/cmd/channelRecords.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";
import { inOneLine } from "../../ui/markup.ts";

/** A server as the user chooses it from a list. */
export interface ServerChoice {
  id: string;
  name: string;
  address: string;
  /** Both in one line. */
  label: string;
  /** Saved in the profile; the others were only found on the network. */
  isSaved: boolean;
}

/**
 * The servers that the client knows, saved ones first, and the one that a login goes to: the current one, else the one
 * that is wanted, else that of the last login, else the first.
 */
export function serverChoices(root: RootScope, wanted = ""): { servers: ServerChoice[]; chosen: string } {
  const manager = root.UNIT.ctrlServersManager;
  const servers = manager.mapServers(choiceOf).sort((a, b) => Number(b.isSaved) - Number(a.isSaved));
  const { ServerInfo, ClientSettings } = ovConst;
  const current = ServerInfo.ID || wanted || manager.getServerIdByServID(ClientSettings.ServID);
  const chosen = (servers.find(({ id }) => id === current) ?? servers[0])?.id ?? "";
  if (chosen !== ServerInfo.ID) manager.setCurrentServerByID(chosen);
  return { servers, chosen };
}

function choiceOf({ ID, ServerID, ServName, ServHost, Port }: ServerEntry): ServerChoice {
  const name = inOneLine(ServName ?? "");
  const address = inOneLine(`${ServHost}: ${Port}`);
  return { id: ID, name, address, label: name ? `${name}, ${address}` : address, isSaved: ServerID !== undefined };
}
