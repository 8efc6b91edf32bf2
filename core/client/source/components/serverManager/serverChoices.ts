import type { ServerEntry } from "../../../modules/cmd/channelRecords.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";
import { toSingleLine } from "../../ui/markup.ts";

/** A server as shown in a list. */
export interface ServerChoice {
  id: string;
  name: string;
  address: string;
  /** Name and address in one line. */
  label: string;
  /** Whether it is saved in the profile. Others were only found on the network. */
  isSaved: boolean;
}

/**
 * Returns the known servers, saved ones first, and the ID of the one for the next login: the current server, else the
 * preferred one, else that of the last login, else the first.
 */
export function serverChoices(root: RootScope, preferred = ""): { servers: ServerChoice[]; chosen: string } {
  const manager = root.UNIT.ctrlServersManager;
  const servers = manager.mapServers(choiceOf).sort((a, b) => Number(b.isSaved) - Number(a.isSaved));
  const { ServerInfo, ClientSettings } = ovConst;
  const current = ServerInfo.ID || preferred || manager.getServerIdByServID(ClientSettings.ServID);
  const chosen = (servers.find(({ id }) => id === current) ?? servers[0])?.id ?? "";
  if (chosen !== ServerInfo.ID) manager.setCurrentServerByID(chosen);
  return { servers, chosen };
}

function choiceOf({ ID, ServerID, ServName, ServHost, Port }: ServerEntry): ServerChoice {
  const name = toSingleLine(ServName ?? "");
  const address = toSingleLine(`${ServHost}: ${Port}`);
  return { id: ID, name, address, label: name ? `${name}, ${address}` : address, isSaved: ServerID !== undefined };
}
