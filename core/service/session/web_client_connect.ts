import { CMD } from "../../client/modules/cmd/cmd.ts";
import { isSecretCMD } from "../../client/modules/cmd/secretCommands.ts";
import { error, log, logLevel, messageOf } from "../quorlConsole.ts";
import { StringToObj } from "../text.ts";
import type { Argument } from "./clientCMD/rows.ts";
import { buildCommand, ClientToServCMD } from "./clientCMD.ts";
import { makeLoginContext, passwordsForPage } from "./loginContext.ts";
import { GetConnection, MakeClientConnection } from "./ovconnect.ts";
import { recordPageTokenRequest } from "./tokenChain.ts";

/** Sends a text back to the page on the channel "scPostParser". */
export type Reply = (text: string) => void;

/**
 * Handles a command for the chat server, from the page or from the host itself, which passes no `reply`. `data`
 * contains the session ID and the arguments, separated by CR; for a login it is a record as JSON text.
 */
export function UniversalParser(code: string, data = "", reply?: Reply): void {
  if (code === CMD.Login || code === CMD.Register) {
    logIn(code, data, reply);
  } else {
    const [, ...args] = data.split("\r");
    sendDataFromClient(code === CMD.Ping ? CMD.cs_ping : code, args, reply);
  }
}

/** Sends the session ID to the page at once. The page learns the result of the login from the server's commands. */
function logIn(authType: string, data: string, reply: Reply | undefined): void {
  const record = StringToObj(data);
  // The text isn't logged, because it contains the password.
  if (!record) error("The login of the page can't be read");
  const { UserInfo } = MakeClientConnection(makeLoginContext(authType, record ?? {}));
  if (reply) reply([authType, UserInfo.sessionID, ...passwordsForPage(UserInfo)].join("\r"));
  else error(`Not assigned CallBack on CMD:${authType}`);
}

function sendDataFromClient(code: string, texts: string[], reply: Reply | undefined): void {
  const connection = GetConnection();
  if (!connection) {
    error(`No client connection, receive CMD: ${code}`);
    reply?.(`${CMD.Ping}\r${JSON.stringify({ [CMD.sc_drop_connect]: {} })}`);
    return;
  }
  if (code === CMD.cs_ping) {
    if (connection.UserInfo.LoggedIn) connection.ping();
    void connection.checkLocalAddress();
    return;
  }
  if (!ClientToServCMD.has(code)) {
    error(`Unknown CMD: ${code}`);
    return;
  }

  const details = isSecretCMD(code) ? `args: ${texts.length} (hidden)` : `Data: ${texts}`;
  log(`SendDataFromClient CMD:${code} ${details}`, logLevel.L_Extended);

  const args = texts.map((text): Argument => (text === "true" ? true : text === "false" ? false : text));
  try {
    const line = buildCommand(code, args, connection);
    if (line === undefined) return;
    if (code === CMD.cs_create_token) recordPageTokenRequest(connection, args);
    if (code === CMD.cs_ping2) connection.heartbeat.pagePinged();
    connection.SendDataToServer(line);
  } catch (failure) {
    error(`The command ${code} was not sent: ${messageOf(failure)}`);
  }
}
