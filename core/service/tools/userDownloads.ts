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
import { isBeingWritten } from "./atomicWrite.ts";
import type { Downloads } from "./downloadFile.ts";
import { ContentMismatch } from "./fetchFile.ts";
import { type FileDialogs, systemPath } from "./fileDialogs.ts";
import { isProgram } from "./programs.ts";
import { nameInLink, sanitizeFileName } from "./safeNames.ts";
import { uniqueName } from "./uniquePath.ts";

interface Context {
  host: Pick<HostContext, "settings" | "send">;
  shell: Pick<Shell, "shell">;
  dialogs: FileDialogs;
  downloads: Downloads;
  loginKey(): LoginKey;
  /** Returns the link with the keys of the current session, or undefined if there is none. */
  freshLink(url: string): string | undefined;
}

/**
 * Downloads files from other people. Each is saved where the user last saved files of that person, and can be found
 * there again later.
 */
export class UserDownloads {
  readonly #context: Context;
  /**
   * Target paths of failed downloads, by the page's ID for them, so that a retry doesn't ask for the path again. Each
   * with the time of the file that is there, if any.
   */
  readonly #failed = new Map<string, { path: string; modified: number | undefined }>();

  constructor(context: Context) {
    this.#context = context;
  }

  /**
   * Downloads a file to a path that the user is asked for, or without asking if `automatic`. Returns quietly if the
   * user cancels.
   */
  async download(url: string, file: DownloadFile, automatic = false): Promise<void> {
    const { dialogs, downloads, freshLink } = this.#context;
    // Remembered now, because another user may be logged in when the download ends.
    const user = this.#context.loginKey();
    const name = nameOf(url, file);
    log(`Start download file: ${name}`);
    const folder = (await this.folderOf(file.uin, file.displayName)) ?? "";
    const { owner = "" } = file;
    const failed = this.#failed.get(owner);
    let path = failed?.path;
    // A retry must not replace a file that was saved there meanwhile.
    if (!path || isBeingWritten(path) || (await modifiedAt(path)) !== failed?.modified) {
      path = automatic
        ? folder && join(folder, await uniqueName(folder, name))
        : await dialogs.openDialogDownload(folder, name);
    }
    if (!path) return;
    DbWork.do.userPath.set([...user, file.uin], { path: ExtractPath(path) });
    // Refreshes the link only now: the dialog may have stayed open across a new login.
    const fetched = await downloads.download(freshLink(url), path, file.owner, file).catch(async (failure) => {
      // The wrong file is on the disk now, and the next click must not open it as the right one.
      if (failure instanceof ContentMismatch) DbWork.do.userFiles.forgetPath(path);
      if (owner) this.#failed.set(owner, { path, modified: await modifiedAt(path) });
      throw failure;
    });
    this.#failed.delete(owner);
    if (fetched) DbWork.do.userFiles.forgetPath(path);
    if (!fetched || !file.hash) return;
    const row = { FullPathWithName: path, sTimeStamp: file.fileDT ?? "" };
    DbWork.do.userFiles.set([...user, file.hash], row);
  }

  /** Downloads the client's own update, and reports the result to the page once. */
  async downloadUpdate(owner?: string): Promise<void> {
    const { downloads, host } = this.#context;
    const location = getUpdateFilePath();
    let end: UpdateEnd = { ok: false };
    try {
      const path = getProfilePath() + location;
      await mkdir(ExtractPath(path), { recursive: true });
      end = { ok: (await downloads.download(ovServerURL() + location, path, owner)) !== undefined };
    } catch (failure) {
      end = { ok: false, problem: ovError(CMD.errHost.eFileDownload, [causeText(failure)]) };
      throw failure;
    } finally {
      host.send(CMD.ec_update_downloaded, end);
    }
  }

  /** Opens the file if it is already on this disk, otherwise downloads it. */
  async openOrDownload(url: string, file: DownloadFile): Promise<void> {
    const location = this.#findKnownPath(file);
    const status = location ? await stat(location).catch(() => undefined) : undefined;
    if (location && status?.isFile()) await this.#open(location);
    else await this.download(url, file);
  }

  /**
   * Shows a file in the system's file manager, or the folder of the person it came from. Returns false if neither is
   * known.
   */
  async showInFolder(hash: string, uin: UserKey, filePath?: string): Promise<boolean> {
    const known = this.#findKnownPath({ hash, uin, ...(filePath && { filePath }) });
    const folder = DbWork.do.userPath.get(...this.#context.loginKey(), uin)?.path;
    for (const location of [known, folder]) {
      if (!location || !(await stat(location).catch(() => undefined))) continue;
      this.#context.shell.shell.showItemInFolder(systemPath(location));
      return true;
    }
    return false;
  }

  /** Opens a folder, or the folder of a file. */
  async openFolder(path: string): Promise<void> {
    const { shell } = this.#context.shell;
    try {
      const folder = (await stat(path)).isDirectory() ? path : ExtractPath(path);
      const failure = await shell.openPath(systemPath(folder));
      if (failure) error(`Error open: ${folder} ${failure}`);
    } catch (failure) {
      error(`ce_file_open_folder.Error open: ${path} ${messageOf(failure)}`);
      shell.showItemInFolder(systemPath(path));
    }
  }

  /** Returns the folder for files of a person: where the last one was saved, or a new folder with the person's name. */
  async folderOf(uin: UserKey, displayName = ""): Promise<string | undefined> {
    try {
      const last = DbWork.do.userPath.get(...this.#context.loginKey(), uin)?.path;
      if (last && (await stat(last).catch(() => undefined))?.isDirectory()) return last;
      if (last) log(`The folder for files of ${uin} is gone: ${last}`);
      const { download_folder } = this.#context.host.settings;
      createDownloadFolder(download_folder);
      const folder = join(download_folder, `${uin} - ${sanitizeFileName(displayName, "")}`);
      await mkdir(folder, { recursive: true });
      return folder;
    } catch (failure) {
      error(reason(failure));
      return undefined;
    }
  }

  #findKnownPath(file: DownloadFile): string | undefined {
    const [server, me] = this.#context.loginKey();
    const known = file.hash && DbWork.do.userFiles.get(server, me, file.hash)?.FullPathWithName;
    if (known) return known;
    // The user's own message contains the path that the file was sent from; files that existed only in the page have
    // none. Paths in messages of others refer to other computers.
    const { uin, filePath = "" } = file;
    return me && String(uin) === String(me) && isAbsolute(filePath) ? filePath : undefined;
  }

  /** Opens a file, but never runs one: programs are only shown in their folder. */
  async #open(path: string): Promise<void> {
    const { shell } = this.#context.shell;
    if (isProgram(path)) return shell.showItemInFolder(systemPath(path));
    const failure = await shell.openPath(systemPath(path));
    if (!failure) return;
    error(`Error open: ${path} ${failure}`);
    // From there, the user can open it with another program.
    shell.showItemInFolder(systemPath(path));
  }
}

const modifiedAt = async (path: string) => (await stat(path).catch(() => undefined))?.mtimeMs;

/** Returns the suggested name for saving the file. */
const nameOf = (url: string, { filePath }: DownloadFile): string =>
  filePath ? sanitizeFileName(ExtractFileName(filePath)) : nameInLink(url);
