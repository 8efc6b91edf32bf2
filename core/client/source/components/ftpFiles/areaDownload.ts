import { nothing } from "lit";
import type { FtpEntry } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost, type HostRefusal, tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { toast } from "../../ui/overlays.ts";
import type { Content } from "../../ui/pieces.ts";
import { text as words } from "../../ui/texts.ts";
import { transferRow } from "../../ui/transferRow.ts";

/** The file that comes from the server's file area, or the last one that came. */
interface Download {
  name: string;
  path: string;
  percent: number;
  done: string;
  isOver: boolean;
}

export class AreaDownload {
  /** Nothing else can be asked of the server meanwhile. */
  isRunning = false;
  readonly #changed: () => void;
  readonly #ended: () => void;
  #ray = "";
  #download: Download | undefined;

  constructor(root: RootScope, changed: () => void, ended: () => void) {
    this.#changed = changed;
    this.#ended = ended;
    root.$on("on_file_download_start", (_event, [ray, kind, path = ""]) => {
      if (kind !== "ftp") return;
      this.isRunning = true;
      this.#ray = ray;
      this.#download = { name: ovService.extractFileName(path), path, percent: 0, done: "", isOver: false };
      changed();
    });
    root.$on("on_file_download_progress", (_event, [{ rayID, percent, text, size }]) => {
      if (rayID !== this.#ray || !this.#download) return;
      Object.assign(this.#download, { percent: Number(percent), done: `${text} / ${size}` });
      changed();
    });
    root.$on("on_file_download_complete", (_event, [ray]) => ray === this.#ray && this.#end(true));
    // Until the host has a place for the file, the transfer has no number here.
    root.$on("on_file_download_aborted", (_event, [ray]) => (!this.#ray || ray === this.#ray) && this.#end(false));
  }

  /** The host asks where to put the file. */
  start(path: string, { name, size }: FtpEntry): void {
    if (this.isRunning) return;
    this.isRunning = true;
    this.#ray = "";
    this.#changed();
    askHost(CMD.ce_ftp_download, path, name, size).catch(({ params, message }: HostRefusal) =>
      toast(words("area.broken", String(params[0] ?? message)), "error"),
    );
  }

  strip(): Content {
    const { name = "", path = "", percent = 0, done = "", isOver = false } = this.#download ?? {};
    if (!this.#download) return nothing;
    const button = isOver
      ? { icon: "folder-open-o", label: ovService.Lang(574), run: () => tellHost(CMD.ce_file_open_folder, path) }
      : { icon: "times", label: ovService.Lang(33), run: () => tellHost(CMD.ce_ftp_abort) };
    return transferRow({ title: name, note: done, percent: isOver ? undefined : percent, button });
  }

  #end(isWhole: boolean): void {
    if (!this.isRunning) return;
    this.isRunning = false;
    if (isWhole && this.#download) this.#download.isOver = true;
    else this.#download = undefined;
    this.#changed();
    this.#ended();
  }
}
