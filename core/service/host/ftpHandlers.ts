import { extname, join } from "node:path";
import type { BrowserWindow } from "electron";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { RandomHash } from "../crypto.ts";
import { CreateFtpConnection, type FtpConnection } from "../ovFtpClient.ts";
import { log } from "../quorlConsole.ts";
import { OVServer } from "../records.ts";
import { causeText } from "../textTables.ts";
import { progressInfo } from "../tools/progress.ts";
import { sanitizeFileName } from "../tools/safeNames.ts";
import { type HostContext, type HostHandlers, HostRefusal } from "./handlers.ts";
import type { Shell } from "./program.ts";

const { eFtpError, eFtpNotConnected } = CMD.errHost;
const reportIntervalMs = 200;

/** Lets the page browse the server's file area and download from it, over one connection at a time. */
export function ftpHandlers({ settings, send }: HostContext, shell: Shell, window: BrowserWindow) {
  let connection: FtpConnection | undefined;
  let logins = 0;

  const connected = (): FtpConnection => {
    if (!connection?.checkLogin()) throw new HostRefusal(eFtpNotConnected);
    return connection;
  };

  const leave = (): void => {
    logins++;
    void connection?.quit();
    connection = undefined;
  };
  // The page reloads when the user logs out, so it can't close the connection itself.
  window.webContents.on("did-navigate", leave);

  return {
    [CMD.ce_ftp_login]: async (login, pwd) => {
      connection?.close();
      connection = undefined;
      const number = ++logins;
      const { ipNode: host = "", PortFTP: port = 0 } = OVServer;
      const opened = await CreateFtpConnection({ host, port, login, pwd }).catch(refuse);
      // The page may have opened another connection or left the file area during the login.
      if (number !== logins) opened.close();
      else connection = opened;
      log(" Login to FTP server");
    },

    [CMD.ce_ftp_list]: (path) => connected().fileList(path).catch(refuse),

    [CMD.ce_ftp_download]: async (path, name, size) => {
      const ftp = connected();
      const rayID = RandomHash(10);
      const [fileName, total] = [sanitizeFileName(name), Number(size)];
      const ending = extname(fileName).slice(1);
      const { filePath } = await shell.dialog.showSaveDialog(window, {
        defaultPath: join(settings.download_folder, fileName),
        properties: ["showOverwriteConfirmation"],
        ...(ending && { filters: [{ name: ending, extensions: [ending] }] }),
      });
      if (!filePath) return false;

      let lastReport = 0;
      const report = (bytes: number): void => {
        lastReport = Date.now();
        send(CMD.ec_file_download_progress, { ...progressInfo(fileName, bytes, total), url: "", rayID });
      };
      send(CMD.ec_file_download_start, [rayID, "ftp", filePath]);
      try {
        const isWhole = await ftp.download(path, filePath, (bytes) => {
          if (Date.now() - lastReport >= reportIntervalMs) report(bytes);
        });
        if (isWhole) report(total);
        send(isWhole ? CMD.ec_file_download_complete : CMD.ec_file_download_aborted, rayID);
        return isWhole;
      } catch (failure) {
        send(CMD.ec_file_download_aborted, rayID);
        return refuse(failure);
      }
    },

    // The pending download reports its end to the page.
    [CMD.ce_ftp_abort]: () => connection?.abort(),

    [CMD.ce_ftp_quit]: () => {
      log(" Close FTP connect");
      leave();
    },
  } satisfies HostHandlers;
}

function refuse(failure: unknown): never {
  throw new HostRefusal(eFtpError, [causeText(failure)]);
}
