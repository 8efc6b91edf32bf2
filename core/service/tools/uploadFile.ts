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

interface Surroundings {
  send: SendToPage;
  session: GetSession;
  mode(): string | undefined;
}

/**
 * The page has to ask the server for the file, in milliseconds, and the line to that may be dead. A page that was loaded
 * anew doesn't ask.
 */
const answerTime = 120_000;

/**
 * Files on their way from the disk to the server, one after the other. Each is hashed; the page asks the server whether
 * it has the content already, and answers with `Upload`; what the server lacks is sent.
 */
export class Uploads {
  readonly #around: Surroundings;
  #queue: UnsentFile[] = [];
  #running: { file: UnsentFile; abort: AbortController } | undefined;
  /** By the hash of the file that waits. */
  readonly #answers = new EventEmitter<Record<string, [isPresent: boolean]>>();

  constructor(around: Surroundings) {
    this.#around = around;
  }

  /** Takes files for their turn. */
  check(paths: string | string[], options: UploadOptions): void {
    for (const path of [paths].flat()) this.#queue.push({ path, options: { ...options, FileName: path } });
    if (this.#running) log(`[UPLOADING] ${[paths].flat().length} files wait for their turn`);
    else void this.#work();
  }

  /** What the server says of the file that waits. */
  Upload(isPresent: boolean, { Hash = "" }: UploadOptions): void {
    this.#answers.emit(Hash, isPresent);
  }

  /** Ends what the owner has begun, whatever its stage; without an owner all that is on its way. */
  abortUpload(owner?: string): void {
    const isMeant = ({ options }: UnsentFile): boolean => owner === undefined || options.owner === owner;
    const waiting = this.#takeWaiting(isMeant);
    if (this.#running && isMeant(this.#running.file)) this.#running.abort.abort();
    else if (waiting[0]) this.#around.send(CMD.ec_file_upload_aborted, waiting[0].options);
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
        // What was chosen together ends together, unless one of the files is to blame.
        const isToBlame = !signal.aborted && failure instanceof UnreadableFile;
        const others = isToBlame ? [] : this.#takeWaiting(({ options }) => options.owner === owner);
        if (signal.aborted) this.#around.send(CMD.ec_file_upload_aborted, file.options);
        else this.#tellFailure([file, ...others], failure);
      }
    }
    this.#running = undefined;
  }

  #takeWaiting(isMeant: (file: UnsentFile) => boolean): UnsentFile[] {
    const taken = this.#queue.filter(isMeant);
    this.#queue = this.#queue.filter((file) => !taken.includes(file));
    return taken;
  }

  async #upload({ path, options }: UnsentFile, signal: AbortSignal): Promise<void> {
    const { send } = this.#around;
    send(CMD.ec_file_upload_prepare_start, options);
    const file = await this.#prepare(path, options.owner, signal);
    const { hash: Hash, size: fileSize, lastModified, resolution } = file;
    // The record may have been through this before, with another file.
    delete options.resolution;
    Object.assign(options, { Hash, fileSize, lastModifiedDate: lastModified });
    if (resolution) options.resolution = resolution;
    if (await this.#isPresent(options, Hash, signal)) return;

    send(CMD.ec_file_upload_start, options);
    await this.#send(file, options.owner, signal);
    log(`[UPLOADING] ${path} is on the server`);
    send(CMD.ec_file_upload_complete, options);
  }

  async #prepare(path: string, owner: string | undefined, signal: AbortSignal): ReturnType<typeof hashFile> {
    const progress = new Throttle((percent: number) =>
      this.#around.send(CMD.ec_file_upload_prepare_progress, { percent, owner }),
    );
    try {
      return await hashFile(path, signal, (done, size) => progress.put(percentOf(done, size)));
    } catch (failure) {
      throw new UnreadableFile(messageOf(failure), { cause: failure });
    } finally {
      progress.stop();
    }
  }

  async #send(file: HashedFile, owner: string | undefined, signal: AbortSignal): Promise<void> {
    const { send, session, mode } = this.#around;
    const progress = new Throttle((done: number) =>
      send(CMD.ec_file_upload_progress, { ...progressInfo(file.path, done, file.size), owner }),
    );
    const onProgress = (done: number): void => progress.put(done);
    try {
      await sendFile(session, file, mode(), { signal, onProgress });
    } finally {
      progress.stop();
    }
  }

  /** Lets the page ask the server whether it has the content. */
  async #isPresent(info: UploadOptions, hash: string, signal: AbortSignal): Promise<boolean> {
    const limit = AbortSignal.timeout(answerTime);
    const answered = once(this.#answers, hash, { signal: AbortSignal.any([signal, limit]) });
    this.#around.send(CMD.ec_file_check_exist, { info });
    try {
      return (await answered)[0];
    } catch (failure) {
      throw limit.aborted ? new Error("handshake timeout") : failure;
    }
  }

  /** The page gets back what has not arrived, to try again. */
  #tellFailure(unsent: UnsentFile[], failure: unknown): void {
    error(`[UPLOADING] ${unsent[0]?.path}: ${reason(failure)}`);
    const code = CMD.errHost.eFileUpload;
    const owner = unsent[0]?.options.owner;
    this.#around.send(CMD.ec_file_upload_error, { code, msg: ovError(code, [causeText(failure)]), owner, unsent });
  }
}
