import type { HostError, ServerEntry } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost } from "../../../modules/controllers/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";

/** A server that may not be listed yet. */
export type ServerData = Omit<ServerEntry, "ID"> & { ID?: string };

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** A login has reached a server that was only found on the network. */
    addServerOnSuccessConnect(listId: string): void;
    /** The chat server names another one, for the list or, with `Now`, to change to at once. */
    addNewServerByConfig(server: ServerData & { Now?: unknown }): void;
  }
}

interface Hub {
  /** Forgets the oldest answer that is waited for. */
  shiftFirstCMD(code: string): void;
}

type Refusal = { refused: HostError };

export interface SavedServers {
  /** Saves a server in the profile, in its row there or a new one, and lists it. */
  save(server: ServerData): Promise<ServerEntry | Refusal>;
}

/** The servers in the profile: those that the user enters, that a login has reached and that a server names. */
export function savedServers(root: RootScope, hub: Hub): SavedServers {
  const manager = () => root.UNIT.ctrlServersManager;
  /** The host answers in order, and its refusals don't say which request they are for. */
  const requests: { code: string; refuse(error: HostError): void }[] = [];
  const refuse = (error: HostError) => {
    const first = requests.shift();
    if (!first) return;
    hub.shiftFirstCMD(first.code);
    first.refuse(error);
  };
  root.HostErrors[CMD.errHost.eDuplicateServer] = refuse;
  root.HostErrors[CMD.errHost.eUnknownServerID] = refuse;

  function answered<T>(code: string, answer: Promise<T>): Promise<T | Refusal> {
    return new Promise((resolve) => {
      requests.push({ code, refuse: (refused) => resolve({ refused }) });
      answer.then((data) => {
        requests.shift();
        resolve(data);
      });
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
  return { save };
}
