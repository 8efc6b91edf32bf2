import type { FileOnDisk, HashedFile, ListedFile } from "../../client/modules/cmd/channelRecords.ts";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import type { SendToPage } from "../host/handlers.ts";
import { messageOf, warn } from "../quorlConsole.ts";
import { hashFile } from "./hashFile.ts";
import { listFilesRecursively } from "./listFiles.ts";
import { UnreadableFile } from "./postFile.ts";
import { percentOf, Throttle } from "./progress.ts";
import { type GetSession, sendFile, sessionsOfCurrentUser } from "./sendFile.ts";
import { UploadRefusal } from "./uploadProtocol.ts";

interface Context {
  send: SendToPage;
  session: GetSession;
}

type Work<Result> = (file: HashedFile, signal: AbortSignal, onDone: (bytes: number) => void) => Promise<Result>;

/** Small files are sent faster than the server responds, so several are sent in parallel. */
const maxParallel = 4;

/**
 * Reads and sends the files of bundles, which may be thousands. A file that can't be read or is refused by the server
 * is skipped; if the server fails, everything stops.
 */
export class BundleUploads {
  readonly #context: Context;
  readonly #running = new Map<string, AbortController>();

  constructor(context: Context) {
    this.#context = context;
  }

  async list(places: readonly string[], owner: string): Promise<ListedFile[]> {
    const abort = new AbortController();
    this.#running.set(owner, abort);
    try {
      return await listFilesRecursively(places, abort.signal);
    } finally {
      this.#running.delete(owner);
    }
  }

  /** Returns the hash of each file, or "" for one that has changed since the page listed it or can't be read. */
  hash(files: readonly FileOnDisk[], owner: string): Promise<string[]> {
    return this.#each(files, owner, "", async ({ path, size, lastModified }, signal, onDone) => {
      const file = await hashFile(path, signal, onDone).catch((failure) => {
        throw new UnreadableFile(messageOf(failure), { cause: failure });
      });
      return file.size === size && file.lastModified === lastModified ? file.hash : "";
    });
  }

  /** Returns for each file whether the server has confirmed it. */
  upload(files: readonly HashedFile[], owner: string): Promise<boolean[]> {
    const session = sessionsOfCurrentUser(this.#context.session);
    return this.#each(files, owner, false, (file, signal, onProgress) =>
      sendFile(session, file, "block", { signal, onProgress }),
    );
  }

  /** Cancels everything that was started for this owner, or for all. */
  abort(owner?: string): void {
    for (const [name, running] of this.#running) if (owner === undefined || name === owner) running.abort();
  }

  async #each<Result>(
    files: readonly (FileOnDisk & { hash?: string })[],
    owner: string,
    failed: Result,
    work: Work<Result>,
  ): Promise<Result[]> {
    const abort = new AbortController();
    this.#running.set(owner, abort);
    const total = files.reduce((sum, { size }) => sum + size, 0);
    const progress = new Throttle((done: number) =>
      this.#context.send(CMD.ec_file_upload_prepare_progress, { owner, percent: percentOf(done, total) }),
    );
    const results: Result[] = [];
    /** Bytes of each file that are read or sent. */
    const done: number[] = [];
    let sum = 0;
    const one = async ({ hash = "", ...file }: (typeof files)[number], index: number): Promise<void> => {
      const report = (bytes: number): void => {
        sum += bytes - (done[index] ?? 0);
        done[index] = bytes;
        progress.put(sum);
      };
      results[index] = await work({ ...file, hash }, abort.signal, report).catch((failure) => {
        if (abort.signal.aborted || !isFileError(failure)) throw failure;
        warn(`${file.path} stays out of its bundle: ${messageOf(failure)}`);
        return failed;
      });
      report(file.size);
    };
    const waiting = files.entries();
    const worker = async (): Promise<void> => {
      for (const [index, file] of waiting) await one(file, index);
    };
    try {
      await Promise.all(Array.from({ length: maxParallel }, worker));
      return results;
    } finally {
      // If one worker has failed, this stops the others.
      abort.abort();
      progress.stop();
      this.#running.delete(owner);
    }
  }
}

/**
 * Whether only this file is affected. With a server error (5xx) or an ended session (403), all others would fail too.
 */
const isFileError = (failure: unknown): boolean =>
  failure instanceof UnreadableFile ||
  (failure instanceof UploadRefusal && failure.status < 500 && failure.status !== 403);
