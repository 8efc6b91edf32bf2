import type { Stats } from "node:fs";
import { stat } from "node:fs/promises";
import { basename, dirname, resolve } from "node:path";
import type { ListedFile } from "../../client/modules/cmd/channelRecords.ts";
import { FileWalker } from "../files.ts";

/**
 * Returns the chosen files and folders, each folder followed by its contents. Throws if a chosen path doesn't exist;
 * anything else that can't be read is skipped.
 */
export async function listFilesRecursively(places: readonly string[], signal: AbortSignal): Promise<ListedFile[]> {
  const found: ListedFile[] = [];
  for (const chosen of places) {
    const root = resolve(chosen);
    const parent = dirname(root);
    const add = (name: string, status: Stats, folder: string): void => {
      signal.throwIfAborted();
      const isFolder = status.isDirectory();
      // Reading a pipe or a device would never end.
      if (!isFolder && !status.isFile()) return;
      const path = folder + name;
      const inside = path.slice(parent.length).replaceAll("\\", "/").replace(/^\/+/, "");
      found.push({ path, inside, size: status.size, lastModified: Math.floor(status.mtimeMs), isFolder });
    };
    const status = await stat(root);
    add(basename(root), status, `${parent}/`);
    if (status.isDirectory()) await FileWalker(root, add);
  }
  return found;
}
