import type { BrowserWindow } from "electron";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { systemPath } from "../tools/fileDialogs.ts";
import type { FileTools } from "../tools/fileTools.ts";
import { TemporaryUploads } from "../tools/temporaryUploads.ts";
import type { HostContext, HostHandlers } from "./handlers.ts";
import type { Shell } from "./program.ts";
import type { LoginKey } from "./storageHandlers.ts";

/** Runs `work` with the modules that transfer files. They are loaded on first use, to keep the start fast. */
export type UseFiles = <Answer>(work: (tools: FileTools) => Answer | Promise<Answer>) => Promise<Answer>;

export function fileTools(host: HostContext, shell: Shell, window: BrowserWindow, loginKey: () => LoginKey) {
  const temporaryUploads = new TemporaryUploads();
  let loading: Promise<FileTools> | undefined;
  /** Called when the page is gone, which ends its calls and therefore their recordings. */
  const finishRecordings = async (): Promise<void> => (await loading)?.recordings.finish();
  // After a reload, no message would be sent for files that the earlier page was uploading.
  window.webContents.on("did-navigate", async () => {
    temporaryUploads.clear();
    const tools = await loading;
    tools?.uploads.abortUpload();
    tools?.bundles.abort();
    await finishRecordings();
  });
  const use: UseFiles = async (work) => {
    loading ??= import("../tools/fileTools.ts").then(({ makeFileTools }) =>
      makeFileTools(host, shell, window, loginKey, temporaryUploads),
    );
    return await work(await loading);
  };
  return { use, finishRecordings };
}

/** Commands for file transfers. Each transfer reports its progress to the page until it ends. */
export function fileHandlers(use: UseFiles) {
  return {
    // Uploads
    [CMD.ce_file_upload_start]: (paths, options) => use(({ uploads }) => uploads.check(paths, options)),
    [CMD.ce_file_check_exist]: (exists, options) => use(({ uploads }) => uploads.Upload(exists, options)),
    [CMD.ce_file_upload_abort]: (owner) =>
      use(({ uploads, bundles }) => {
        uploads.abortUpload(owner);
        bundles.abort(owner);
      }),
    [CMD.ce_file_upload_prepare_abort]: (owner) => use(({ uploads }) => uploads.abortUpload(owner)),
    [CMD.ce_bundlefiles_list]: (places, owner) => use(({ bundles }) => bundles.list(places, owner)),
    [CMD.ce_bundlefiles_hash]: (files, owner) => use(({ bundles }) => bundles.hash(files, owner)),
    [CMD.ce_bundlefiles_upload]: (files, owner) => use(({ bundles }) => bundles.upload(files, owner)),
    [CMD.ce_lent_file_add]: (piece, name, path) =>
      use(({ temporaryUploads }) => temporaryUploads.append(piece, name, path)),
    [CMD.ce_lent_file_drop]: (path) => use(({ temporaryUploads }) => temporaryUploads.remove(path)),

    // Downloads
    [CMD.ce_file_download_url]: (url, file, automatic) =>
      use(({ userDownloads }) =>
        file.downloadUpdate ? userDownloads.downloadUpdate(file.owner) : userDownloads.download(url, file, automatic),
      ),
    [CMD.ce_file_open_or_download]: (url, file) => use(({ userDownloads }) => userDownloads.openOrDownload(url, file)),
    [CMD.ce_file_download_abort]: (rayID) => use(({ downloads }) => downloads.abortDownload(rayID)),

    [CMD.ce_bundlefiles_download]: (bundle, owner) => use(({ downloadBundle }) => downloadBundle(bundle, owner)),

    // Files and folders on this disk
    [CMD.ce_file_open_in_folder]: (hash, uin, path) =>
      use(({ userDownloads }) => userDownloads.showInFolder(hash, uin, path)),
    [CMD.ce_file_open_folder]: (path) => use(({ userDownloads }) => userDownloads.openFolder(path)),
    [CMD.ce_bundlefiles_show_in_folder]: (path) =>
      use(({ userDownloads }) => (path ? userDownloads.openFolder(path) : undefined)),
    [CMD.ce_get_user_folder]: (uin, displayName) =>
      use(async ({ userDownloads }) => systemPath((await userDownloads.folderOf(uin, displayName)) ?? "")),
    [CMD.ce_file_set_new_folder_for_user]: (current) =>
      use(async ({ dialogs }) => (await dialogs.chooseFolder(current)) ?? ""),

    // Recordings of calls and voice messages
    [CMD.ce_chunk_media]: (data, name, type, folder) =>
      use(({ recordings }) => recordings.write(data, name, type, folder)),
    [CMD.ce_finish_media]: (name) => use(({ recordings }) => recordings.finish(name)),
  } satisfies HostHandlers;
}
