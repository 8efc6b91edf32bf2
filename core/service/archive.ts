import { createWriteStream } from "node:fs";
import { mkdir } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import type { Entry, ZipFile } from "yauzl";

const maxEntries = 20_000;
const maxSize = 1_000_000_000;

/** Thrown if an entry would be written outside the target folder. */
export class EscapingEntry extends Error {
  readonly entry: string;

  constructor(entry: string) {
    super(`archive entry escapes target: ${entry}`);
    this.entry = entry;
  }
}

/** Loads the library lazily, because most sessions open no archive. */
const reader = () => import("yauzl");

/**
 * A ZIP file from outside, such as an update. Its files are streamed to the disk: adm-zip, which reads the template of
 * the profile, would hold the whole archive in memory.
 */
export class Archive {
  readonly #file: ZipFile;

  private constructor(file: ZipFile) {
    this.#file = file;
  }

  /** Rejects if the file can't be read or isn't a ZIP file. */
  static async open(file: string): Promise<Archive> {
    const { openPromise } = await reader();
    return new Archive(await openPromise(file, { autoClose: false, decodeStrings: false }));
  }

  /**
   * Extracts everything into a new folder. All names and sizes are checked before anything is written. An entry that
   * turns out to be larger than declared aborts the extraction.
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

export const hasParentSegment = (file: string): boolean => file.split(/[/\\]/).includes("..");

/** On Windows, a path that begins with a drive letter is absolute. */
const leavesFolder = (name: string): boolean => /^([/\\]|[a-z]:)/i.test(name) || hasParentSegment(name);
