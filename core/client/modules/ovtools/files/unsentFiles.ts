import type { UploadOptions } from "../../cmd/channelRecords.ts";
import { addressKey, userKey } from "../other/ovStorage.ts";
import type { Places } from "./ovBundleFilesAssembler.ts";
import type { PageFile, Target } from "./ovUploaderViaServer.ts";

/** A file that the user chose to send, and whose message isn't sent yet. */
export interface QueuedFile {
  /** Shared by all files that were chosen together. */
  batch: string;
  /** Full path of a file on the disk, or else the file name. */
  name: string;
  target: Target;
  /** The options of the upload by the host. */
  options?: UploadOptions;
  /** For files that exist only in the page, such as recordings. */
  source?: PageFile;
  /** For files and folders that are sent as one message. */
  places?: Places;
}

/** Identifies the file's message in the outbox, so that it isn't sent twice. */
export const idempotencyKey = ({ batch, name }: Pick<QueuedFile, "batch" | "name">): string => `${batch} ${name}`;

interface Stored extends QueuedFile {
  user: string;
  order: number;
}

/**
 * Stores files until their messages are sent. If the page or program ends before that, the user is offered to resend
 * them after the next login. If storing fails, uploads continue without this protection.
 */
export class UnsentFiles {
  readonly #isOwnTarget: (target: Target) => boolean;
  /** Batches of this page, which are already in its list of transfers. */
  readonly #ownBatches = new Set<string>();
  #database: Promise<IDBDatabase> | undefined;

  /** All views share one database; `isOwnTarget` selects the targets of this view. */
  constructor(isOwnTarget: (target: Target) => boolean) {
    this.#isOwnTarget = isOwnTarget;
  }

  /** Resolves when the files are stored, or when storing them has failed. */
  add(files: readonly QueuedFile[]): Promise<void> {
    const user = userKey();
    const now = Date.now();
    for (const { batch } of files) this.#ownBatches.add(batch);
    return this.#write((store) => {
      for (const [index, file] of files.entries()) store.put({ ...file, user, order: now + index } satisfies Stored);
    });
  }

  /** Called when the message is sent or the user cancels. Without `name`, the whole batch is removed. */
  remove(batch: string, name?: string): void {
    const key = name === undefined ? IDBKeyRange.bound([batch], [batch, []]) : [batch, name];
    void this.#write((store) => void store.delete(key));
  }

  /**
   * Returns the current user's files that earlier pages left unsent, grouped by batch. Files whose message is already
   * in `sent` are removed.
   */
  async left(sent: readonly string[]): Promise<QueuedFile[][]> {
    const users = [userKey(), addressKey()];
    const reading = (await this.#store("readonly")).getAll() as IDBRequest<Stored[]>;
    const all = await new Promise<typeof reading.result>((resolve, reject) => {
      reading.onsuccess = () => resolve(reading.result);
      reading.onerror = () => reject(reading.error);
    });
    const stored = all.filter(
      (file) => users.includes(file.user) && this.#isOwnTarget(file.target) && !this.#ownBatches.has(file.batch),
    );
    const isSent = (file: QueuedFile) => sent.includes(idempotencyKey(file));
    const left = stored.filter((file) => !isSent(file));
    for (const { batch, name } of stored.filter(isSent)) this.remove(batch, name);
    left.sort((a, b) => a.order - b.order);
    return [...Map.groupBy(left, ({ batch }) => batch).values()];
  }

  async #write(change: (store: IDBObjectStore) => void): Promise<void> {
    try {
      const store = await this.#store("readwrite");
      change(store);
      await new Promise((resolve) => {
        store.transaction.addEventListener("complete", resolve);
        store.transaction.addEventListener("abort", resolve);
      });
    } catch (failure) {
      warnNotStored(failure);
    }
  }

  async #store(mode: IDBTransactionMode): Promise<IDBObjectStore> {
    this.#database ??= openDatabase();
    const transaction = (await this.#database).transaction("files", mode, { durability: "strict" });
    transaction.onabort = () => warnNotStored(transaction.error);
    return transaction.objectStore("files");
  }
}

const warnNotStored = (failure: unknown): void => console.warn(`Files on their way are not kept: ${failure}`);

function openDatabase(): Promise<IDBDatabase> {
  const opening = indexedDB.open("unsentFiles", 1);
  opening.onupgradeneeded = () => opening.result.createObjectStore("files", { keyPath: ["batch", "name"] });
  return new Promise((resolve, reject) => {
    opening.onsuccess = () => resolve(opening.result);
    opening.onerror = () => reject(opening.error);
  });
}
