import type { UploadOptions } from "../../cmd/channelRecords.ts";
import { userKey } from "../other/ovStorage.ts";
import type { Places } from "./ovBundleFilesAssembler.ts";
import type { PageFile, Target } from "./ovUploaderViaServer.ts";

/** A file that the user has chosen to send, and that is no message yet. */
export interface QueuedFile {
  /** Files that were chosen together have the same one. */
  batch: string;
  /** With its path, where it lies on the disk. */
  name: string;
  target: Target;
  /** How the host was told to send it. */
  options?: UploadOptions;
  /** What only the page has, such as a recording. */
  source?: PageFile;
  /** What goes as one message, where it lies on the disk. */
  places?: Places;
}

/** What the outbox knows the message of the file by. */
export const idempotencyKey = ({ batch, name }: Pick<QueuedFile, "batch" | "name">): string => `${batch} ${name}`;

interface Stored extends QueuedFile {
  user: string;
  order: number;
}

/**
 * Keeps on the disk what is on its way: whatever ends the page or the program meanwhile, its user is offered at the next
 * login to send it again. Without it everything works, only less safely.
 */
export class UnsentFiles {
  readonly #isMine: (target: Target) => boolean;
  /** Those of this page are on its strip. */
  readonly #own = new Set<string>();
  #opened: Promise<IDBDatabase> | undefined;

  /** All views keep theirs in one place: says which targets belong to this one. */
  constructor(isMine: (target: Target) => boolean) {
    this.#isMine = isMine;
  }

  /** Resolves when they are on the disk, or can't be. */
  add(files: readonly QueuedFile[]): Promise<void> {
    const user = userKey();
    const now = Date.now();
    for (const { batch } of files) this.#own.add(batch);
    return this.#change((store) => {
      for (const [index, file] of files.entries()) store.put({ ...file, user, order: now + index } satisfies Stored);
    });
  }

  /** It is a message now, or the user does not want it any more. Without a name the whole batch goes. */
  remove(batch: string, name?: string): void {
    const key = name === undefined ? IDBKeyRange.bound([batch], [batch, []]) : [batch, name];
    void this.#change((store) => void store.delete(key));
  }

  /** What earlier pages have left of the present user's files, by batch. What they have `sent` may still lie here. */
  async left(sent: readonly string[]): Promise<QueuedFile[][]> {
    const user = userKey();
    const reading = (await this.#store("readonly")).getAll() as IDBRequest<Stored[]>;
    const all = await new Promise<typeof reading.result>((resolve, reject) => {
      reading.onsuccess = () => resolve(reading.result);
      reading.onerror = () => reject(reading.error);
    });
    const mine = all.filter((file) => file.user === user && this.#isMine(file.target) && !this.#own.has(file.batch));
    const isSent = (file: QueuedFile) => sent.includes(idempotencyKey(file));
    const left = mine.filter((file) => !isSent(file));
    for (const { batch, name } of mine.filter(isSent)) this.remove(batch, name);
    left.sort((a, b) => a.order - b.order);
    return [...Map.groupBy(left, ({ batch }) => batch).values()];
  }

  async #change(change: (store: IDBObjectStore) => void): Promise<void> {
    try {
      const store = await this.#store("readwrite");
      change(store);
      await new Promise((resolve) => {
        store.transaction.addEventListener("complete", resolve);
        store.transaction.addEventListener("abort", resolve);
      });
    } catch (failure) {
      warn(failure);
    }
  }

  async #store(mode: IDBTransactionMode): Promise<IDBObjectStore> {
    this.#opened ??= open();
    const transaction = (await this.#opened).transaction("files", mode, { durability: "strict" });
    transaction.onabort = () => warn(transaction.error);
    return transaction.objectStore("files");
  }
}

const warn = (failure: unknown): void => console.warn(`Files on their way are not kept: ${failure}`);

function open(): Promise<IDBDatabase> {
  const opening = indexedDB.open("unsentFiles", 1);
  opening.onupgradeneeded = () => opening.result.createObjectStore("files", { keyPath: ["batch", "name"] });
  return new Promise((resolve, reject) => {
    opening.onsuccess = () => resolve(opening.result);
    opening.onerror = () => reject(opening.error);
  });
}
