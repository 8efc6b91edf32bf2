import { CMD } from "../../client/modules/cmd/cmd.ts";
import { DbWork } from "../DbWork.ts";
import { error, immediately, important, info, messageOf, warn } from "../quorlConsole.ts";
import { TOKEN_WHERE } from "./clientCMD/login.ts";
import { buildCommand } from "./clientCMD.ts";
import type { LoginContext } from "./loginContext.ts";
import type { ClientConnect } from "./ovconnect.ts";
import * as tokenStore from "./tokenStore.ts";

/**
 * Remembers a login without storing its password. After a login with "remember me", the host requests a reusable token
 * from the server, stores it encrypted in the profile and deletes the password. The page then gets a sentinel in place
 * of the password, and a login with the sentinel becomes a login by token. Only one token is stored at a time.
 */
const TOKEN_LIFE_DAYS = 30;
const TOKEN_REUSABLE = 1;

const rows = DbWork.do.reconnectToken;

let restartApp: (() => void) | undefined;
let isRestarting = false;

/** Sets the function that restarts the client when a token turns out to be invalid. */
export function setRestartApp(restart: () => void): void {
  restartApp = restart;
  isRestarting = false;
}

/**
 * Decides whether this login uses the token, once the server's ID is known. Returns false if there is no way to log in:
 * the client then restarts and asks for the password.
 */
export function resolveTokenLogin(connection: ClientConnect): boolean {
  const { UserInfo } = connection;
  // A typed password is sent as it is. The stored token may have become invalid when the password was changed.
  if (UserInfo.pass !== tokenStore.getSentinel()) return true;
  try {
    UserInfo.Token = readToken(connection);
  } catch (failure) {
    info(`(token) resolve: token unusable, reason - ${messageOf(failure)}`);
    return !dropTokenAndRestart(messageOf(failure));
  }
  UserInfo.authType = CMD.cs_login_by_token;
  info("(token) resolve: OK, login by token");
  return true;
}

function readToken({ ServerInfo }: ClientConnect): string {
  const [row] = rows.get();
  if (!row) throw new Error("no stored token");
  if (row.serv_id !== String(ServerInfo.ID)) throw new Error("token belongs to another server");
  // Both are times of the server, because this computer's clock may be wrong.
  const expires = tokenStore.parseServerDT(row.expired);
  const now = tokenStore.parseServerDT(ServerInfo.CurrentDT);
  if (!expires || !now || expires <= now) throw new Error("token expired");
  return tokenStore.decrypt(row.token, row.enc);
}

/**
 * Deletes the invalid token and restarts the client, at most once. Returns false if the token can't be deleted, because
 * it would be used again after the restart.
 */
export function dropTokenAndRestart(reason: string): boolean {
  if (isRestarting) return true;
  important(`(token) dead token, dropping and restarting client. Reason: ${reason}`);
  try {
    dropAllTokens();
  } catch (failure) {
    immediately(`FATAL (token) can't delete dead token: ${messageOf(failure)}`);
    return false;
  }
  isRestarting = true;
  if (restartApp) restartApp();
  else error("(token) restart callback is not injected, client not restarted");
  return true;
}

function dropAllTokens(): void {
  try {
    rows.dropAll();
  } catch {
    rows.dropAll();
  }
}

/** The commands that a server needs to refuse a login. They can't change where the next start logs in. */
const refusal: readonly string[] = [CMD.sc_hello, CMD.sc_accept_connection, CMD.sc_error];

/** The server at which this run has last logged in with a password. From then on, only a token from there is stored. */
let passwordAddress = "";

/**
 * Called before a command of the server is processed. If the user logs in at another server, deletes the stored token
 * and turns automatic login off, unless the login is refused. That server could claim the ID to which the token belongs,
 * or order a change to a server that does, and the next start would send the token there.
 */
export function dropTokenOfOtherServer({ host, port, pass }: LoginContext, code: string): void {
  if (pass === tokenStore.getSentinel() || refusal.includes(code)) return;
  const address = `${host}:${port}`;
  if (address === passwordAddress) return;
  try {
    // Until this login is finished, the next start would still go to the last server, with the token of this one.
    const { uin = "", nick = "" } = DbWork.do.system.loadPrvPwd() ?? {};
    if (rows.get().length) DbWork.do.system.saveAutoconnect(false, uin, nick);
    dropAllTokens();
    passwordAddress = address;
  } catch (failure) {
    error(`(token) can't delete the token of the last server: ${messageOf(failure)}`);
  }
}

