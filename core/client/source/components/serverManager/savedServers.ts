import type { ServerEntry } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost, HostRefusal } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";

/** A server that may not be in the list yet. */
type ServerData = Omit<ServerEntry, "ID"> & { ID?: string };

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /**
     * Called after a successful login. The next start connects to this server, even if it was only found on the
     * network.
     */
    addServerOnSuccessConnect(listId: string): void;
    /** Called when the chat server announces another one, to be listed or, with `Now`, to be used at once. */
    addNewServerByConfig(server: ServerData & { Now?: unknown }): void;
  }
}

interface SavedServers {
  /** Saves a server in the profile, in its existing row or a new one, and lists it. */
  save(server: ServerData): Promise<ServerEntry>;
  /** Deletes a server from the profile and the list. */
  remove(server: ServerEntry): Promise<void>;
}

/** The servers in the profile: entered by the user, reached by a login, or announced by another server. */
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

  /**
   * Saves a server that the user hasn't entered. Returns its row, or the existing row if its address is already saved.
   */
  async function adopt(server: ServerData): Promise<number | undefined> {
    try {
      return (await save(server)).ServerID;
    } catch (failure) {
      if (!(failure instanceof HostRefusal)) throw failure;
      const [, , listId] = failure.params;
      const listed = manager().getServerInfoByID(String(listId));
      // A server that announces this one may change its name, but not the other values, which the user has saved.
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
    // A client that already uses this server must not reload, as it would do so after each login.
    const isCurrent = row === manager().getServerInfoByID(ovConst.ServerInfo.ID ?? "")?.ServerID;
    if (!ovService.convertIntToBool(Now) || row === undefined || isCurrent) return;
    manager().saveLogin();
    root.$broadcast("saveCurrentServerID", [row]);
    location.reload();
  });
  return { save, remove };
}
