/** Finds free names for new files and folders, so that no existing one is replaced. */
import { lstat, mkdir, open, stat } from "node:fs/promises";
import { join } from "node:path";
import { move } from "../move.ts";
import { isBeingWritten } from "./atomicWrite.ts";

/**
 * Returns the name if it is free, otherwise that of the next copy. The search doubles its steps and then narrows down:
 * thousands of files of one name take a few checks each. Where copies have been deleted, their numbers may stay unused.
 */
export async function findFreeName(name: string, isTaken: (name: string) => Promise<boolean>): Promise<string> {
  let taken = -1;
  let free = 0;
  for (let step = 1; await isTaken(copyName(name, free)); step *= 2) {
    taken = free;
    free += step;
  }
  while (free - taken > 1) {
    const middle = Math.floor((taken + free) / 2);
    if (await isTaken(copyName(name, middle))) taken = middle;
    else free = middle;
  }
  return copyName(name, free);
}

/** The name of the nth copy: "report (2).pdf". The number stands before the endings, of which there may be several. */
function copyName(name: string, n: number): string {
  if (!n) return name;
  const dot = name.indexOf(".");
  return dot > 0 ? `${name.slice(0, dot)} (${n})${name.slice(dot)}` : `${name} (${n})`;
}

/**
 * Returns the name, or that of the next copy if a file in the folder has it or is about to get it. Folders of that name
 * don't count.
 */
export const uniqueName = (folder: string, name: string): Promise<string> =>
  findFreeName(name, async (candidate) => {
    const path = join(folder, candidate);
    return isBeingWritten(path) || (await stat(path).catch(() => undefined))?.isFile() === true;
  });

/**
 * Moves a finished file into a folder under this name or the next free one, and returns its path. Both must be on the
 * same disk.
 */
export async function moveToUniquePath(file: string, folder: string, name: string): Promise<string> {
  // Creates an empty file first and then replaces it, so that no other program can take the name in between.
  const path = await createUniqueFile(folder, name);
  await move(file, path);
  return path;
}

/** Creates a file with this name or the next free one, and returns its path. */
export const createUniqueFile = (folder: string, name: string): Promise<string> =>
  firstFree(folder, name, async (path) => (await open(path, "wx")).close());

/** Creates a folder with this name or the next free one, and returns its path. */
export const createUniqueFolder = (parent: string, name: string): Promise<string> => firstFree(parent, name, mkdir);

async function firstFree(folder: string, name: string, create: (path: string) => Promise<unknown>): Promise<string> {
  const isTaken = (candidate: string) =>
    lstat(join(folder, candidate)).then(
      () => true,
      () => false,
    );
  for (;;) {
    const path = join(folder, await findFreeName(name, isTaken));
    try {
      await create(path);
      return path;
    } catch (failure) {
      // Another program may have taken the name since the check.
      if ((failure as NodeJS.ErrnoException).code !== "EEXIST") throw failure;
    }
  }
}
