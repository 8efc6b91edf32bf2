import { CMD } from "../../client/modules/cmd/cmd.ts";
import { redactSecrets } from "../crypto.ts";
import { important, log, logLevel, warn } from "../quorlConsole.ts";
import { OVServer } from "../records.ts";
import { serverErrorText } from "../textTables.ts";
import { LoginMethods } from "./clientCMD/login.ts";
import { receiveHandshake } from "./handshake.ts";
import type { ClientConnect } from "./ovconnect.ts";
import { dropTokenAndRestart, handleCreatedToken, processReconnectToken } from "./tokenChain.ts";
import { commandLine } from "./wireLine.ts";

type ServerHandler = (connection: ClientConnect, data: Record<string, unknown>) => void;

/**
 * Handlers of the server's commands in which the host takes part. The page only gets what the handler pushes. All other
 * commands are forwarded to the page unchanged.
 */
export const ServToClientCMD: Partial<Record<string, ServerHandler>> = {
  [CMD.sc_hello]: receiveHandshake,

  [CMD.sc_accept_connection]: (connection) => {
    const { UserInfo } = connection;
    log(() => `UserInfo:\n${redactSecrets(UserInfo)}`, logLevel.L_Full);
    connection.SendDataToServer(LoginMethods[UserInfo.authType]?.(UserInfo));
  },

  [CMD.sc_login]: (connection, record) => {
    const { UserInfo, ServerInfo } = connection;
    important(`User UIN: ${record.UIN} Successfully Logged In! sID: ${UserInfo.sessionID}`, logLevel.L_Full);
    Object.assign(record, {
      ...serverFacts(connection),
      CompanyName: ServerInfo.Registered ?? "",
      ServerName: ServerInfo.ServName ?? "",
      ServerVer: ServerInfo.ServerVer ?? "",
      useAltAddr: connection.useAltAddr,
      ServID: ServerInfo.ID,
      CID: ServerInfo.CID,
      CurrentDT: ServerInfo.CurrentDT,
    });
    OVServer.SID = String(record.sid ?? "");
    UserInfo.UIN = String(record.UIN);
    UserInfo.LoggedIn = true;
    connection.push(CMD.sc_login, record);
    // The heartbeat only detects a dead connection if the server has answered a ping before. This one is sent at once,
    // because the connection may break before the page's first ping.
    connection.ping();
    processReconnectToken(connection);
  },

  [CMD.sc_get_all_rights]: (connection, record) => {
    connection.RightSet = ` ${record.RightsSet ?? ""}`;
    connection.push(CMD.sc_get_all_rights, record);
  },

  [CMD.sc_ping]: (connection) => {
    if (!connection.UserInfo.LoggedIn) return;
    log("Send PONG to server!", logLevel.L_Full);
    connection.SendDataToServer(commandLine(CMD.cs_ping));
  },

  [CMD.sc_pong]: (connection) => {
    if (connection.heartbeat.pongReceived()) connection.push(CMD.sc_pong, "");
  },

  [CMD.sc_halt]: (connection) => {
    connection.CloseConnection();
    important("Server send HALT. Terminate web-client session.");
  },

  [CMD.sc_error]: (connection, record) => {
    const number = Number(record.ErrNum);
    const isDeadToken = number === CMD.Errors.InvalidToken || number === CMD.Errors.InvalidTokenAppType;
    if (isDeadToken && connection.UserInfo.authType === CMD.cs_login_by_token) {
      if (dropTokenAndRestart(`server rejected token, error ${number}`)) return;
    }
    connection.push(CMD.sc_error, Object.assign(record, serverFacts(connection)));
    warn(`OVServer ERROR: [${record.ErrNum}] ${serverErrorText(number, record.Params)}`);
  },

  [CMD.sc_token_created]: (connection, record) => {
    if (!handleCreatedToken(connection, record)) connection.push(CMD.sc_token_created, record);
  },

  // Answers a request of web gateways, which publish the picture's file. This client doesn't send it.
  [CMD.sc_web_user_foto_file]: (_connection, { FileName }) => {
    if (FileName) warn(`The server offers the picture ${FileName} to a web gateway`);
  },
};

const serverFacts = ({ ServerInfo: { HWID, PortNode, HTTPS, PortFTP } }: ClientConnect): object => ({
  HWID,
  PortNode,
  HTTPS,
  PortFTP,
});
