import type { Numeric, ServerEntry, ServerValues } from "../../client/modules/cmd/channelRecords.ts";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { Decrypt, Encrypt } from "../crypto.ts";
import { DbWork, type SavedServer, type SavedServerValues } from "../DbWork.ts";
import { findOrvaneServer, getNetworkInterfacesList, type ServerAnswer } from "../net.ts";
import { error, log, reason } from "../quorlConsole.ts";
import { keys } from "../records.ts";
import { testServerConnect } from "../session/probe.ts";
import { type HostContext, type HostHandlers, HostRefusal } from "./handlers.ts";
import { findIdx, findSaved, listIdFor } from "./serverList.ts";

/** Limits for answers to the search. Any computer on the network can send them, without end. */
const maxServers = 200;
const maxTextLength = 200;

/** A server's values as the page sends them, with the row ID of a saved one. */
type SentValues = [...values: ServerValues, rowId?: Numeric];

/** Manages the list of chat servers: those saved in the profile and those found on the local network. */
export function serverHandlers({ servers, send }: HostContext, interfaces = getNetworkInterfacesList) {
  const list = (ServerID: number, values: SentValues, ID = listIdFor(servers, values[0], values[1])): string => {
    const [ServHost, Port, ServName, ServDesc, ServPass, AltHost, AltPort, Secured] = values;
    servers[ID] = { ID, ServerID, ServHost, Port, ServName, ServDesc, ServPass, AltHost, AltPort, Secured };
    return ID;
  };

  const listAnswer = (answer: ServerAnswer, sender: string): void => {
    log(`Find Orvane server: ${sender}`);
    const ID = listIdFor(servers, sender, answer.Port);
    if (!servers[ID] && Object.keys(servers).length >= maxServers) return;
    const { ServName, ServDesc, ...access } = readAnswer(answer);
    const entry = servers[ID] ?? { ID, ServHost: sender, Port: answer.Port };
    // Any computer on the network can answer, so the address and access data of a saved server are never changed.
    const changes = entry.ServerID === undefined ? access : {};
    servers[ID] = { ...entry, ...changes, ServName: ServName ?? entry.ServName, ServDesc: ServDesc ?? entry.ServDesc };
    send(CMD.ec_get_server_list, servers);
  };

  return {
    [CMD.ce_get_server_list]: () => {
      try {
        for (const row of DbWork.do.servers.getList()) list(row.rowid, valuesOf(row));
      } catch (failure) {
        // The page needs a list to start, even an incomplete one.
        error(reason(failure));
      }
      // The search takes seconds, so it runs in the background: each server that it finds is sent to the page at once.
      for (const { ip, mac } of interfaces()) {
        log(`Local IP: ${ip}, MAC: ${mac}`);
        void findOrvaneServer(ip, listAnswer);
      }
      return servers;
    },
    [CMD.ce_test_server_ip]: (host, port) => testServerConnect(host, port),

    [CMD.ce_add_server]: (...values) => {
      const [host, port] = values;
      if (DbWork.do.servers.serverExists(host, port)) {
        throw new HostRefusal(CMD.errHost.eDuplicateServer, [host, port, findIdx(servers, host, port) ?? null]);
      }
      const ServerID = DbWork.do.servers.addServer(rowOf(values));
      return { ServerID, ID: list(ServerID, values) };
    },

    [CMD.ce_modify_server]: (...values) => {
      const [host, port] = values;
      const rowId = values[8];
      if (DbWork.do.servers.serverExists(host, port, rowId)) {
        throw new HostRefusal(CMD.errHost.eDuplicateServer, [host, port]);
      }
      const entry = findSaved(servers, rowId);
      if (!entry) throw new HostRefusal(CMD.errHost.eUnknownServerID, [rowId]);
      DbWork.do.servers.saveServer(rowId, rowOf(values));
      list(Number(rowId), values, entry.ID);
    },

    [CMD.ce_del_server]: (rowId) => {
      DbWork.do.servers.delServer(Number.parseInt(String(rowId), 10));
      const entry = findSaved(servers, rowId);
      if (entry) delete servers[entry.ID];
    },
  } satisfies HostHandlers;
}

/** Returns the values of an answer that have the right type. */
function readAnswer(answer: ServerAnswer): Partial<ServerEntry> {
  const text = (key: string): string | undefined => {
    const value = answer[key];
    return typeof value === "string" ? value.slice(0, maxTextLength) : undefined;
  };
  return {
    ServName: text("ServName"),
    ServDesc: text("ServDesc"),
    ServPass: answer.ServPass === true,
    Secured: Number(answer.Secured) === 1,
    AltHost: text("AltHost"),
    AltPort: Number(answer.AltPort) || undefined,
  };
}

function rowOf(values: SentValues): SavedServerValues {
  const [IP, port, name, description, password, alternate_ip, alternate_port, secure] = values;
  const pwd = password ? Encrypt(keys.StoredPasswordKey, password) : password;
  return { IP, port, name, description, pwd, alternate_ip, alternate_port, secure };
}

function valuesOf(row: SavedServer): ServerValues {
  const password = row.pwd && openPassword(row.pwd);
  return [row.IP, row.port, row.name, row.description, password, row.alternate_ip, row.alternate_port, row.secure];
}

/** Earlier versions stored these passwords unencrypted. */
function openPassword(stored: string): string {
  try {
    return Decrypt(keys.StoredPasswordKey, stored);
  } catch {
    return stored;
  }
}
