/** Files from a view to the server. The host sends them; what only the page has, it is given first. */
import { ovConst } from "../../../source/service/ovConst.ts";
import { text } from "../../../source/ui/texts.ts";
import type { UnsentFile, UploadOptions } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { tellHost } from "../other/askHost.ts";
import type { EventHandlers } from "../other/lazy.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";
import { type FileMessage, type FileWords, fileMessage } from "./fileMessages.ts";
import { isOnServer } from "./fileRequests.ts";
import type { Places } from "./ovBundleFilesAssembler.ts";
import { hashContent, uploadContent } from "./ovFileUploading.ts";
import type { OvVisualisation, TransferView } from "./ovVisualisation.ts";
import type { uploadEvents } from "./transferEvents.ts";
import { idempotencyKey, type QueuedFile, type UnsentFiles } from "./unsentFiles.ts";

/** Where a file is to appear: a dialog ("UIN", 12), or a view by its name. */
export interface Target {
  chatType: string;
  ID: number;
}

/** A file is on the server: this is what its message says. Until whoever takes it is done, the file is kept. */
export type Done = (target: Target, message: FileMessage, origin: string) => unknown;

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
  target: Target;
  /** How many have not arrived. */
  left: number;
}

/** The view that sends the files. */
interface Owner {
  name: string;
  strip: OvVisualisation;
  done: Done;
  unsent: UnsentFiles | undefined;
  nameOf(target: Target): string;
}

/** Of files that are too large: more would not fit into the window. */
const mostNames = 10;

export class OvUploaderViaServer {
  readonly #root: RootScope;
  readonly #owner: Owner;
  /** By the mark that the host's messages bring back. */
  readonly #batches = new Map<string, Batch>();
  /** Files of the page go one after the other. */
  #road: Promise<unknown> = Promise.resolve();

  constructor(root: RootScope, owner: Owner) {
    this.#root = root;
    this.#owner = owner;
  }

