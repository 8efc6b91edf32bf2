import { createWriteStream } from "node:fs";
import { mkdir } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import type { Entry, ZipFile } from "yauzl";

const maxEntries = 20_000;
const maxSize = 1_000_000_000;

/** A file of the archive would land outside of the folder. */
export class EscapingEntry extends Error {
  readonly entry: string;

  constructor(entry: string) {
    super(`archive entry escapes target: ${entry}`);
    this.entry = entry;
  }
}

/** What reads them is loaded with the first archive: most sessions open none. */
const reader = () => import("yauzl");

/** A ZIP file on the disk. */
export class Archive {
  readonly #file: ZipFile;

  private constructor(file: ZipFile) {
    this.#file = file;
  }

  /** Fails when the file can't be read or is no archive. */
  static async open(file: string): Promise<Archive> {
    const { openPromise } = await reader();
    return new Archive(await openPromise(file, { autoClose: false, decodeStrings: false }));
  }

  /**
   * Unpacks everything into a new folder. Names and sizes are checked before anything is written; a file that grows past
   * the size that the archive tells ends the unpacking.
   */
  async extract(folder: string): Promise<void> {
    const { getFileNameLowLevel } = await reader();
    const entries: { entry: Entry; name: string }[] = [];
    let size = 0;
    for await (const entry of this.#file.eachEntry()) {
      const { generalPurposeBitFlag, fileNameRaw, extraFields } = entry;
      const name = getFileNameLowLevel(generalPurposeBitFlag, fileNameRaw, extraFields, true);
      if (leavesFolder(name)) throw new EscapingEntry(name);
      size += entry.uncompressedSize;
      entries.push({ entry, name: name.replaceAll("\\", "/") });
      if (size > maxSize || entries.length > maxEntries) throw new Error("the archive is too large");
    }
    await mkdir(folder, { recursive: true });
    for (const { entry, name } of entries) {
      const target = path.join(folder, name);
      await mkdir(name.endsWith("/") ? target : path.dirname(target), { recursive: true });
      if (!name.endsWith("/")) await pipeline(await this.#file.openReadStreamPromise(entry), createWriteStream(target));
    }
  }

  close(): void {
    this.#file.close();
  }
}

/** Whether a path climbs out of a folder somewhere on its way. */
export const hasParentSegment = (file: string): boolean => file.split(/[/\\]/).includes("..");

/** A drive's letter makes a path absolute on Windows. */
const leavesFolder = (name: string): boolean => /^([/\\]|[a-z]:)/i.test(name) || hasParentSegment(name);
