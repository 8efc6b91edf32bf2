import type { WriteStream } from "node:fs";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { finished } from "node:stream/promises";
import { makeFolder } from "../files.ts";
import { writeAtomically } from "./atomicWrite.ts";
import { makeFolderInside, sanitizeFileName } from "./safeNames.ts";
import { createUniqueFolder, moveToUniquePath } from "./uniquePath.ts";

/**
 * Saves the files of one transfer in the folder that the user chose for them. No path from the sender leads out of it,
 * and existing files are kept: a folder that is sent again is saved under a new name.
 */
export class ReceivedFiles {
  readonly #root: string;
  /** Folders created so far, by the path that the sender gave. */
  readonly #folders = new Map<string, string>();

  constructor(root: string) {
    this.#root = root;
  }

  async makeFolder(sent: string): Promise<void> {
    await this.#folderOf(partsOf(sent));
  }

  /**
   * Saves a file once all of its content has arrived and `isWhole` confirms it. Returns its size. The content's stream
   * stays open, so that an error can be reported to the sender before it is closed.
   */
  async store(
    sent: string,
    content: Readable,
    maxSize: number,
    isWhole: (size: number) => Promise<boolean>,
  ): Promise<number> {
    const parts = partsOf(sent);
    const name = parts.pop() ?? "_";
    const folder = await this.#folderOf(parts);
    const write = async (file: WriteStream): Promise<number> => {
      let size = 0;
      content.on("data", (block: Buffer) => {
        size += block.length;
        if (size > maxSize) file.destroy(new Error(`${name} is larger than it was offered`));
      });
      finished(content, { writable: false }).catch((failure) => file.destroy(failure));
      content.pipe(file);
      await finished(file);
      if (!(await isWhole(size))) throw new Error(`${name} broke off`);
      return size;
    };
    return writeAtomically(join(folder, name), write, (part) => moveToUniquePath(part, folder, name));
  }

  async #folderOf(parts: string[]): Promise<string> {
    const path = parts.join("/");
    const known = this.#folders.get(path);
    if (known) return known;
    const folder = await this.#newFolder(parts);
    this.#folders.set(path, folder);
    return folder;
  }

  async #newFolder(parts: string[]): Promise<string> {
    const [name, ...deeper] = parts;
    if (name === undefined) {
      await makeFolder(this.#root);
      return this.#root;
    }
    if (!deeper.length) return createUniqueFolder(await this.#folderOf([]), name);
    const top = await this.#folderOf([name]);
    const folder = join(top, ...deeper);
    await makeFolderInside(top, folder);
    return folder;
  }
}

/** Normalizes a path from a sender: both separators are in use, and folders begin with one. */
export const normalizePath = (sent: string): string => partsOf(sent).join("/");

const partsOf = (sent: string): string[] =>
  sent
    .split(/[\\/]/)
    .filter((part) => !["", ".", ".."].includes(part.trim()))
    .map((part) => sanitizeFileName(part));
