/**
 * Reusable tokens of the server for the page's own use, one for each purpose, kept in the page's storage. The token of
 * the remembered login is none of them: it never leaves the host.
 */

import { ovConst } from "../../../source/service/ovConst.ts";
import { CMD } from "../../cmd/cmd.ts";
import { askServer } from "../other/askServer.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService, registerOvServiceModule } from "./ovServices.ts";

declare module "./ovServices.ts" {
  interface OvService {
    reconnectToken: typeof reconnectToken;
  }
}
interface StoredToken {
  token: string;
  uin: number | string;
  servId: number | string;
  /** UTC as "dd.mm.yyyy.hh.nn.ss"; empty for a token that stays good. */
  expired: string;
}

const timeout = 10_000;
/** Ends the requests under way, by purpose. */
const waiting = new Map<string, AbortController>();

/** The stored token of a purpose, whoever it belongs to, unless it has expired. */
function peek(where: string): StoredToken | undefined {
  const stored = ovService.storage.get(keyOf(where)) as StoredToken | null;
  if (!stored?.token) return undefined;
  const [day = 0, month = 0, ...rest] = String(stored.expired ?? "")
    .split(".")
    .map((field) => Number.parseInt(field, 10));
  const [year = 0, hour = 0, minute = 0, second] = rest;
  if (second !== undefined && Date.UTC(year, month - 1, day, hour, minute, second) <= Date.now()) {
    drop(where);
    return undefined;
  }
  return stored;
}

/** The token of the given user and server, by default the current ones; empty when there is none. */
function load(where: string, uin: number | string = ovConst.UserInfo.UIN, server = currentServer()): string {
  const stored = peek(where);
  return stored && Number(stored.uin) === Number(uin) && String(stored.servId) === String(server) ? stored.token : "";
}

function save(where: string, token: string, uin: number | string, servId: number | string, expired = ""): void {
  ovService.storage.put(keyOf(where), { token, uin, servId, expired } satisfies StoredToken);
}

/** Forgets the token. Whoever waits for one gets none: an answer under way may belong to a user who has left. */
function drop(where: string): void {
  ovService.storage.remove(keyOf(where));
  waiting.get(where)?.abort();
  waiting.delete(where);
}

/** The stored token, or a new one of the server; empty when it gives none in time. */
async function ensure(scope: Pick<RootScope, "SendCMDToServer">, where: string, days: number): Promise<string> {
  const stored = load(where);
  if (stored) return stored;

  const session = currentSession();
  const expired = ovService.tokenExpireUTC(days);
  const type = ovConst.tokenTypes.REUSABLE;
  const end = waiting.get(where) ?? new AbortController();
  waiting.set(where, end);
  const wait = { tokenWhere: where, tokenType: type, patience: timeout, signal: end.signal };
  const answer = await askServer(scope, [CMD.cs_create_token, where, "", type, expired, false, false], wait);
  if (!answer || currentSession() !== session) return "";
  save(where, answer.Token, ovConst.UserInfo.UIN, currentServer(), expired);
  return answer.Token;
}

const keyOf = (where: string) => ovConst.storageFields.reconnectTokenPrefix + where;
const currentServer = () => ovConst.ServerInfo.ID || ovConst.UserInfo.ServID || "";
const currentSession = () => [ovConst.SessionID, ovConst.UserInfo.UIN, currentServer()].join();

const reconnectToken = { peek, load, save, drop, ensure };
registerOvServiceModule("ovServiceReconnectToken", () => ({ reconnectToken }));
