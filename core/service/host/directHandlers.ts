import { parse } from "node:path";
import type { BrowserWindow, OpenDialogOptions } from "electron";
import type { WindowSettings } from "../../client/modules/cmd/channelRecords.ts";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { DbWork } from "../DbWork.ts";
import type { PortRange } from "../net.ts";
import { OvFtpServer } from "../ovFtpServer.ts";
import { GetConnection } from "../session/ovconnect.ts";
import { UniversalParser } from "../session/web_client_connect.ts";
import { ovError } from "../textTables.ts";
import { DirectUpload } from "../tools/directUploadFile.ts";
import { OfferedFiles } from "../tools/offeredFiles.ts";
import type { HostContext, HostHandlers } from "./handlers.ts";
import type { Shell } from "./program.ts";

/** Transfers files directly between users, in both directions. */
export function directTransfers(host: HostContext, shell: Shell, window: BrowserWindow) {
  const { settings, send } = host;
  const myUIN = (): number => Number(GetConnection()?.UserInfo.UIN);
  const upload = new DirectUpload((code, ...args) => UniversalParser(code, ["", ...args].join("\r")), send);
  const server = new OvFtpServer(() => receivePorts(settings.client_settings));
  // After a reload, the page could neither show nor stop an earlier upload.
  window.webContents.on("did-navigate", () => upload.abort());

  const choosePaths = async (folders: boolean): Promise<string[]> => {
    const properties: OpenDialogOptions["properties"] = ["multiSelections", folders ? "openDirectory" : "openFile"];
    const { filePaths } = await shell.dialog.showOpenDialog(window, {
      defaultPath: parse(process.cwd()).root,
      properties,
    });
    return filePaths;
  };

  return {
    /** Stops accepting files from other users and ends transfers in progress. */
    stopReceiving: () => server.stop(),
    handlers: {
      [CMD.ce_file_direct_upload_prepare]: async (uin, _fromClipboard, folders) => {
        const paths = upload.isUnderWay ? [] : await choosePaths(Boolean(folders));
        if (paths.length) await upload.offer(Number(uin), myUIN(), paths);
      },
      [CMD.ce_file_direct_upload_start]: (acceptance) => upload.start(acceptance),
      [CMD.ce_file_direct_upload_abort]: () => upload.abort(),
      [CMD.ce_file_direct_upload_complete]: () => {},

      [CMD.ce_file_direct_receive_start]: async (uin, folder, content) => {
        const peer = Number(uin);
        DbWork.do.userPath.set([settings.client_settings.ServID, myUIN(), peer], { path: folder });
        const offered = new OfferedFiles(content);
        const port = await server.addUser({
          uin: peer,
          folder,
          offered,
          closeConnection: (allOK) =>
            send(CMD.ec_file_direct_receive_client_disconnected, { UIN: peer, allOK, files: offered.arrived }),
          failed: (cause) =>
            send(CMD.ec_error, { code: 0, msg: ovError(CMD.errHost.eFileDownload, [cause]), params: [] }),
        });
        return { port, interfaces: server.getInterfaces() };
      },
      [CMD.ce_remove_ftp_user]: (uin, unlessHere = false) => server.delUser(Number(uin), unlessHere),
      [CMD.ce_stop_ftp_server]: () => server.stop(),
      // The server starts automatically as soon as files are expected.
      [CMD.ce_start_ftp_server]: () => {},
    } satisfies HostHandlers,
  };
}

/** Returns the ports for incoming files. They are configurable so that a firewall can allow them. */
function receivePorts(settings: WindowSettings): { control: PortRange; data: PortRange } {
  const port = (name: string, defaultPort: number): number => Number(settings[name]) || defaultPort;
  if (Number(settings.SendFilesRandomPorts ?? 1)) {
    const first = port("SendFilesRandomPortStart", 10_000);
    const range = { first, last: Math.max(first, port("SendFilesRandomPortEnd", 20_000)) };
    return { control: range, data: range };
  }
  const fixed = (number: number): PortRange => ({ first: number, last: number });
  return { control: fixed(port("SendFilesBasePort", 10_000)), data: fixed(port("SendFilesDataPort", 10_001)) };
}
