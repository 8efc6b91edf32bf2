import { ovConst } from "../../../source/service/ovConst.ts";
import { toast } from "../../../source/ui/overlays.ts";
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
  /** The view's name. */
  name: string;
  /** Takes each file that has come to the server. Without it nothing is sent. */
  done?: Done;
  /** Where what is sent is kept until it has arrived. */
  unsent?: UnsentFiles;
  /** What the user calls the place to which something was not sent. */
  nameOf?: (target: Target) => string;
  /** Shows also the downloads that no manager has begun, such as those of pictures. */
  takesOthers?: boolean;
  /** The strip has come, or is gone. */
  changed?: () => void;
  /** A row of the strip has gone while it had the focus. */
  left?: () => void;
}

/**
 * Files between a view and the server. Whatever the view sends or fetches stands in the manager's strip until it is where
 * it belongs; there the user can cancel it, or try again.
 */
export class DownloadUploadManager {
  readonly strip: OvVisualisation;
  readonly uploads: OvUploaderViaServer;
  readonly #name: string;
  readonly #takesOthers: boolean;
  /** What was asked for, by the mark that its start brings back. */
  readonly #asked = new Map<string, () => void>();
  readonly #downloads = new Map<string, { view: TransferView; name: string; again: (() => void) | undefined }>();

  constructor(root: RootScope, options: Options) {
    const { name, done = () => {}, takesOthers = false, changed, left, unsent, nameOf = () => "" } = options;
    this.#name = name;
    this.#takesOthers = takesOthers;
    this.strip = new OvVisualisation(changed, left);
    this.uploads = new OvUploaderViaServer(root, { name, strip: this.strip, done, unsent, nameOf });
    this.events = { ...this.uploads.events, ...this.#downloadEvents() };
  }

  /** A view that hears these events by itself hands them on; the others call `listen`. */
  readonly events: TransferEvents;

  listen(root: RootScope): void {
    // The events of all transfers have the same form.
    const events = this.events as Record<string, (...args: unknown[]) => void>;
    for (const name of transferEvents) root.$on(name, (_event, args: unknown[]) => events[name]?.(...args));
  }

  /** Asks for a place, and fetches the file. */
  downloadUrl(url: string, file: DownloadFile): void {
    this.#ask((owner) => tellHost(CMD.ce_file_download_url, url, { ...file, owner }));
  }

  /** Opens the file where it lies already, or fetches it. */
  openDownloadUrl(url: string, file: DownloadFile): void {
    this.#ask((owner) => tellHost(CMD.ce_file_open_or_download, url, { ...file, owner }));
  }

  /** Asks for a folder, and fetches several files into it. */
  downloadBundle(bundle: BundleDownload): void {
    this.#ask((owner) => tellHost(CMD.ce_bundlefiles_download, bundle, owner));
  }

  /** Also a new try has the mark of the first one: the host knows its place by that. */
  #ask(send: (mark: string) => void): void {
    const mark = `${this.#name} ${ovConst.UserInfo.UIN} ${ovService.RandomHash(8)}`;
    const again = () => {
      this.#asked.set(mark, again);
      send(mark);
    };
    again();
  }

  #downloadEvents(): Pick<TransferEvents, Exclude<keyof TransferEvents, (typeof uploadEvents)[number]>> {
    return {
      on_file_download_start: (rayID, kind, path = "", owner = "") => {
        const again = this.#asked.get(owner);
        this.#asked.delete(owner);
        // The server's file area shows its own.
        if (kind === "ftp" || !(again || (this.#takesOthers && !owner))) return;
        const cancel = () => tellHost(CMD.ce_file_download_abort, rayID);
        const name = ovService.extractFileName(path);
        this.#downloads.set(rayID, { view: this.strip.begin("download", name, cancel), name, again });
      },
      on_file_download_progress: ({ rayID = "", name, text, size, percent }) =>
        this.#downloads.get(rayID)?.view.show({
          name,
          state: size ? `${text} / ${size}` : text,
          percent: percent === "" ? null : Number(percent),
        }),
      on_file_download_complete: (rayID) => {
        if (this.#downloads.has(rayID)) toast(ovService.Lang({ id: 379, from: "common" }));
        this.#end(rayID);
      },
      on_file_download_aborted: (rayID) => this.#end(rayID),
      on_file_download_failed: (rayID, problem) => {
        const download = this.#downloads.get(rayID);
        // Of a folder the row has named one file after the other.
        download?.view.show({ name: download.name });
        download?.view.fail(problem, download.again);
        // Files are also fetched from the search in the history, which hides the strip.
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