  /** Each file becomes a message of its own. */
  async uploadFiles(chosen: readonly File[], Type: number, target: Target): Promise<void> {
    const files = chosen.filter((file) => !isTooLarge(file));
    const tooLarge = chosen.filter(isTooLarge);
    if (tooLarge.length) {
      const names = tooLarge.slice(0, mostNames).map(({ name }) => name);
      this.#root.$broadcast("ErrorMsg", [255, [sizeProblem(), ...names].join("\n")]);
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
    const { strip, unsent, nameOf } = this.#owner;
    const { name } = source.file;
    const stop = new AbortController();
    const batch = this.#newBatch();
    const drop = () => this.#drop(batch);
    unsent?.add([{ batch, name, target, source }]);
    const view = strip.begin("upload", name, () => stop.abort(), nameOf(target));
    const ready = this.#road.then(async () => {
      const message = await this.#sendFromPage(source, target, view, stop.signal);
      // Whoever has logged in meanwhile says nothing of this.
      if (!batch.startsWith(this.#mark())) throw new Error(text("transfer.noSession"));
      return message;
    });
    this.#road = ready.catch(() => {});
    // Its turn, or the server's answer, may be long in coming.
    const stopped = new Promise<never>((_resolve, reject) => stop.signal.addEventListener("abort", reject));
    try {
      const taken = this.#owner.done(target, await Promise.race([ready, stopped]), idempotencyKey({ batch, name }));
      view.end();
      await taken;
      drop();
    } catch (failure) {
      const again = () => void this.uploadPageFile(source, target);
      if (!stop.signal.aborted) return view.fail((failure as Error).message, again, drop);
      drop();
      view.end();
    }
  }

  /** Offers to send what earlier pages of the user could not send to its end. Folders are sent by whoever offers them. */
  offer(left: readonly QueuedFile[][], sendPlaces?: (places: Places, target: Target) => void): void {
    const { strip, unsent, nameOf } = this.#owner;
    for (const files of left) {
      const [{ batch, name, target, source, options, places }] = files as [QueuedFile];
      const paths = files.map((file) => file.name);
      const again = () => {
        if (source) void this.uploadPageFile(source, target);
        else if (options) this.#giveHost(paths, options);
        else if (places) sendPlaces?.(places, target);
      };
      const isWhole = source ?? options ?? places?.known;
      const more = files.length > 1 ? ` + ${files.length - 1}` : "";
      strip
        .begin("upload", ovService.extractFileName(name) + more, () => {}, nameOf(target))
        .fail(text("transfer.interrupted"), isWhole && again, () => unsent?.remove(batch));
    }
  }

  /** Nobody is there any more: what was chosen together ends together, instead of being refused file by file. */
  giveUp({ chatType, ID }: Target): void {
    for (const [owner, { view, target }] of this.#batches) {
      if (target.chatType !== chatType || target.ID !== ID) continue;
      tellHost(CMD.ce_file_upload_abort, owner);
      this.#batches.delete(owner);
      view.fail(text("transfer.refused"), undefined, () => this.#drop(owner));
    }
  }

  /** Once another user has logged in, what this one has left waits for him. */
  #drop(batch: string, name?: string): void {
    if (batch.startsWith(this.#mark())) this.#owner.unsent?.remove(batch, name);
  }

  async #sendFromPage(source: PageFile, target: Target, view: TransferView, signal: AbortSignal): Promise<FileMessage> {
    const { file, Type, resolution, ...words } = source;
    const { name: FileName, size: fileSize, lastModified: lastModifiedDate } = file;
    if (isTooLarge(file)) throw new Error(sizeProblem());
    const prepared = (percent: number) => view.show({ percent, state: text("transfer.preparing") });
    const Hash = await hashContent(file, { signal, onPercent: prepared });
    const Where = ovService.getCurrentChantTypeForFiles(target.chatType);
    const options: UploadOptions = { ...target, Where, Type, Hash, FileName, fileSize, lastModifiedDate };
    if (resolution) options.resolution = resolution;
    const answer = await isOnServer(this.#root, options);
    signal.throwIfAborted();
    if (!answer) throw new Error(text("transfer.noAnswer"));
    if (!answer.Present) {
      const size = ovService.formatFileSize(fileSize);
      const onPercent = (percent: number) => view.show({ percent, state: size });
      await uploadContent(this.#root, Hash, file, { signal, onPercent });
    }
    return fileMessage({ ...options, FileName: answer.FileName || FileName }, words);
  }

  #giveHost(paths: string[], options: UploadOptions): void {
    const [first] = paths;
    if (!first) return;
    const batch = this.#newBatch();
    const target = targetOf(options);
    this.#owner.unsent?.add(paths.map((name) => ({ batch, name, target, options })));
    const { strip, nameOf } = this.#owner;
    const cancel = () => {
      tellHost(CMD.ce_file_upload_abort, batch);
      // Nothing of it becomes a message now, also when the host has just sent it.
      this.#drop(batch);
      this.#end({ owner: batch });
    };
    const view = strip.begin("upload", ovService.extractFileName(first), cancel, nameOf(target));
    this.#batches.set(batch, { view, target, left: paths.length });
    tellHost(CMD.ce_file_upload_start, paths, { ...options, owner: batch });
  }

  /** A file is sent in the name of the user who has chosen it, and of nobody who logs in after him. */
  #mark(): string {
    return `${this.#owner.name} ${ovConst.UserInfo.UIN} `;
  }

  #newBatch(): string {
    return `${this.#mark()}${ovService.RandomHash(8)}`;
  }

  #batch({ owner = "" }: UploadOptions): Batch | undefined {
    return owner.startsWith(this.#mark()) ? this.#batches.get(owner) : undefined;
  }

  #arrived(file: UploadOptions, batch: Batch): void {
    const { owner = "", FileName = "" } = file;
    const origin = idempotencyKey({ batch: owner, name: FileName });
    const taken = Promise.resolve(this.#owner.done(targetOf(file), fileMessage(file), origin));
    void taken.then(() => this.#drop(owner, FileName));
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

  readonly events: EventHandlers<(typeof uploadEvents)[number]> = {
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
    on_file_upload_error: ({ msg, unsent = [] }) => {
      const [first] = unsent;
      const batch = first && this.#batch(first.options);
      if (!batch) return;
      const { owner = "" } = first.options;
      const again = () => this.#sendAgain(unsent);
      const closed = () => {
        for (const { path } of unsent) this.#drop(owner, path);
      };
      batch.left -= unsent.length;
      if (batch.left > 0) {
        // The others go on without it.
        const name = ovService.extractFileName(first.path);
        const { strip, nameOf } = this.#owner;
        strip.begin("upload", name, () => {}, nameOf(targetOf(first.options))).fail(msg, again, closed);
        return;
      }
      batch.view.fail(msg, again, closed);
      this.#batches.delete(owner);
    },
  };

  /** The host has read a file; only the page can ask the server whether it is there. */
  async #answerHost(file: UploadOptions, batch: Batch): Promise<void> {
    const answer = await isOnServer(this.#root, file);
    // The host gives up by itself.
    if (!answer || !this.#batches.has(file.owner ?? "")) return;
    tellHost(CMD.ce_file_check_exist, answer.Present, file);
    if (answer.Present) this.#arrived(file, batch);
  }
}

const targetOf = ({ chatType = "", ID }: UploadOptions): Target => ({ chatType, ID: Number(ID) });

/** The server tells its limit at the login. */
function isTooLarge({ size }: File): boolean {
  const { MaxUploadFileSize } = ovConst.UserInfo;
  return Boolean(MaxUploadFileSize) && size >= MaxUploadFileSize;
}

const sizeProblem = () => ovService.Error(255, [ovConst.UserInfo.MaxUploadFileSize / 1_048_576]);
