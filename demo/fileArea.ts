import type { FileStore } from "./files.ts";
import type { Store } from "./store.ts";

/** The owner of the folder that everybody sees. */
export const everybody = 0;

export interface ShelfEntry {
  name: string;
  size: number;
  time: number;
  /** The content of a file; a folder has none. */
  hash?: string;
}

/** Puts a file into the file area: into the public folder, or into that of a person. Its folders come with it. */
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

/** What stands in a folder of the area; nothing when there is none. Paths begin with "/", the folder's ends with one. */
export function listFileArea(store: Store, owner: number, folder: string): ShelfEntry[] | undefined {
  const sql = `SELECT path, shelves.hash AS hash, size, time FROM shelves JOIN files ON files.hash = shelves.hash
    WHERE owner = ? AND substr(path, 1, ?) = ? ORDER BY path`;
  type Row = { path: string; hash: string; size: number; time: number };
  const rows = store.rows<Row>(sql, owner, folder.length, folder);
  if (!rows.length && folder !== "/") return undefined;
  const entries = new Map<string, ShelfEntry>();
  for (const { path, hash, size, time } of rows) {
    const [name = "", ...deeper] = path.slice(folder.length).split("/");
    entries.set(name, deeper.length ? { name, size: 0, time } : { name, size, time, hash });
  }
  return [...entries.values()];
}
