import type { BrowserWindow } from "electron";
import type { BundleDownload } from "../../client/modules/cmd/channelRecords.ts";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import type { HostContext } from "../host/handlers.ts";
import { refreshFilesSid } from "../host/links.ts";
import type { Shell } from "../host/program.ts";
import type { LoginKey } from "../host/storageHandlers.ts";
import { OVServer } from "../records.ts";
import { GetConnection } from "../session/ovconnect.ts";
import { ovServerURL } from "../text.ts";
import { Pictures } from "./displayImage.ts";
import { type BundleProgress, downloadBundleFiles, type FetchFile, rootOf } from "./downloadBundleFiles.ts";
import { Downloads } from "./downloadFile.ts";
import { fileDialogs } from "./fileDialogs.ts";
import { ImageCache } from "./imageCache.ts";
import type { LentFiles } from "./lentFiles.ts";
import { MediaWriter } from "./mediaWriter.ts";
import { Pacer, progressInfo } from "./progress.ts";
import { BundleUploads } from "./sendBundle.ts";
import { loginsOfOne, restored } from "./sendFile.ts";
import { Uploads } from "./uploadFile.ts";
import { UserDownloads } from "./userDownloads.ts";

/** What moves files for the main window. */
export type FileTools = ReturnType<typeof makeFileTools>;

export function makeFileTools(
  host: HostContext,
  shell: Shell,
  window: BrowserWindow,
  loginKey: () => LoginKey,
  lent: LentFiles,
) {
  const { send, settings } = host;
  const uin = () => Number(loginKey()[1]) || undefined;
  const dialogs = fileDialogs(shell, window);
  const downloads = new Downloads(send);
  const session = () => {
    const { SID: sid, CID: cid } = OVServer;
    const me = GetConnection()?.UserInfo.UIN;
    return sid && cid && me ? { server: ovServerURL(), keys: { sid, cid, uin: me } } : undefined;
  };
  const uploads = new Uploads({ send, session, mode: () => settings.client_settings.SendFilesUploadMode });
  const bundles = new BundleUploads({ send, session });
  const freshLink = (url: string): string | undefined => refreshFilesSid(url, settings.webPath.AliasFiles, uin());
  const userDownloads = new UserDownloads({
    host,
    shell,
    dialogs,
    downloads,
    loginKey,
    freshLink,
  });

  /** Asks for a folder, and fills one of its own in there. */
  async function downloadBundle(bundle: BundleDownload): Promise<void> {
    const own = loginsOfOne(session);
    const parent = await dialogs.chooseFolderToSave(settings.download_folder);
    if (!parent || !(await dialogs.mayFill(rootOf(bundle, parent)))) return;
    // Those who send a folder give it no other title.
    const title = bundle.Caption || bundle.Folders[0]?.Path || bundle.Files[0]?.Name || "";
    const root = await downloads.run(title, undefined, (transfer) => {
      const progress = new Pacer(({ name, done, total }: BundleProgress) =>
        send(CMD.ec_file_download_progress, { ...progressInfo(name, done, total), url: "", rayID: transfer.rayID }),
      );
      const fetch: FetchFile = async ({ Url, Hash, Size }, target, onBytes) => {
        if (!(await restored(own, transfer.signal))) throw new Error("Download session is not ready");
        await downloads.fetch(freshLink(Url), target, transfer, onBytes, { hash: Hash, size: Size });
      };
      return downloadBundleFiles(bundle, parent, fetch, (state) => progress.put(state)).finally(() => progress.stop());
    });
    if (!root) return;
    send(CMD.ec_bundlefiles_downloaded, { BundleID: bundle.BundleID, Root: root });
    if (own()) await userDownloads.openFolder(root);
  }

  const pictures = new Pictures({ shell, mainWindow: window, cache: new ImageCache(), downloads, freshLink });
  const recordings = new MediaWriter();
  return { dialogs, downloads, uploads, bundles, lent, userDownloads, downloadBundle, pictures, recordings };
}
