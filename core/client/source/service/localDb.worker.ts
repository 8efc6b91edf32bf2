/** The worker of localDb.ts. Runs the page's requests one at a time. */
import { type TableName, tables, version } from "./localTables.ts";

export type LocalOperations = typeof operations;
export type LocalRequest = [id: number, operation: keyof LocalOperations, args: unknown[]];
export type LocalReply = [id: number, result: unknown, failure?: string];

let db: IDBDatabase | undefined;

const operations = {
  /** Returns whether tables were created or changed. */
  async open(name: string): Promise<boolean> {
    db?.close();
    db = undefined;
    const opening = indexedDB.open(name, version);
    let changed = false;
    opening.onupgradeneeded = () => {
      changed = true;
      makeTables(opening.result);
    };
    const opened = await resultOf(opening);
    // Lets another page delete or upgrade the database while this one is open.
    opened.onversionchange = () => opened.close();
    db = opened;
    return changed;
  },

  async drop(name: string): Promise<void> {
    db?.close();
    const deletion = indexedDB.deleteDatabase(name);
    await new Promise<void>((resolve, reject) => {
      deletion.onsuccess = () => resolve();
      deletion.onerror = () => reject(new Error("_initDB: deleteDatabase failed"));
      deletion.onblocked = () => reject(new Error("_initDB: deleteDatabase blocked"));
    });
  },

  async all(table: TableName): Promise<unknown[]> {
    const blocks = await resultOf<unknown[][]>(storeOf(table, "readonly").getAll());
    return blocks.flat();
  },

  async find(table: TableName, keys: number[]): Promise<unknown[]> {
    const store = storeOf(table, "readonly");
    const wanted = new Set(keys);
    const ids = new Set(keys.map((key) => key % tables[table].blocks));
    const blocks = await Promise.all([...ids].map((id) => resultOf<object[] | undefined>(store.get(id))));
    return blocks.flatMap((block) => block ?? []).filter((row) => wanted.has(keyOf(table, row)));
  },

  /** Writes all rows or none. Replaces rows with the same key. */
  async put(table: TableName, rows: object[]): Promise<void> {
    const store = storeOf(table, "readwrite");
    const written = endOf(store.transaction);
    const blocks = Map.groupBy(rows, (row) => keyOf(table, row) % tables[table].blocks);
    for (const [id, newRows] of blocks) {
      const reading: IDBRequest<object[] | undefined> = store.get(id);
      reading.onsuccess = () => {
        const byKey = new Map([...(reading.result ?? []), ...newRows].map((row) => [keyOf(table, row), row]));
        store.put([...byKey.values()], id);
      };
    }
    await written;
  },

  async clear(table: TableName): Promise<void> {
    const store = storeOf(table, "readwrite");
    store.clear();
    await endOf(store.transaction);
  },
};

function keyOf(table: TableName, row: object): number {
  return Number((row as Record<string, unknown>)[tables[table].key]);
}

/** Creates new tables and deletes obsolete ones. The others keep their rows. */
function makeTables(db: IDBDatabase): void {
  for (const name of Object.keys(tables)) if (!db.objectStoreNames.contains(name)) db.createObjectStore(name);
  for (const name of db.objectStoreNames) if (!(name in tables)) db.deleteObjectStore(name);
}

function storeOf(table: TableName, mode: IDBTransactionMode): IDBObjectStore {
  if (!db) throw new Error("The local database is not open.");
  return db.transaction(table, mode).objectStore(table);
}

function resultOf<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

function endOf(transaction: IDBTransaction): Promise<void> {
  return new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () =>
      reject(transaction.error ?? new Error("The change of the local database was broken off."));
  });
}

let lastOperation: Promise<void> = Promise.resolve();

addEventListener("message", ({ data: [id, operation, args] }: MessageEvent<LocalRequest>) => {
  const run = operations[operation] as (...args: unknown[]) => Promise<unknown>;
  const reply = (...answer: LocalReply) => postMessage(answer);
  lastOperation = lastOperation
    .then(() => run(...args))
    .then(
      (result) => reply(id, result),
      (error) => reply(id, undefined, error instanceof Error ? error.message : String(error)),
    );
});
