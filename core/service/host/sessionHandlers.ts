import { CMD } from "../../client/modules/cmd/cmd.ts";
import { defaultWebServices } from "../../client/modules/cmd/webServices.ts";
import { Decrypt, EncryptBase64 } from "../crypto.ts";
import { error, reason } from "../quorlConsole.ts";
import { keys, OVServer } from "../records.ts";
import { clientInformation, getServerHWID } from "../session/handshake.ts";
import { GetConnection, KILL_ALL_CONNECTION } from "../session/ovconnect.ts";
import { profileKey } from "../session/profileKey.ts";
import type { HostContext, HostHandlers } from "./handlers.ts";

/** Commands about the session with the chat server. */
export function sessionHandlers(
  host: HostContext,
  onDisconnect: () => void,
  watchIdle: (autoAwayMinutes: number) => void,
  openLink: (address: string) => void,
) {
  return {
    [CMD.ce_login_finish]: (autoAwayMinutes) => {
      const connection = GetConnection();
      if (connection) connection.onDisconnect = onDisconnect;
      watchIdle(Number(autoAwayMinutes));
    },
    [CMD.ce_client_disconnected]: () => {
      onDisconnect();
      host.settings.webPath = { ...defaultWebServices };
    },
    [CMD.ce_drop_connect]: () => KILL_ALL_CONNECTION(true),
    [CMD.ce_probe_connection]: () => GetConnection()?.probe() ?? false,
    [CMD.ce_web_services_info]: (services) => {
      if (services) host.settings.webPath = services;
    },
    [CMD.ce_server_ports]: (ports) => {
      const { __proto__: _, ...facts } = ports;
      Object.assign(OVServer, facts);
    },
    [CMD.ce_get_ov_client_info]: () => ({ ...clientInformation(), serverHWID: getServerHWID() }),
    [CMD.ce_open_ftp_url]: (url) => openLink(url),
    [CMD.ce_encode_qrcode_json]: (login) => {
      const plain = (password: string | undefined): string =>
        password && login.rm ? decryptRemembered(password) : (password ?? "");
      const payload = { ...login, Pwd: plain(login.Pwd), ServerPwd: plain(login.ServerPwd) };
      return [EncryptBase64(keys.QrPayloadKey, JSON.stringify(payload)), OVServer.ServerID];
    },
  } satisfies HostHandlers;
}

/** Returns the decrypted password, or the password itself if it was just typed and isn't encrypted yet. */
function decryptRemembered(password: string): string {
  try {
    return Decrypt(profileKey(), password);
  } catch (failure) {
    error(`${reason(failure)}\nNote: string maybe not encrypted`);
    return password;
  }
}
