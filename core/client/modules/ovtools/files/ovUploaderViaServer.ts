/** Uploads the files of a view through the host. Files that exist only in the page are first copied to the host. */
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

/** Where a file is sent: a dialog, such as ("UIN", 12), or a view by its name. */
export interface Target {
  chatType: string;
  ID: number;
}

/** Called with the message for an uploaded file. The file stays stored until the returned promise resolves. */
export type Done = (target: Target, message: FileMessage, origin: string) => unknown;

/** A file that exists only in the page, such as a pasted picture or a recording. */
export interface PageFile extends FileWords {
  file: File;
  Type: number;
  /** Such as "640x480". */
  resolution?: string;
}

/** Files that were chosen together. They are sent one after the other, and share a row in the list of transfers. */
interface Batch {
  view: TransferView;
  target: Target;
  /** Number of files still to be sent. */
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

/** Maximum number of file names in an error message, which would otherwise not fit into the window. */
const maxNames = 10;

export class OvUploaderViaServer {
  readonly #root: RootScope;
  readonly #owner: Owner;
  /** By the `owner` ID in the host's messages. */
  readonly #batches = new Map<string, Batch>();
  /** Files of the page are uploaded one after the other. */
  #queue: Promise<unknown> = Promise.resolve();

  constructor(root: RootScope, owner: Owner) {
    this.#root = root;
    this.#owner = owner;
  }

  /** Sends each file as a separate message. */
  async uploadFiles(chosen: readonly File[], Type: number, target: Target): Promise<void> {
    const files = chosen.filter((file) => !isTooLarge(file));
    const tooLarge = chosen.filter(isTooLarge);
    if (tooLarge.length) {
      const names = tooLarge.slice(0, maxNames).map(({ name }) => name);
      this.#root.$broadcast("ErrorMsg", [255, [sizeProblem(), ...names].join("\n")]);
    }
    const paths = await Promise.all(files.map((file) => orvaneHost.pathForFile(file)));
    this.uploadPaths(paths.filter(Boolean), Type, target);
    for (const [index, file] of files.entries()) if (!paths[index]) void this.uploadPageFile({ file, Type }, target);
  }

  uploadPaths(paths: string[], Type: number, target: Target): void {
    const Where = ovService.getCurrentChantTypeForFiles(target.chatType);
    this.#uploadFromDisk(paths, { ...target, Type, Where });
  }

  async uploadPageFile(source: PageFile, target: Target): Promise<void> {
    const { strip, unsent, nameOf } = this.#owner;
    const { name } = source.file;
    const cancelled = new AbortController();
    const batch = this.#createBatchId();
    const removeStored = () => this.#removeStored(batch);
    unsent?.add([{ batch, name, target, source }]);
    const view = strip.begin("upload", name, () => cancelled.abort(), nameOf(target));
    const upload = this.#queue.then(async () => {
      const message = await this.#sendFromPage(source, target, view, cancelled.signal);
      // If another user has logged in meanwhile, the file must not be sent in their name.
      if (!batch.startsWith(this.#ownerPrefix())) throw new Error(text("transfer.noSession"));
      return message;
    });
    this.#queue = upload.catch(() => {});
    // Cancelling must take effect at once, also while the file is queued or the server doesn't respond.
    const stopped = new Promise<never>((_resolve, reject) => cancelled.signal.addEventListener("abort", reject));
    try {
      const sent = this.#owner.done(target, await Promise.race([upload, stopped]), idempotencyKey({ batch, name }));
      view.end();
      await sent;
      removeStored();
    } catch (failure) {
      const retry = () => void this.uploadPageFile(source, target);
      if (!cancelled.signal.aborted) return view.fail((failure as Error).message, retry, removeStored);
      removeStored();
      view.end();
    }
  }

  /**
   * Offers to resend files whose upload was interrupted by the end of the page. `sendPlaces` sends files and folders
   * that belong in one message.
   */
  offerResend(left: readonly QueuedFile[][], sendPlaces?: (places: Places, target: Target) => void): void {
    const { strip, unsent, nameOf } = this.#owner;
    for (const files of left) {
      const [{ batch, name, target, source, options, places }] = files as [QueuedFile];
      const paths = files.map((file) => file.name);
      const retry = () => {
        if (source) void this.uploadPageFile(source, target);
        else if (options) this.#uploadFromDisk(paths, options);
        else if (places) sendPlaces?.(places, target);
      };
      const isWhole = source ?? options ?? places?.known;
      const more = files.length > 1 ? ` + ${files.length - 1}` : "";
      strip
        .begin("upload", ovService.extractFileName(name) + more, () => {}, nameOf(target))
        .fail(text("transfer.interrupted"), isWhole && retry, () => unsent?.remove(batch));
    }
  }

