/**
 * Reusable server tokens for the page, one for each purpose, in the page's local storage. The token of the remembered
 * login is not among them: it never leaves the host.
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
  /** UTC time as "dd.mm.yyyy.hh.nn.ss". Empty for a token that doesn't expire. */
  expired: string;
}

const timeoutMs = 10_000;
/** Cancels pending requests, by purpose. */
const pendingRequests = new Map<string, AbortController>();

/** Returns the stored token for a purpose, regardless of its user, unless it has expired. */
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

/** Returns the token of a user on a server, by default the current ones, or an empty string. */
function load(where: string, uin: number | string = ovConst.UserInfo.UIN, server = currentServer()): string {
  const stored = peek(where);
  return stored && Number(stored.uin) === Number(uin) && String(stored.servId) === String(server) ? stored.token : "";
}

function save(where: string, token: string, uin: number | string, servId: number | string, expired = ""): void {
  ovService.storage.put(keyOf(where), { token, uin, servId, expired } satisfies StoredToken);
}

/** Deletes the token and cancels a pending request, because its response may belong to a user who has logged out. */
function drop(where: string): void {
  ovService.storage.remove(keyOf(where));
  pendingRequests.get(where)?.abort();
  pendingRequests.delete(where);
}

/**
 * Returns the stored token, or requests a new one from the server. Returns an empty string if the server doesn't
 * respond in time.
 */
async function ensure(scope: Pick<RootScope, "SendCMDToServer">, where: string, days: number): Promise<string> {
  const stored = load(where);
  if (stored) return stored;

  const session = currentSession();
  const expired = ovService.tokenExpireUTC(days);
  const type = ovConst.tokenTypes.REUSABLE;
  const pending = pendingRequests.get(where) ?? new AbortController();
  pendingRequests.set(where, pending);
  const answer = await askServer(scope, [CMD.cs_create_token, where, "", type, expired, false, false], {
    tokenWhere: where,
    tokenType: type,
    timeoutMs,
    signal: pending.signal,
  });
  if (!answer || currentSession() !== session) return "";
  save(where, answer.Token, ovConst.UserInfo.UIN, currentServer(), expired);
  return answer.Token;
}

const keyOf = (where: string) => ovConst.storageFields.reconnectTokenPrefix + where;
const currentServer = () => ovConst.ServerInfo.ID || ovConst.UserInfo.ServID || "";
const currentSession = () => [ovConst.SessionID, ovConst.UserInfo.UIN, currentServer()].join();

const reconnectToken = { peek, load, save, drop, ensure };
registerOvServiceModule("ovServiceReconnectToken", () => ({ reconnectToken }));
