import type { FileStore } from "./files.ts";
import type { Store } from "./store.ts";

/** The owner of the public folder. */
export const publicOwner = 0;

export interface FileAreaEntry {
  name: string;
  size: number;
  time: number;
  /** Undefined for a folder. */
  hash?: string;
}

/**
 * Adds a file to the file area: to the public folder, or to that of a person. A folder exists while it contains files.
 */
export async function addToFileArea(
  store: Store,
  files: FileStore,
  owner: number,
  path: string,
  content: Uint8Array,
  time = Date.now(),
): Promise<void> {
  const { hash } = await files.add(path.slice(path.lastIndexOf("/") + 1), content);
  store.run("INSERT OR REPLACE INTO shelves VALUES (?, ?, ?, ?)", owner, path, hash, time);
}

/**
 * Returns the entries of a folder, or undefined if it doesn't exist. Paths begin with "/", and a folder's path also
 * ends with it.
 */
export function listFileArea(store: Store, owner: number, folder: string): FileAreaEntry[] | undefined {
  const sql = `SELECT path, shelves.hash AS hash, size, time FROM shelves JOIN files ON files.hash = shelves.hash
    WHERE owner = ? AND substr(path, 1, ?) = ? ORDER BY path`;
  type Row = { path: string; hash: string; size: number; time: number };
  const rows = store.rows<Row>(sql, owner, folder.length, folder);
  if (!rows.length && folder !== "/") return undefined;
  const entries = new Map<string, FileAreaEntry>();
  for (const { path, hash, size, time } of rows) {
    const [name = "", ...deeper] = path.slice(folder.length).split("/");
    entries.set(name, deeper.length ? { name, size: 0, time } : { name, size, time, hash });
  }
  return [...entries.values()];
}