  /** Cancels all uploads to a dialog that no longer accepts files, instead of letting the server refuse each file. */
  failUploadsTo({ chatType, ID }: Target): void {
    for (const [owner, { view, target }] of this.#batches) {
      if (target.chatType !== chatType || target.ID !== ID) continue;
      tellHost(CMD.ce_file_upload_abort, owner);
      this.#batches.delete(owner);
      view.fail(text("transfer.refused"), undefined, () => this.#removeStored(owner));
    }
  }

  /** Does nothing after another user has logged in: the file then waits for the next login of its own user. */
  #removeStored(batch: string, name?: string): void {
    if (batch.startsWith(this.#ownerPrefix())) this.#owner.unsent?.remove(batch, name);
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

  #uploadFromDisk(paths: string[], options: UploadOptions): void {
    const [first] = paths;
    if (!first) return;
    const batch = this.#createBatchId();
    const target = targetOf(options);
    this.#owner.unsent?.add(paths.map((name) => ({ batch, name, target, options })));
    const { strip, nameOf } = this.#owner;
    const cancel = () => {
      tellHost(CMD.ce_file_upload_abort, batch);
      // Removed at once: the host may just have finished the upload, and no message may follow.
      this.#removeStored(batch);
      this.#end({ owner: batch });
    };
    const view = strip.begin("upload", ovService.extractFileName(first), cancel, nameOf(target));
    this.#batches.set(batch, { view, target, left: paths.length });
    tellHost(CMD.ce_file_upload_start, paths, { ...options, owner: batch });
  }

  /** Prefix of the IDs, so that a file is never sent in the name of a user who logs in later. */
  #ownerPrefix(): string {
    return `${this.#owner.name} ${ovConst.UserInfo.UIN} `;
  }

  #createBatchId(): string {
    return `${this.#ownerPrefix()}${ovService.RandomHash(8)}`;
  }

  #batch({ owner = "" }: UploadOptions): Batch | undefined {
    return owner.startsWith(this.#ownerPrefix()) ? this.#batches.get(owner) : undefined;
  }

  #onUploaded(file: UploadOptions, batch: Batch): void {
    const { owner = "", FileName = "" } = file;
    const origin = idempotencyKey({ batch: owner, name: FileName });
    const sent = Promise.resolve(this.#owner.done(targetOf(file), fileMessage(file), origin));
    void sent.then(() => this.#removeStored(owner, FileName));
    batch.left--;
    if (batch.left <= 0) this.#end(file);
  }

  #end({ owner = "" }: UploadOptions): void {
    this.#batches.get(owner)?.view.end();
    this.#batches.delete(owner);
  }

  /** Retries the upload of failed files at the user's request. */
  #retryFailed(unsent: UnsentFile[]): void {
    const { owner: _, ...options } = unsent[0]?.options ?? {};
    this.#uploadFromDisk(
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
      if (batch) void this.#answerExistenceCheck(info, batch);
    },
    on_file_upload_progress: ({ owner, percent, text, size }) =>
      this.#batches.get(owner ?? "")?.view.show({ percent: Number(percent), state: `${text} / ${size}` }),
    on_file_upload_complete: (file) => {
      const batch = this.#batch(file);
      if (batch) this.#onUploaded(file, batch);
    },
    on_file_upload_error: ({ msg, unsent = [] }) => {
      const [first] = unsent;
      const batch = first && this.#batch(first.options);
      if (!batch) return;
      const { owner = "" } = first.options;
      const retry = () => this.#retryFailed(unsent);
      const onClosed = () => {
        for (const { path } of unsent) this.#removeStored(owner, path);
      };
      batch.left -= unsent.length;
      if (batch.left > 0) {
        // The other files of the batch continue, so the failed one gets a row of its own.
        const name = ovService.extractFileName(first.path);
        const { strip, nameOf } = this.#owner;
        strip.begin("upload", name, () => {}, nameOf(targetOf(first.options))).fail(msg, retry, onClosed);
        return;
      }
      batch.view.fail(msg, retry, onClosed);
      this.#batches.delete(owner);
    },
  };

  /** The host asks whether a file is already on the server, because only the page can send that request. */
  async #answerExistenceCheck(file: UploadOptions, batch: Batch): Promise<void> {
    const answer = await isOnServer(this.#root, file);
    // The host has a timeout of its own.
    if (!answer || !this.#batches.has(file.owner ?? "")) return;
    tellHost(CMD.ce_file_check_exist, answer.Present, file);
    if (answer.Present) this.#onUploaded(file, batch);
  }
}

const targetOf = ({ chatType = "", ID }: UploadOptions): Target => ({ chatType, ID: Number(ID) });

/** The server sends its limit during the login. */
function isTooLarge({ size }: File): boolean {
  const { MaxUploadFileSize } = ovConst.UserInfo;
  return Boolean(MaxUploadFileSize) && size >= MaxUploadFileSize;
}

const sizeProblem = () => ovService.Error(255, [ovConst.UserInfo.MaxUploadFileSize / 1_048_576]);
