import { open, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { formatDate } from "./text.ts";

/** The page shows the end of a log first, and requests earlier chunks of this size as the user scrolls up. */
const chunkBytes = 512 * 1024;

export interface LogChunk {
  /** Whole lines, unless a single line is longer than a chunk. */
  text: string;
  /** The byte offset of the text in the file. */
  start: number;
}

/** The program's own logs, one for each day, such as "2026/12/30/node.log". */
export class LogFiles {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  /** Returns the folder of a day in local time. */
  folderOf(day: Date): string {
    return join(this.#folder, formatDate(day, "yyyy/mm/dd"));
  }

  /** Returns the first and the last day with a log as "yyyy.mm.dd", or two empty texts if there is no log. */
  async getDateRange(): Promise<{ minDate: string; maxDate: string }> {
    const [minDate = "", maxDate = ""] = await Promise.all([this.#findDay(0), this.#findDay(-1)]);
    return { minDate, maxDate };
  }

  /**
   * Returns the chunk of a day's log that ends at the byte offset `end`, by default at the end of the file. Returns
   * null if the day has no log.
   */
  async read(day: Date, end?: number): Promise<LogChunk | null> {
    const path = join(this.folderOf(day), "node.log");
    const file = await open(path).catch(() => undefined);
    if (!file) return null;
    try {
      const last = Math.min(end ?? Number.POSITIVE_INFINITY, (await file.stat()).size);
      const start = Math.max(last - chunkBytes, 0);
      const bytes = Buffer.alloc(last - start);
      const { bytesRead } = await file.read(bytes, 0, bytes.length, start);
      // Leaves a line that is cut at the start to the next chunk, unless that line alone is longer than a chunk.
      const lineEnd = start ? bytes.indexOf("\n") + 1 : 0;
      const cut = lineEnd < bytesRead ? lineEnd : 0;
      return { text: bytes.toString("utf8", cut, bytesRead), start: start + cut };
    } finally {
      await file.close();
    }
  }

  async #findDay(at: 0 | -1): Promise<string | undefined> {
    const years = await listNumbered(this.#folder);
    for (const year of at ? years.toReversed() : years) {
      const months = await listNumbered(join(this.#folder, year));
      for (const month of at ? months.toReversed() : months) {
        const days = await listNumbered(join(this.#folder, year, month));
        for (const day of at ? days.toReversed() : days) {
          const path = join(this.#folder, year, month, day, "node.log");
          if (await stat(path).catch(() => undefined)) return `${year}.${month}.${day}`;
        }
      }
    }
    return undefined;
  }
}

/** Returns the folders whose names are numbers. The log creates no others. */
async function listNumbered(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch(() => []);
  return names.filter((name) => /^\d+$/.test(name)).sort();
}
