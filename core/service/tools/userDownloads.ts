import { mkdir, stat } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import type { DownloadFile, UpdateEnd, UserKey } from "../../client/modules/cmd/channelRecords.ts";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { DbWork } from "../DbWork.ts";
import { createDownloadFolder } from "../host/clientSettings.ts";
import type { HostContext } from "../host/handlers.ts";
import type { Shell } from "../host/program.ts";
import type { LoginKey } from "../host/storageHandlers.ts";
import { getProfilePath } from "../Profile.ts";
import { error, log, messageOf, reason } from "../quorlConsole.ts";
import { ExtractFileName, ExtractPath, getUpdateFilePath, ovServerURL } from "../text.ts";
import { causeText, ovError } from "../textTables.ts";
import type { Downloads } from "./downloadFile.ts";
import { ContentMismatch } from "./fetchFile.ts";
import { type FileDialogs, systemPath } from "./fileDialogs.ts";
import { isProgram } from "./programs.ts";
import { nameInLink, sanitizeFileName } from "./safeNames.ts";
import { uniqueName } from "./uniquePath.ts";

interface Surroundings {
  host: Pick<HostContext, "settings" | "send">;
  shell: Pick<Shell, "shell">;
  dialogs: FileDialogs;
  downloads: Downloads;
  loginKey(): LoginKey;
  /** A link with the keys of the present session; nothing when there is none. */
  freshLink(url: string): string | undefined;
}

/** Files from others: each goes where its reader last put files of that person, and is found there again. */
export class UserDownloads {
  readonly #around: Surroundings;
  /** Where each download was to go that has broken off, by the page's mark: to try again asks for no place. */
  readonly #brokenOff = new Map<string, string>();

  constructor(around: Surroundings) {
    this.#around = around;
  }

  /** Fetches the file into a place that the user is asked for, unless `automatic`. Ends quietly when he cancels. */
  async download(url: string, file: DownloadFile, automatic = false): Promise<void> {
    const { dialogs, downloads, freshLink } = this.#around;
    // Whoever is logged in at its end may be somebody else.
    const user = this.#around.loginKey();
    const name = nameOf(url, file);
    log(`Start download file: ${name}`);
    const folder = (await this.folderOf(file.uin, file.displayName)) ?? "";
    const { owner = "" } = file;
    const path =
      this.#brokenOff.get(owner) ??
      (automatic
        ? folder && join(folder, await uniqueName(folder, name))
        : await dialogs.openDialogDownload(folder, name));
    if (!path) return;
    if (owner) this.#brokenOff.set(owner, path);
    DbWork.do.userPath.set([...user, file.uin], { path: ExtractPath(path) });
    // The dialog may have stayed open across a new login.
    const fetched = await downloads.download(freshLink(url), path, file.owner, file).catch((failure) => {
      // It lies there, and the next click must not open it as the right one.
      if (failure instanceof ContentMismatch) DbWork.do.userFiles.forgetPlace(path);
      throw failure;
    });
    this.#brokenOff.delete(owner);
    if (fetched) DbWork.do.userFiles.forgetPlace(path);
    if (!fetched || !file.hash) return;
    const row = { FullPathWithName: path, sTimeStamp: file.fileDT ?? "" };
    DbWork.do.userFiles.set([...user, file.hash], row);
  }

  /** Fetches the client's own update, and tells once how that ended. */
  async downloadUpdate(owner?: string): Promise<void> {
    const { downloads, host } = this.#around;
    const place = getUpdateFilePath();
    let end: UpdateEnd = { ok: false };
    try {
      const path = getProfilePath() + place;
      await mkdir(ExtractPath(path), { recursive: true });
      end = { ok: (await downloads.download(ovServerURL() + place, path, owner)) !== undefined };
    } catch (failure) {
      end = { ok: false, problem: ovError(CMD.errHost.eFileDownload, [causeText(failure)]) };
      throw failure;
    } finally {
      host.send(CMD.ec_update_downloaded, end);
    }
  }

  /** Opens the file where it lies already, or fetches it. */
  async openOrDownload(url: string, file: DownloadFile): Promise<void> {
    const place = this.#knownPlace(file);
    const status = place ? await stat(place).catch(() => undefined) : undefined;
    if (place && status?.isFile()) await this.#open(place);
    else await this.download(url, file);
  }

  /**
   * Shows a file of a person in the system's file manager, or else the person's folder. False when none of them is known.
   */
  async showInFolder(hash: string, uin: UserKey, filePath?: string): Promise<boolean> {
    const known = this.#knownPlace({ hash, uin, ...(filePath && { filePath }) });
    const folder = DbWork.do.userPath.get(...this.#around.loginKey(), uin)?.path;
    for (const place of [known, folder]) {
      if (!place || !(await stat(place).catch(() => undefined))) continue;
      this.#around.shell.shell.showItemInFolder(systemPath(place));
      return true;
    }
    return false;
  }

  /** Opens a folder, or the one in which a file lies. */
  async openFolder(path: string): Promise<void> {
    const { shell } = this.#around.shell;
    try {
      const folder = (await stat(path)).isDirectory() ? path : ExtractPath(path);
      const failure = await shell.openPath(systemPath(folder));
      if (failure) error(`Error open: ${folder} ${failure}`);
    } catch (failure) {
      error(`ce_file_open_folder.Error open: ${path} ${messageOf(failure)}`);
      shell.showItemInFolder(systemPath(path));
    }
  }

  /** Where files of a person go: where the last one went, else a folder with the person's name, which is created. */
  async folderOf(uin: UserKey, displayName = ""): Promise<string | undefined> {
    try {
      const last = DbWork.do.userPath.get(...this.#around.loginKey(), uin)?.path;
      if (last && (await stat(last).catch(() => undefined))?.isDirectory()) return last;
      if (last) log(`The folder for files of ${uin} is gone: ${last}`);
      const { download_folder } = this.#around.host.settings;
      createDownloadFolder(download_folder);
      const folder = join(download_folder, `${uin} - ${sanitizeFileName(displayName, "")}`);
      await mkdir(folder, { recursive: true });
      return folder;
    } catch (failure) {
      error(reason(failure));
      return undefined;
    }
  }

  #knownPlace(file: DownloadFile): string | undefined {
    const [server, me] = this.#around.loginKey();
    const known = file.hash && DbWork.do.userFiles.get(server, me, file.hash)?.FullPathWithName;
    if (known) return known;
    // The user's own message tells where the file lay when it was sent; what only the page had lay nowhere. Paths of others
    // mean other disks.
    const { uin, filePath = "" } = file;
    return me && String(uin) === String(me) && isAbsolute(filePath) ? filePath : undefined;
  }

  /** Nothing that came from others runs because it was clicked: the user sees it in its folder. */
  async #open(path: string): Promise<void> {
    const { shell } = this.#around.shell;
    if (isProgram(path)) return shell.showItemInFolder(systemPath(path));
    const failure = await shell.openPath(systemPath(path));
    if (!failure) return;
    error(`Error open: ${path} ${failure}`);
    // From there it can be opened with a program of the user's choice.
    shell.showItemInFolder(systemPath(path));
  }
}

/** What the file is called where it is offered to be saved. */
const nameOf = (url: string, { filePath }: DownloadFile): string =>
  filePath ? sanitizeFileName(ExtractFileName(filePath)) : nameInLink(url);
