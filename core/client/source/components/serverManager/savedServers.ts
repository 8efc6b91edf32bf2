import type { ServerEntry } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost, HostRefusal } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";

/** A server that may not be listed yet. */
type ServerData = Omit<ServerEntry, "ID"> & { ID?: string };

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** A login has reached this server: the next start goes there, also when it was only found on the network. */
    addServerOnSuccessConnect(listId: string): void;
    /** The chat server names another one, for the list or, with `Now`, to change to at once. */
    addNewServerByConfig(server: ServerData & { Now?: unknown }): void;
  }
}

interface SavedServers {
  /** Saves a server in the profile, in its row there or a new one, and lists it. */
  save(server: ServerData): Promise<ServerEntry>;
  /** Deletes the row of a server and takes it off the list. */
  remove(server: ServerEntry): Promise<void>;
}

/** The servers in the profile: those that the user enters, that a login has reached and that a server names. */
export function savedServers(root: RootScope): SavedServers {
  const manager = () => root.UNIT.ctrlServersManager;

  async function save(server: ServerData): Promise<ServerEntry> {
    const { ServHost, Port, ServName = "", ServPass, AltHost = "", AltPort = "", Secured = false, ServerID } = server;
    const password = typeof ServPass === "string" ? ServPass : "";
    const values = [ServHost, Port, ServName, "", password, AltHost, AltPort, Secured] as const;
    const isNew = ServerID === undefined;
    const added = isNew ? await askHost(CMD.ce_add_server, ...values) : undefined;
    if (!isNew) await askHost(CMD.ce_modify_server, ...values, ServerID);
    const saved = { ...server, ...added } as ServerEntry;
    manager().addServerInfo(saved);
    return saved;
  }

  async function remove({ ID, ServerID }: ServerEntry): Promise<void> {
    if (ServerID) await askHost(CMD.ce_del_server, ServerID);
    manager().removeServerByID(ID);
  }

  /** Saves a server that the user has not entered himself. Where its address is saved already, that row is the answer. */
  async function adopt(server: ServerData): Promise<number | undefined> {
    try {
      return (await save(server)).ServerID;
    } catch (failure) {
      if (!(failure instanceof HostRefusal)) throw failure;
      const [, , listId] = failure.params;
      const listed = manager().getServerInfoByID(String(listId));
      // Another server may name this one: where it is and how it is entered stays as the user saved it.
      if (listed) manager().addServerInfo({ ...listed, ServName: server.ServName ?? listed.ServName });
      return listed?.ServerID;
    }
  }

  root.$on("addServerOnSuccessConnect", async (_event, [listId]) => {
    const server = manager().getServerInfoByID(listId);
    const row = server?.ServerID ?? (server && (await adopt(server)));
    if (row !== undefined) root.$broadcast("saveCurrentServerID", [row]);
  });
  root.$on("addNewServerByConfig", async (_event, [{ Now, ...server }]) => {
    if (!server.ServHost || !Number(server.Port))
      return console.warn("The server names another one without its address");
    const row = await adopt({ ...server, Secured: true });
    // Who is there already would come back to the same order with every login.
    const isHere = row === manager().getServerInfoByID(ovConst.ServerInfo.ID ?? "")?.ServerID;
    if (!ovService.convertIntToBool(Now) || row === undefined || isHere) return;
    const { pwd, rm, servPwd } = ovConst.LoginInfo;
    manager().setAutoConnectInfo(pwd, rm, servPwd);
    root.$broadcast("saveCurrentServerID", [row]);
    location.reload();
  });
  return { save, remove };
}