/**
 * Called after a login. Keeps only the token of this server and user, and requests one if there is none. A failure
 * doesn't affect the login.
 */
export function processReconnectToken(connection: ClientConnect): void {
  const servId = String(connection.ServerInfo.ID ?? "");
  if (!servId) {
    warn("(token) the server has not told who it is, no token is kept for it");
    return;
  }
  const uin = String(connection.UserInfo.UIN);
  try {
    tokenStore.cancelIfOther(servId, uin);
    rows.dropOther(servId, uin);
    if (rows.get().length) {
      clearStoredPassword();
      return;
    }
    if (!connection.UserInfo.RM || tokenStore.isBusy() || tokenStore.isGivenUp()) return;
    orderToken(connection, servId, uin);
  } catch (failure) {
    tokenStore.noteFailure(`sc_login token chain: ${messageOf(failure)}`);
  }
}

/**
 * Deletes a password that is still stored because the client ended between storing the token and deleting the password.
 */
function clearStoredPassword(): void {
  const stored = DbWork.do.system.loadPrvPwd();
  if (!stored?.pwd && !stored?.srvpwd) return;
  DbWork.do.system.clearPwd();
  info("(token) leftover stored password cleared");
}

function orderToken(connection: ClientConnect, servId: string, uin: string): void {
  const { CurrentDT } = connection.ServerInfo;
  const expired = tokenStore.expiresFrom(CurrentDT, TOKEN_LIFE_DAYS);
  // Without an expiry date, the server would create a token that never expires.
  if (!expired) {
    tokenStore.noteFailure(`bad server CurrentDT, order skipped: ${CurrentDT}`);
    return;
  }
  const order = tokenStore.begin(connection, servId, uin, expired);
  info(
    `(token) order #${order.id} cs_create_token: Where=${TOKEN_WHERE}, Link='', Type=${TOKEN_REUSABLE}, Expired=${expired}, BindIP=false, BindCID=false`,
  );
  connection.tokenRequests.push({ type: TOKEN_REUSABLE, isOwn: true });
  // Bound to neither the connection's ID nor the address: the token is used after a restart, when both may differ.
  const args = [TOKEN_WHERE, "", TOKEN_REUSABLE, expired, false, false];
  connection.SendDataToServer(buildCommand(CMD.cs_create_token, args, connection));
}

/** A pending request for a chat token, sent by the host for itself or by the page for its user. */
export interface TokenRequest {
  type: number;
  isOwn: boolean;
}

/** Records a token request of the page, so that its token isn't mistaken for the host's. */
export function recordPageTokenRequest(connection: ClientConnect, [where, , type]: readonly unknown[]): void {
  if (where === TOKEN_WHERE) connection.tokenRequests.push({ type: Number(type) || 0, isOwn: false });
}

/** Handles a token that the host has requested. Returns false if the page has requested it. */
export function handleCreatedToken(connection: ClientConnect, answer: Record<string, unknown>): boolean {
  if (answer.Where !== TOKEN_WHERE) return false;
  // Answers arrive in the order of the requests. Newer servers also send the type.
  const requests = connection.tokenRequests;
  const sameKind = requests.findIndex(({ type }) => type === Number(answer.Type));
  const [request] = requests.splice(Math.max(sameKind, 0), 1);
  if (request && !request.isOwn) return false;

  const order = tokenStore.accept(connection);
  if (order) {
    info(`(token) sc_token_created accepted for order #${order.id}`);
    storeToken(order, String(answer.Token ?? ""));
  } else {
    warn("(token) sc_token_created is ours, but no matching pending operation - dropped");
  }
  return true;
}

/** Stores the token. Deletes the password only if the stored token can be read back. */
function storeToken({ servId, uin, expired }: tokenStore.TokenOrder, token: string): void {
  try {
    const { data, enc } = tokenStore.encrypt(token);
    rows.set([servId, uin], { token: data, expired, enc });
    if (!isReadable(token)) {
      warn("(token) round-trip check failed, row dropped");
      rows.drop(servId, uin);
      tokenStore.noteFailure("store chain");
      return;
    }
    info(`(token) reconnect token stored, expired ${expired}`);
    DbWork.do.system.clearPwd();
    info("(token) stored password cleared");
    tokenStore.noteSuccess();
  } catch (failure) {
    error(`(token) store failed: ${messageOf(failure)}`);
    tokenStore.noteFailure("store chain");
  }
}

function isReadable(token: string): boolean {
  const [row] = rows.get();
  try {
    return row !== undefined && token !== "" && tokenStore.decrypt(row.token, row.enc) === token;
  } catch {
    return false;
  }
}
