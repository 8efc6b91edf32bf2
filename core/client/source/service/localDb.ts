import type { LocalOperations, LocalReply, LocalRequest } from "./localDb.worker.ts";
import type { LocalTables, TableName } from "./localTables.ts";

const idleTime = 5000;

/**
 * The page's own database of one chat server, which only saves questions to it: whatever goes wrong here costs time,
 * nothing else. A worker reads and writes, so that the page never waits; it takes some megabytes, and ends when nobody has
 * asked it for a while.
 */
export class LocalDb {
  dbName = "";
  /** Set when it can't be used any more. */
  failure: Error | undefined;
  #worker: Worker | undefined;
  #rest: ReturnType<typeof setTimeout> | undefined;
  readonly #waiting = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
  #asked = 0;

  /** Starts the worker for an `open` that comes soon. */
  prepare(): void {
    this.#worker ??= this.#startWorker("open");
  }

  /** Opens the database of this name in place of the one before; true when it was made, or got new tables. */
  open(name: string): Promise<boolean> {
    this.dbName = name;
    return this.#ask("open", name);
  }

  /** Deletes the database with all that it holds; it can be opened again. */
  drop(): Promise<void> {
    return this.#ask("drop", this.dbName);
  }

  all<T extends TableName>(table: T): Promise<LocalTables[T][]> {
    return this.#ask("all", table) as Promise<LocalTables[T][]>;
  }

  /** The rows that there are for these keys. */
  find<T extends TableName>(table: T, keys: number[]): Promise<LocalTables[T][]> {
    return this.#ask("find", table, keys) as Promise<LocalTables[T][]>;
  }

  /** Writes all the rows or none; a row takes the place of the one with its key. */
  put<T extends TableName>(table: T, rows: LocalTables[T][]): Promise<void> {
    return this.#ask("put", table, rows);
  }

  clear(table: TableName): Promise<void> {
    return this.#ask("clear", table);
  }

  /** Ends it at once; whoever still waits gets the error. */
  abandon(error: Error): void {
    this.failure = error;
    this.#endWorker();
    for (const { reject } of this.#waiting.values()) reject(error);
    this.#waiting.clear();
  }

  #ask<O extends keyof LocalOperations>(operation: O, ...args: Parameters<LocalOperations[O]>) {
    return new Promise((resolve, reject) => {
      if (this.failure) throw this.failure;
      clearTimeout(this.#rest);
      this.#worker ??= this.#startWorker(operation);
      const id = ++this.#asked;
      this.#waiting.set(id, { resolve, reject });
      this.#worker.postMessage([id, operation, args] satisfies LocalRequest);
    }) as ReturnType<LocalOperations[O]>;
  }

  #startWorker(first: keyof LocalOperations): Worker {
    const worker = new Worker("build/localDb.worker.js");
    worker.onmessage = ({ data: [id, result, failure] }: MessageEvent<LocalReply>) => {
      const question = this.#waiting.get(id);
      this.#waiting.delete(id);
      if (failure === undefined) question?.resolve(result);
      else question?.reject(new Error(failure));
      if (!this.#waiting.size) this.#rest = setTimeout(() => this.#endWorker(), idleTime);
    };
    worker.onerror = ({ message }) => this.abandon(new Error(message || "The worker did not start."));
    // One that takes over from another finds no database open.
    if (first !== "open" && this.dbName) worker.postMessage([0, "open", [this.dbName]] satisfies LocalRequest);
    return worker;
  }

  #endWorker(): void {
    clearTimeout(this.#rest);
    this.#worker?.terminate();
    this.#worker = undefined;
  }
}
