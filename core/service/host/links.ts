import { execFile } from "node:child_process";
import { realpath, stat } from "node:fs/promises";
import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import type { BrowserWindow } from "electron";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { error, messageOf, warn } from "../quorlConsole.ts";
import { OVServer } from "../records.ts";
import { UniversalParser } from "../session/web_client_connect.ts";
import { ovServerURL } from "../text.ts";
import { causeText, ovLang } from "../textTables.ts";
import { isProgram } from "../tools/programs.ts";
import type { HostContext } from "./handlers.ts";
import { isAtWebPort, isServerLink, routeOf } from "./linkRoutes.ts";
import type { Shell } from "./program.ts";

interface Context {
  host: Pick<HostContext, "settings" | "send">;
  shell: Pick<Shell, "shell" | "dialog">;
  window: BrowserWindow;
  uin(): number | undefined;
  showPicture(address: string): Promise<void>;
}

/** Returns the function that opens a clicked link. */
export function handleRedirect({ host, shell, window, uin, showPicture }: Context): (link: string) => void {
  const { openExternal, openPath } = shell.shell;

  async function open(link: string): Promise<unknown> {
    const route = routeOf(link, { webPath: host.settings.webPath, uin: uin() });
    switch (route.to) {
      case "nowhere":
        return warn(`A link of the kind "${link.split(":", 1)}" stays closed`);
      case "kanban":
        return host.send(CMD.ec_open_local_kanban, route.target);
      case "forum":
        return host.send(CMD.ec_open_local_forum, route.target);
      case "picture":
        return showPicture(route.target);
      case "fileArea":
        // When the token is ready, the page opens an address that contains it, which arrives here again.
        return UniversalParser(CMD.cs_create_token, ["", route.target, ""].join("\r"));
      case "ftp":
        return process.platform === "win32" ? startExplorer(route.target) : openExternal(route.target);
      case "folder": {
        const isLocal = /^(?:[a-z]:\\|\/)/i.test(route.target);
        if (isLocal) {
          // In the address that opens, ".." is resolved before symbolic links, so the check has to do the same.
          const folder = resolve(route.target);
          // The link can name a program in place of the folder. Some desktops ignore the final separator and run it.
          const problem = await stat(folder).then(
            (found) => (found.isDirectory() ? "" : route.target),
            (failure) => `${route.target}: ${causeText(failure)}`,
          );
          if (problem) return host.send(CMD.ec_error, { code: 0, msg: problem, params: [] });
          // On macOS, an app is a folder too, and opening it runs it. Symbolic links can lead to one.
          if (process.platform === "darwin" && isProgram(await realpath(folder)))
            return shell.shell.showItemInFolder(folder);
        } else if (!(await confirmByUser(route.target))) {
          // Opening a folder on another computer reveals the user's identity to its owner.
          return;
        }
        // On Linux, Electron's `openExternal` opens URLs only: with a path it does nothing, and reports no failure.
        const address = route.target.startsWith("/") ? pathToFileURL(route.target).href : route.target;
        return openExternal(address).catch(async (failure) => {
          error(`Error open url: ${route.target} ${messageOf(failure)}`);
          const problem = await openPath(route.target);
          if (problem) error(`Error open: ${route.target} ${problem}`);
        });
      }
      case "foreign":
        return (await confirmByUser(route.target)) && openExternal(route.target);
      case "outside":
        return openExternal(route.target);
    }
  }

  /**
   * Asks the user for confirmation, because the link starts a program or contacts a computer that they may not expect.
   */
  async function confirmByUser(link: string): Promise<boolean> {
    const { response } = await shell.dialog.showMessageBox(window, {
      type: "question",
      message: ovLang(4),
      detail: link.slice(0, 500),
      buttons: [ovLang(5), ovLang(6)],
      defaultId: 1,
      cancelId: 1,
    });
    return response === 0;
  }

  return (link) => {
    open(link).catch((failure) => error(`Error open url: ${withoutKeys(link)} ${messageOf(failure)}`));
  };
}

/** Opens an FTP address in Explorer, because browsers no longer show FTP folders. */
function startExplorer(address: string): void {
  // Without the quotes, a comma in the address would begin another argument, which could name a program.
  const args = [`"${address.replaceAll('"', "%22")}"`];
  execFile("explorer.exe", args, { windowsVerbatimArguments: true }, (failure) => {
    // Explorer exits with 1 if an open window takes over the address.
    if (failure && failure.code !== 1) error(`Error open url: ${withoutKeys(address)} ${failure.code}`);
  });
}

/** Removes session keys and passwords from a link for the log. */
const withoutKeys = (link: string): string =>
  link.replace(/([?&](?:sid|uin|cid)=)[^&#]*/g, "$1<hidden>").replace(/^(\w+:\/\/)[^/@]*@/, "$1<hidden>@");

/**
 * Updates a link to the server's files. Links in the history contain the session keys and the server address of the
 * time when they were received. Returns other links unchanged, and undefined if there is no session.
 */
export function refreshFilesSid(address: string, aliasFiles: string, uin: number | undefined): string | undefined {
  if (!isOwnFilesUrl(address, aliasFiles)) return address;
  const { SID, CID } = OVServer;
  if (!SID || !uin || !CID) return undefined;
  const url = new URL(address);
  url.hostname = new URL(ovServerURL()).hostname;
  url.searchParams.set("sid", SID);
  url.searchParams.set("uin", String(uin));
  url.searchParams.set("cid", String(CID));
  return url.href;
}

/** Whether a link leads to a file on the server. */
function isOwnFilesUrl(address: string, aliasFiles: string): boolean {
  const url = URL.parse(address);
  return url !== null && isServerLink(url) && isAtWebPort(url) && url.pathname.startsWith(`/${aliasFiles || "files"}/`);
}
