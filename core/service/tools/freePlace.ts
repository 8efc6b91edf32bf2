/** Places for new files and folders beside those that are there already: nothing that somebody has is replaced. */
import { mkdir, open, stat } from "node:fs/promises";
import { join } from "node:path";
import { move } from "../move.ts";
import { isExpectedAt } from "./writeWhole.ts";

/** The name of the nth copy: "report (2).pdf". The number stands before the endings, of which there may be several. */
export function copyName(name: string, n: number): string {
  if (!n) return name;
  const dot = name.indexOf(".");
  return dot > 0 ? `${name.slice(0, dot)} (${n})${name.slice(dot)}` : `${name} (${n})`;
}

/**
 * The name when no file of the folder has it, or is about to, else that of the next copy. A folder of the same name does
 * not count.
 */
export async function freeName(folder: string, name: string): Promise<string> {
  for (let n = 0; ; n++) {
    const candidate = copyName(name, n);
    const path = join(folder, candidate);
    const isTaken = isExpectedAt(path) || (await stat(path).catch(() => undefined))?.isFile();
    if (!isTaken) return candidate;
  }
}

/** Gives a finished file its name in a folder, or the next free one, and tells its path. Both lie on one disk. */
export async function moveToFreePlace(file: string, folder: string, name: string): Promise<string> {
  // Taken first, then replaced: nobody else can come between.
  const path = await makeFreeFile(folder, name);
  await move(file, path);
  return path;
}

/** Creates a file of this name, or of the next free one, and tells its path. */
export const makeFreeFile = (folder: string, name: string): Promise<string> =>
  firstFree(folder, name, async (path) => (await open(path, "wx")).close());

/** Creates a folder of this name, or of the next free one, and tells its path. */
export const makeFreeFolder = (parent: string, name: string): Promise<string> => firstFree(parent, name, mkdir);

async function firstFree(folder: string, name: string, take: (path: string) => Promise<unknown>): Promise<string> {
  for (let n = 0; ; n++) {
    const path = join(folder, copyName(name, n));
    try {
      await take(path);
      return path;
    } catch (failure) {
      if ((failure as NodeJS.ErrnoException).code !== "EEXIST") throw failure;
    }
  }
}
