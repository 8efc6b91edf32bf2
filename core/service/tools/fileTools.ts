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
import { ImageWindows } from "./displayImage.ts";
import { BundleFiles, type BundleProgress, type FetchFile, MissingFiles } from "./downloadBundleFiles.ts";
import { Downloads, type Transfer } from "./downloadFile.ts";
import { fileDialogs } from "./fileDialogs.ts";
import { ImageCache } from "./imageCache.ts";
import { MediaWriter } from "./mediaWriter.ts";
import { progressInfo, Throttle } from "./progress.ts";
import { BundleUploads } from "./sendBundle.ts";
import { sessionsOfCurrentUser, waitForSession } from "./sendFile.ts";
import type { TemporaryUploads } from "./temporaryUploads.ts";
import { Uploads } from "./uploadFile.ts";
import { UserDownloads } from "./userDownloads.ts";

/** The modules that transfer files for the main window. */
export type FileTools = ReturnType<typeof makeFileTools>;

export function makeFileTools(
  host: HostContext,
  shell: Shell,
  window: BrowserWindow,
  loginKey: () => LoginKey,
  temporaryUploads: TemporaryUploads,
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

  /** Asks where to save a bundle, which gets a folder of its own there. Returns undefined if the user cancels. */
  async function chooseBundleFolder(bundle: BundleDownload): Promise<BundleFiles | undefined> {
    const parent = await dialogs.chooseFolderToSave(settings.download_folder);
    const files = parent && new BundleFiles(bundle, parent);
    return files && (await dialogs.confirmNonEmptyFolder(files.root)) ? files : undefined;
  }

  /** Incomplete bundles by the page's ID for them. A retry asks for no folder and downloads only the missing files. */
  const incomplete = new Map<string, BundleFiles>();

  async function downloadBundle(bundle: BundleDownload, owner: string): Promise<void> {
    const getSession = sessionsOfCurrentUser(session);
    const files = incomplete.get(owner) ?? (await chooseBundleFolder(bundle));
    if (!files) return;
    incomplete.set(owner, files);
    const { root } = files;
    const reportFolder = () => send(CMD.ec_bundlefiles_downloaded, { BundleID: bundle.BundleID, Root: root });
    // A folder that was sent has no caption, only its path.
    const title = bundle.Caption || bundle.Folders[0]?.Path || bundle.Files[0]?.Name || "";
    const fetchAll = async (transfer: Transfer): Promise<true> => {
      const progress = new Throttle(({ name, done, total }: BundleProgress) =>
        send(CMD.ec_file_download_progress, { ...progressInfo(name, done, total), url: "", rayID: transfer.rayID }),
      );
      const fetch: FetchFile = async ({ Url, Hash, Size }, target, onBytes) => {
        if (!(await waitForSession(getSession, transfer.signal))) throw new Error("Download session is not ready");
        await downloads.fetch(freshLink(Url), target, transfer, onBytes, { hash: Hash, size: Size });
      };
      await files.fetch(fetch, (state) => progress.put(state)).finally(() => progress.stop());
      return true;
    };
    const isComplete = await downloads.run(title, owner, fetchAll).catch((failure) => {
      // Some files are missing, but the user can open the others.
      if (failure instanceof MissingFiles) reportFolder();
      throw failure;
    });
    incomplete.delete(owner);
    if (!isComplete) return;
    reportFolder();
    if (getSession()) await userDownloads.openFolder(root);
  }

  const pictures = new ImageWindows({ shell, mainWindow: window, cache: new ImageCache(), downloads, freshLink });
  const recordings = new MediaWriter();
  return {
    dialogs,
    downloads,
    uploads,
    bundles,
    temporaryUploads,
    userDownloads,
    downloadBundle,
    pictures,
    recordings,
  };
}
