import { nothing } from "lit";
import type { FtpEntry } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost, type HostRefusal, tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { Content } from "../../ui/elements.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { transferRow } from "../../ui/transferRow.ts";
import type { FileArea } from "./fileArea.ts";

/** The current or last download from the server's file area. */
interface Download {
  name: string;
  path: string;
  percent: number;
  done: string;
}

export class AreaDownload {
  /** The file connection accepts no other request while a download runs. */
  isRunning = false;
  readonly #area: FileArea;
  readonly #changed: () => void;
  readonly #ended: () => void;
  #transferId = "";
  #download: Download | undefined;

  constructor(root: RootScope, area: FileArea, changed: () => void, ended: () => void) {
    this.#area = area;
    this.#changed = changed;
    this.#ended = ended;
    root.$on("on_file_download_start", (_event, [transferId, kind, path = ""]) => {
      if (kind !== "ftp") return;
      this.#transferId = transferId;
      this.#download = { name: ovService.extractFileName(path), path, percent: 0, done: "" };
      ovConst.currentDownloadFolder = path;
      void root.Storage.options.save({ currentDownloadFolder: path });
      changed();
    });
    root.$on("on_file_download_progress", (_event, [{ rayID, percent, text, size }]) => {
      if (rayID !== this.#transferId || !this.#download) return;
      Object.assign(this.#download, { percent: Number(percent), done: `${text} / ${size}` });
      changed();
    });
  }

  /** Downloads a file. The host asks the user where to save it. */
  async start(path: string, { name, size }: FtpEntry): Promise<void> {
    if (this.isRunning) return;
    this.isRunning = true;
    this.#download = undefined;
    this.#changed();
    let isSaved = false;
    try {
      isSaved = await this.#area.ask(() => askHost(CMD.ce_ftp_download, path, name, size));
    } catch (failure) {
      const { params: [reason] = [], message } = failure as Partial<HostRefusal>;
      toast(text("area.broken", String(reason ?? message)), "error");
    }
    this.isRunning = false;
    if (!isSaved) this.#download = undefined;
    this.#changed();
    this.#ended();
  }

  strip(): Content {
    if (!this.#download) return nothing;
    const { name, path, percent, done } = this.#download;
    const button = !this.isRunning
      ? { icon: "folder-open-o", label: text("files.showInFolder"), run: () => tellHost(CMD.ce_file_open_folder, path) }
      : { icon: "times", label: text("cancel"), run: () => tellHost(CMD.ce_ftp_abort) };
    return transferRow({ title: name, note: done, percent: this.isRunning ? percent : undefined, button });
  }
}
