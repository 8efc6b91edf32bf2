import { ovConst } from "../../../source/service/ovConst.ts";
import { toast } from "../../../source/ui/overlays.ts";
import { text } from "../../../source/ui/texts.ts";
import type { BundleDownload, DownloadFile } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { tellHost } from "../other/askHost.ts";
import type { EventHandlers } from "../other/lazy.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";
import { type Done, OvUploaderViaServer, type Target } from "./ovUploaderViaServer.ts";
import { OvVisualisation, type TransferView } from "./ovVisualisation.ts";
import { transferEvents, type uploadEvents } from "./transferEvents.ts";
import type { UnsentFiles } from "./unsentFiles.ts";

type TransferEvents = EventHandlers<(typeof transferEvents)[number]>;

interface Options {
  /** Name of the view. */
  name: string;
  /** Called for each file that has reached the server. Without it, the view can't send files. */
  done?: Done;
  /** Stores files until their messages are sent. */
  unsent?: UnsentFiles;
  /** Returns the target's display name, for the list of transfers. */
  nameOf?: (target: Target) => string;
  /** Also shows downloads that no manager has started, such as those of pictures. */
  showsAllDownloads?: boolean;
  /** Called when the list of transfers appears or disappears. */
  changed?: () => void;
  /** Called when a row that had the focus is removed. */
  left?: () => void;
}

/**
 * Uploads and downloads the files of a view. Its list shows each transfer until it ends, with buttons to cancel or
 * retry it.
 */
export class DownloadUploadManager {
  readonly strip: OvVisualisation;
  readonly uploads: OvUploaderViaServer;
  readonly #name: string;
  readonly #showsAllDownloads: boolean;
  /** Requested downloads that haven't started, by request ID. Each value repeats the request. */
  readonly #requested = new Map<string, () => void>();
  readonly #downloads = new Map<string, { view: TransferView; name: string; retry: (() => void) | undefined }>();

  constructor(root: RootScope, options: Options) {
    const { name, done = () => {}, showsAllDownloads = false, changed, left, unsent, nameOf = () => "" } = options;
    this.#name = name;
    this.#showsAllDownloads = showsAllDownloads;
    this.strip = new OvVisualisation(changed, left);
    this.uploads = new OvUploaderViaServer(root, { name, strip: this.strip, done, unsent, nameOf });
    this.events = { ...this.uploads.events, ...this.#downloadEvents() };
  }

  /** For views that receive these events themselves and pass them on. All others call `listen`. */
  readonly events: TransferEvents;

  listen(root: RootScope): void {
    // TypeScript can't relate each name to the type of its handler.
    const events = this.events as Record<string, (...args: unknown[]) => void>;
    for (const name of transferEvents) root.$on(name, (_event, args: unknown[]) => events[name]?.(...args));
  }

  /** Asks the user where to save the file, then downloads it. */
  downloadUrl(url: string, file: DownloadFile): void {
    this.#request((owner) => tellHost(CMD.ce_file_download_url, url, { ...file, owner }));
  }

  /** Opens the file if it has already been downloaded. Otherwise downloads it first. */
  openDownloadUrl(url: string, file: DownloadFile): void {
    this.#request((owner) => tellHost(CMD.ce_file_open_or_download, url, { ...file, owner }));
  }

  /** Asks the user for a folder, then downloads all files of the bundle into it. */
  downloadBundle(bundle: BundleDownload): void {
    this.#request((owner) => tellHost(CMD.ce_bundlefiles_download, bundle, owner));
  }

  /** Retries reuse the request ID, by which the host remembers the chosen folder or path. */
  #request(send: (requestId: string) => void): void {
    const requestId = `${this.#name} ${ovConst.UserInfo.UIN} ${ovService.RandomHash(8)}`;
    const retry = () => {
      this.#requested.set(requestId, retry);
      send(requestId);
    };
    retry();
  }

  #downloadEvents(): Pick<TransferEvents, Exclude<keyof TransferEvents, (typeof uploadEvents)[number]>> {
    return {
      on_file_download_start: (rayID, kind, path = "", owner = "") => {
        const retry = this.#requested.get(owner);
        this.#requested.delete(owner);
        // Downloads from the server's file area (FTP) are shown there.
        if (kind === "ftp" || !(retry || (this.#showsAllDownloads && !owner))) return;
        const cancel = () => tellHost(CMD.ce_file_download_abort, rayID);
        const name = ovService.extractFileName(path);
        this.#downloads.set(rayID, { view: this.strip.begin("download", name, cancel), name, retry });
      },
      on_file_download_progress: ({ rayID = "", name, text, size, percent }) =>
        this.#downloads.get(rayID)?.view.show({
          name,
          state: size ? `${text} / ${size}` : text,
          percent: percent === "" ? null : Number(percent),
        }),
      on_file_download_complete: (rayID) => {
        if (this.#downloads.has(rayID)) toast(text("files.downloaded"));
        this.#end(rayID);
      },
      on_file_download_aborted: (rayID) => this.#end(rayID),
      on_file_download_failed: (rayID, problem) => {
        const download = this.#downloads.get(rayID);
        // The row of a bundle showed the name of the current file.
        download?.view.show({ name: download.name });
        download?.view.fail(problem, download.retry);
        // A download may have been started from the history search, which covers the list.
        if (download && !this.strip.element.checkVisibility()) toast(problem, "error");
        this.#downloads.delete(rayID);
      },
    };
  }

  #end(rayID: string): void {
    this.#downloads.get(rayID)?.view.end();
    this.#downloads.delete(rayID);
  }
}
