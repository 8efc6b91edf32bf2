import { EventEmitter, once } from "node:events";
import type { HashedFile, UnsentFile, UploadOptions } from "../../client/modules/cmd/channelRecords.ts";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import type { SendToPage } from "../host/handlers.ts";
import { error, log, messageOf, reason } from "../quorlConsole.ts";
import { causeText, ovError } from "../textTables.ts";
import { hashFile } from "./hashFile.ts";
import { UnreadableFile } from "./postFile.ts";
import { percentOf, progressInfo, Throttle } from "./progress.ts";
import { type GetSession, sendFile } from "./sendFile.ts";

interface Context {
  send: SendToPage;
  session: GetSession;
  mode(): string | undefined;
}

/**
 * How long the page may take to ask the server about a file. Its connection may be dead, and a page that was reloaded
 * never answers.
 */
const answerTimeoutMs = 120_000;

/**
 * Sends files from the disk to the server, one after the other. Each is hashed; then the page asks the server whether
 * it already has the content, and answers with `Upload`. Only missing content is sent.
 */
export class Uploads {
  readonly #context: Context;
  #queue: UnsentFile[] = [];
  #running: { file: UnsentFile; abort: AbortController } | undefined;
  /** The page's answers, by the hash of the file. */
  readonly #answers = new EventEmitter<Record<string, [isPresent: boolean]>>();

  constructor(context: Context) {
    this.#context = context;
  }

  /** Queues files for upload. */
  check(paths: string | string[], options: UploadOptions): void {
    for (const path of [paths].flat()) this.#queue.push({ path, options: { ...options, FileName: path } });
    if (this.#running) log(`[UPLOADING] ${[paths].flat().length} files wait for their turn`);
    else void this.#work();
  }

  /** Called by the page: whether the server already has the content. */
  Upload(isPresent: boolean, { Hash = "" }: UploadOptions): void {
    this.#answers.emit(Hash, isPresent);
  }

  /** Cancels the owner's uploads, queued or running, or all uploads if there is no owner. */
  abortUpload(owner?: string): void {
    const matches = ({ options }: UnsentFile): boolean => owner === undefined || options.owner === owner;
    const waiting = this.#takeWaiting(matches);
    if (this.#running && matches(this.#running.file)) this.#running.abort.abort();
    else if (waiting[0]) this.#context.send(CMD.ec_file_upload_aborted, waiting[0].options);
  }

  async #work(): Promise<void> {
    for (let file = this.#queue.shift(); file; file = this.#queue.shift()) {
      const abort = new AbortController();
      const { signal } = abort;
      this.#running = { file, abort };
      try {
        await this.#upload(file, signal);
      } catch (failure) {
        const { owner } = file.options;
        // Files that were chosen together fail together, unless only this one can't be read.
        const isFileError = !signal.aborted && failure instanceof UnreadableFile;
        const others = isFileError ? [] : this.#takeWaiting(({ options }) => options.owner === owner);
        if (signal.aborted) this.#context.send(CMD.ec_file_upload_aborted, file.options);
        else this.#reportFailure([file, ...others], failure);
      }
    }
    this.#running = undefined;
  }

  #takeWaiting(matches: (file: UnsentFile) => boolean): UnsentFile[] {
    const taken = this.#queue.filter(matches);
    this.#queue = this.#queue.filter((file) => !taken.includes(file));
    return taken;
  }

  async #upload({ path, options }: UnsentFile, signal: AbortSignal): Promise<void> {
    const { send } = this.#context;
    send(CMD.ec_file_upload_prepare_start, options);
    const file = await this.#prepare(path, options.owner, signal);
    const { hash: Hash, size: fileSize, lastModified, resolution } = file;
    // Options from a retry still contain the values of the first attempt.
    delete options.resolution;
    Object.assign(options, { Hash, fileSize, lastModifiedDate: lastModified });
    if (resolution) options.resolution = resolution;
    if (await this.#isPresent(options, Hash, signal)) return;

    send(CMD.ec_file_upload_start, options);
    if (!(await this.#send(file, options.owner, signal))) {
      if (await this.#isPresent(options, Hash, signal)) return;
      throw Object.assign(new Error("The server doesn't have the file"), { code: "NOT_RECEIVED" });
    }
    log(`[UPLOADING] ${path} is on the server`);
    send(CMD.ec_file_upload_complete, options);
  }

  async #prepare(path: string, owner: string | undefined, signal: AbortSignal): ReturnType<typeof hashFile> {
    const progress = new Throttle((percent: number) =>
      this.#context.send(CMD.ec_file_upload_prepare_progress, { percent, owner }),
    );
    try {
      return await hashFile(path, signal, (done, size) => progress.put(percentOf(done, size)));
    } catch (failure) {
      throw new UnreadableFile(messageOf(failure), { cause: failure });
    } finally {
      progress.stop();
    }
  }

  async #send(file: HashedFile, owner: string | undefined, signal: AbortSignal): Promise<boolean> {
    const { send, session, mode } = this.#context;
    const progress = new Throttle((done: number) =>
      send(CMD.ec_file_upload_progress, { ...progressInfo(file.path, done, file.size), owner }),
    );
    const onProgress = (done: number): void => progress.put(done);
    try {
      return await sendFile(session, file, mode(), { signal, onProgress });
    } finally {
      progress.stop();
    }
  }

  /** Asks the page whether the server has the content. If so, the page sends the message. */
  async #isPresent(info: UploadOptions, hash: string, signal: AbortSignal): Promise<boolean> {
    const limit = AbortSignal.timeout(answerTimeoutMs);
    const answered = once(this.#answers, hash, { signal: AbortSignal.any([signal, limit]) });
    this.#context.send(CMD.ec_file_check_exist, { info });
    try {
      return (await answered)[0];
    } catch (failure) {
      throw limit.aborted ? new Error("handshake timeout") : failure;
    }
  }

  /** Returns the unsent files to the page, so that it can retry them. */
  #reportFailure(unsent: UnsentFile[], failure: unknown): void {
    error(`[UPLOADING] ${unsent[0]?.path}: ${reason(failure)}`);
    const code = CMD.errHost.eFileUpload;
    const owner = unsent[0]?.options.owner;
    this.#context.send(CMD.ec_file_upload_error, { code, msg: ovError(code, [causeText(failure)]), owner, unsent });
  }
}
