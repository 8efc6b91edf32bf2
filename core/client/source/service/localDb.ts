import type { LocalOperations, LocalReply, LocalRequest } from "./localDb.worker.ts";
import type { LocalTables, TableName } from "./localTables.ts";

const idleTimeoutMs = 5000;

/**
 * A local database that caches the data of one chat server. If it fails, everything still works, only slower. It is
 * accessed in a worker, so that the page never blocks. The worker takes a few megabytes, so it is terminated when idle.
 */
export class LocalDb {
  dbName = "";
  /** Set once the database can't be used any more. */
  failure: Error | undefined;
  #worker: Worker | undefined;
  #idleTimer: ReturnType<typeof setTimeout> | undefined;
  readonly #pending = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
  #lastId = 0;

  /** Starts the worker early, for an `open` that follows soon. */
  prepare(): void {
    this.#worker ??= this.#startWorker("open");
  }

  /**
   * Opens the database with this name and closes the previous one. Returns whether it was created or got new tables.
   */
  open(name: string): Promise<boolean> {
    this.dbName = name;
    return this.#request("open", name);
  }

  /** Deletes the database. It can be opened again. */
  drop(): Promise<void> {
    return this.#request("drop", this.dbName);
  }

  all<T extends TableName>(table: T): Promise<LocalTables[T][]> {
    return this.#request("all", table) as Promise<LocalTables[T][]>;
  }

  /** Returns the rows that exist for these keys. */
  find<T extends TableName>(table: T, keys: number[]): Promise<LocalTables[T][]> {
    return this.#request("find", table, keys) as Promise<LocalTables[T][]>;
  }

  /** Writes all rows or none. Replaces rows with the same key. */
  put<T extends TableName>(table: T, rows: LocalTables[T][]): Promise<void> {
    return this.#request("put", table, rows);
  }

  clear(table: TableName): Promise<void> {
    return this.#request("clear", table);
  }

  /** Terminates the worker and rejects all pending requests. */
  abandon(error: Error): void {
    this.failure = error;
    this.#endWorker();
    for (const { reject } of this.#pending.values()) reject(error);
    this.#pending.clear();
  }

  #request<O extends keyof LocalOperations>(operation: O, ...args: Parameters<LocalOperations[O]>) {
    return new Promise((resolve, reject) => {
      if (this.failure) throw this.failure;
      clearTimeout(this.#idleTimer);
      this.#worker ??= this.#startWorker(operation);
      const id = ++this.#lastId;
      this.#pending.set(id, { resolve, reject });
      this.#worker.postMessage([id, operation, args] satisfies LocalRequest);
    }) as ReturnType<LocalOperations[O]>;
  }

  #startWorker(first: keyof LocalOperations): Worker {
    const worker = new Worker("build/localDb.worker.js");
    worker.onmessage = ({ data: [id, result, failure] }: MessageEvent<LocalReply>) => {
      const pending = this.#pending.get(id);
      this.#pending.delete(id);
      if (failure === undefined) pending?.resolve(result);
      else pending?.reject(new Error(failure));
      if (!this.#pending.size) this.#idleTimer = setTimeout(() => this.#endWorker(), idleTimeoutMs);
    };
    worker.onerror = ({ message }) => this.abandon(new Error(message || "The worker did not start."));
    // A restarted worker has to open the database again.
    if (first !== "open" && this.dbName) worker.postMessage([0, "open", [this.dbName]] satisfies LocalRequest);
    return worker;
  }

  #endWorker(): void {
    clearTimeout(this.#idleTimer);
    this.#worker?.terminate();
    this.#worker = undefined;
  }
}
