/** Files from a view to the server. What has a place on the disk is sent by the host, the rest by the page itself. */
import { ovConst } from "../../../source/service/ovConst.ts";
import { text } from "../../../source/ui/texts.ts";
import type { UnsentFile, UploadOptions } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { tellHost } from "../other/askHost.ts";
import type { Hearers } from "../other/late.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";
import { type FileMessage, type FileWords, fileMessage } from "./fileMessages.ts";
import { askIsThere } from "./fileQuestions.ts";
import { hashContent, uploadContent } from "./ovFileUploading.ts";
import type { OvVisualisation, TransferView } from "./ovVisualisation.ts";
import type { uploadNews } from "./transferNews.ts";

/** Where a file is to appear: a dialog ("UIN", 12), or a view by its name. */
export interface Target {
  chatType: string;
  ID: number;
}

/** A file is on the server: this is what its message says. */
export type Done = (target: Target, message: FileMessage) => void;

/** A file that only the page holds: a pasted picture, a recording. */
export interface PageFile extends FileWords {
  file: File;
  Type: number;
  /** "640x480" */
  resolution?: string;
}

/** Chosen together, sent one after the other, shown as one. */
interface Batch {
  view: TransferView;
  /** How many have not arrived. */
  left: number;
}

export class OvUploaderViaServer {
  readonly #root: RootScope;
  readonly #name: string;
  readonly #strip: OvVisualisation;
  readonly #done: Done;
  /** By the mark that the host's messages bring back. */
  readonly #batches = new Map<string, Batch>();
  /** Files of the page go one after the other. */
  #road: Promise<unknown> = Promise.resolve();

  constructor(root: RootScope, name: string, strip: OvVisualisation, done: Done) {
    this.#root = root;
    this.#name = name;
    this.#strip = strip;
    this.#done = done;
  }

  /** Each file becomes a message of its own. */
  async uploadFiles(files: readonly File[], Type: number, target: Target): Promise<void> {
    const limit = ovConst.UserInfo.MaxUploadFileSize;
    if (limit && files.some(({ size }) => size >= limit)) {
      const megabytes = limit / 1_048_576;
      this.#root.$broadcast("ErrorMsg", [255, ovService.Error(255), [megabytes]]);
      return;
    }
    const paths = await Promise.all(files.map((file) => orvaneHost.pathForFile(file)));
    this.uploadPaths(paths.filter(Boolean), Type, target);
    for (const [index, file] of files.entries()) if (!paths[index]) void this.uploadPageFile({ file, Type }, target);
  }

  uploadPaths(paths: string[], Type: number, target: Target): void {
    const Where = ovService.getCurrentChantTypeForFiles(target.chatType);
    this.#giveHost(paths, { ...target, Type, Where });
  }

  async uploadPageFile(source: PageFile, target: Target): Promise<void> {
    const stop = new AbortController();
    const view = this.#strip.begin("upload", source.file.name, () => stop.abort());
    const sent = this.#road.then(() => this.#sendFromPage(source, target, view, stop.signal));
    this.#road = sent.catch(() => {});
    try {
      await sent;
      view.end();
    } catch (failure) {
      if (stop.signal.aborted) view.end();
      else view.fail((failure as Error).message, () => void this.uploadPageFile(source, target));
    }
  }

  async #sendFromPage(source: PageFile, target: Target, view: TransferView, signal: AbortSignal): Promise<void> {
    const { file, Type, resolution, ...words } = source;
    const { name: FileName, size: fileSize, lastModified: lastModifiedDate } = file;
    const prepared = (percent: number) => view.show({ percent, state: text("transfer.preparing") });
    const Hash = await hashContent(file, { signal, onPercent: prepared });
    const Where = ovService.getCurrentChantTypeForFiles(target.chatType);
    const options: UploadOptions = { ...target, Where, Type, Hash, FileName, fileSize, lastModifiedDate };
    if (resolution) options.resolution = resolution;
    const answer = await askIsThere(this.#root, options);
    signal.throwIfAborted();
    if (!answer) throw new Error(text("transfer.noAnswer"));
    if (!answer.Present) {
      const size = ovService.formatFileSize(fileSize);
      const onPercent = (percent: number) => view.show({ percent, state: size });
      await uploadContent(Hash, file, target.chatType, { signal, onPercent });
    }
    this.#done(target, fileMessage({ ...options, FileName: answer.FileName || FileName }, words));
  }

