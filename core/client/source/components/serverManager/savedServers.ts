import type { HostError, ServerEntry } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";

/** A server that may not be listed yet. */
type ServerData = Omit<ServerEntry, "ID"> & { ID?: string };

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** A login has reached a server that was only found on the network. */
    addServerOnSuccessConnect(listId: string): void;
    /** The chat server names another one, for the list or, with `Now`, to change to at once. */
    addNewServerByConfig(server: ServerData & { Now?: unknown }): void;
  }
}

/** Why the host has not done it. */
export type Refusal = { refused: HostError };

interface SavedServers {
  /** Saves a server in the profile, in its row there or a new one, and lists it. */
  save(server: ServerData): Promise<ServerEntry | Refusal>;
  /** Deletes the row of a server and takes it off the list. */
  remove(server: ServerEntry): Promise<Refusal | undefined>;
}

/** The servers in the profile: those that the user enters, that a login has reached and that a server names. */
export function savedServers(root: RootScope): SavedServers {
  const manager = () => root.UNIT.ctrlServersManager;
  /** The host answers the requests of a kind in order. */
  const requests = new Set<{ code: string; refuse(error: HostError): void }>();
  const refuse = (error: HostError) => [...requests].find(({ code }) => code === error.Cmd)?.refuse(error);
  for (const code of [0, CMD.errHost.eDuplicateServer, CMD.errHost.eUnknownServerID]) root.HostErrors[code] = refuse;

  function answered<T>(code: string, answer: Promise<T>): Promise<T | Refusal> {
    return new Promise((resolve) => {
      const finish = (outcome: T | Refusal) => {
        requests.delete(request);
        resolve(outcome);
      };
      const request = { code, refuse: (refused: HostError) => finish({ refused }) };
      requests.add(request);
      answer.then(finish);
    });
  }

  async function save(server: ServerData): Promise<ServerEntry | Refusal> {
    const { ServHost, Port, ServName = "", ServPass, AltHost = "", AltPort = "", Secured = false, ServerID } = server;
    const password = typeof ServPass === "string" ? ServPass : "";
    const values = [ServHost, Port, ServName, "", password, AltHost, AltPort, Secured] as const;
    const answer =
      ServerID === undefined
        ? await answered(CMD.ce_add_server, askHost(CMD.ce_add_server, ...values))
        : await answered(CMD.ce_modify_server, askHost(CMD.ce_modify_server, ...values, ServerID));
    if (answer && "refused" in answer) return answer;
    const saved = { ...server, ...answer } as ServerEntry;
    manager().addServerInfo(saved);
    return saved;
  }

  async function remove({ ID, ServerID }: ServerEntry): Promise<Refusal | undefined> {
    const answer = ServerID && (await answered(CMD.ce_del_server, askHost(CMD.ce_del_server, ServerID)));
    if (answer) return answer;
    manager().removeServerByID(ID);
    return;
  }

  /** Saves a server that the user has not entered himself. Where its address is saved already, that row is the answer. */
  async function adopt(server: ServerData): Promise<number | undefined> {
    const saved = await save(server);
    if (!("refused" in saved)) return saved.ServerID;
    const [, , listId] = saved.refused.params;
    const listed = manager().getServerInfoByID(String(listId));
    if (listed) manager().addServerInfo({ ...server, ID: listed.ID, Secured: listed.Secured ?? false });
    return listed?.ServerID;
  }

  root.$on("addServerOnSuccessConnect", async (_event, [listId]) => {
    const server = manager().getServerInfoByID(listId);
    if (!server || server.ServerID !== undefined) return;
    const row = await adopt(server);
    if (row !== undefined) root.$broadcast("saveCurrentServerID", [row]);
  });
  root.$on("addNewServerByConfig", async (_event, [{ Now, ...server }]) => {
    const row = await adopt({ ...server, Secured: true });
    if (!ovService.convertIntToBool(Now) || row === undefined) return;
    const { pwd, rm, servPwd } = ovConst.LoginInfo;
    manager().setAutoConnectInfo(pwd, rm, servPwd);
    root.$broadcast("saveCurrentServerID", [row]);
    location.reload();
  });
  return { save, remove };
}
