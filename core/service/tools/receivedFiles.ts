import type { WriteStream } from "node:fs";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { finished } from "node:stream/promises";
import { makeFolder } from "../files.ts";
import { writeAtomically } from "./atomicWrite.ts";
import { makeFolderInside, sanitizeFileName } from "./safeNames.ts";
import { createUniqueFolder, moveToUniquePath } from "./uniquePath.ts";

/**
 * Puts the files of one transfer into the folder that the user chose for them. Whatever paths the sender gives, they end
 * up below it, beside what lies there already: a folder that is sent again becomes a second one.
 */
export class ReceivedFiles {
  readonly #root: string;
  /** Folders made so far, by the path that was sent. */
  readonly #folders = new Map<string, string>();

  constructor(root: string) {
    this.#root = root;
  }

  async makeFolder(sent: string): Promise<void> {
    await this.#folderOf(partsOf(sent));
  }

  /**
   * Stores a file once all of its content is here and `isWhole` agrees, and tells its size; till then its name stays free.
   * The content's stream stays open, so that a refusal can reach the sender before it is closed.
   */
  async store(
    sent: string,
    content: Readable,
    most: number,
    isWhole: (size: number) => Promise<boolean>,
  ): Promise<number> {
    const parts = partsOf(sent);
    const name = parts.pop() ?? "_";
    const folder = await this.#folderOf(parts);
    const write = async (file: WriteStream): Promise<number> => {
      let size = 0;
      content.on("data", (block: Buffer) => {
        size += block.length;
        if (size > most) file.destroy(new Error(`${name} is larger than it was offered`));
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

/** The same path however it is written: senders use either separator, and begin those of folders with one. */
export const plainPath = (sent: string): string => partsOf(sent).join("/");

const partsOf = (sent: string): string[] =>
  sent
    .split(/[\\/]/)
    .filter((part) => !["", ".", ".."].includes(part.trim()))
    .map((part) => sanitizeFileName(part));