  #giveHost(paths: string[], options: UploadOptions): void {
    const [first] = paths;
    if (!first) return;
    const owner = `${this.#mark()}${ovService.RandomHash(8)}`;
    this.#begin(owner, first, paths.length);
    tellHost(CMD.ce_file_upload_start, paths, { ...options, owner });
  }

  /** A file is sent in the name of the user who has chosen it, and of nobody who logs in after him. */
  #mark(): string {
    return `${this.#name} ${ovConst.UserInfo.UIN} `;
  }

  #begin(owner: string, path: string, left: number): Batch {
    const view = this.#strip.begin("upload", ovService.extractFileName(path), () =>
      tellHost(CMD.ce_file_upload_abort, owner),
    );
    const batch = { view, left };
    this.#batches.set(owner, batch);
    return batch;
  }

  /** Of an upload that was begun before the page was loaded anew only the host knew. */
  #batch({ owner = "", FileName = "" }: UploadOptions): Batch | undefined {
    if (!owner.startsWith(this.#mark())) return undefined;
    return this.#batches.get(owner) ?? this.#begin(owner, FileName, 1);
  }

  #arrived(file: UploadOptions, batch: Batch): void {
    this.#done({ chatType: file.chatType ?? "", ID: Number(file.ID) }, fileMessage(file));
    batch.left--;
    if (batch.left <= 0) this.#end(file);
  }

  #end({ owner = "" }: UploadOptions): void {
    this.#batches.get(owner)?.view.end();
    this.#batches.delete(owner);
  }

  /** The rest is sent when the user wants it so. */
  #sendAgain(unsent: UnsentFile[]): void {
    const { owner: _, ...options } = unsent[0]?.options ?? {};
    this.#giveHost(
      unsent.map(({ path }) => path),
      options,
    );
  }

  readonly events: Hearers<(typeof uploadNews)[number]> = {
    on_file_upload_prepare_start: (file) => {
      const batch = this.#batch(file);
      const name = ovService.extractFileName(file.FileName ?? "");
      const more = batch && batch.left > 1 ? ` + ${batch.left - 1}` : "";
      batch?.view.show({ name: name + more, state: text("transfer.preparing"), percent: 0 });
    },
    on_file_upload_prepare_progress: ({ owner, percent }) =>
      this.#batches.get(owner ?? "")?.view.show({ percent: Number(percent) }),
    on_file_check_exist: ({ info }) => {
      const batch = this.#batch(info);
      if (batch) void this.#answerHost(info, batch);
    },
    on_file_upload_progress: ({ owner, percent, text, size }) =>
      this.#batches.get(owner ?? "")?.view.show({ percent: Number(percent), state: `${text} / ${size}` }),
    on_file_upload_complete: (file) => {
      const batch = this.#batch(file);
      if (batch) this.#arrived(file, batch);
    },
    on_file_upload_aborted: (file) => this.#end(file),
    on_file_upload_error: ({ msg, unsent = [] }) => {
      const [first] = unsent;
      const batch = first && this.#batch(first.options);
      if (!batch) return;
      const again = () => this.#sendAgain(unsent);
      batch.left -= unsent.length;
      if (batch.left > 0) {
        // The others go on without it.
        this.#strip.begin("upload", ovService.extractFileName(first.path), () => {}).fail(msg, again);
        return;
      }
      batch.view.fail(msg, again);
      this.#batches.delete(first.options.owner ?? "");
    },
  };

  /** The host has read a file; only the page can ask the server whether it is there. */
  async #answerHost(file: UploadOptions, batch: Batch): Promise<void> {
    const answer = await askIsThere(this.#root, file);
    // The host gives up by itself.
    if (!answer || !this.#batches.has(file.owner ?? "")) return;
    tellHost(CMD.ce_file_check_exist, answer.Present, file);
    if (answer.Present) this.#arrived(file, batch);
  }
}
