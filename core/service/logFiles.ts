import { open, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { formatDate } from "./text.ts";

/** Read at once: the page shows the end of a log first, and asks on as its reader scrolls up. */
const pieceSize = 512 * 1024;

export interface LogPiece {
  /** Whole lines. */
  text: string;
  /** Where in the file they begin; 0 for its first line. */
  start: number;
}

/** The program's own logs: a folder for each year, month and day, a file in each. */
export class LogFiles {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  /** "2026/12/30", as local time has it. */
  folderOf(day: Date): string {
    return join(this.#folder, formatDate(day, "yyyy/mm/dd"));
  }

  /** The first and the last day that have a log, as "yyyy.mm.dd"; both empty when none has. */
  async span(): Promise<{ minDate: string; maxDate: string }> {
    const [minDate = "", maxDate = ""] = await Promise.all([this.#edge(0), this.#edge(-1)]);
    return { minDate, maxDate };
  }

  /** The piece of a day's log that ends at the given place, or at its end. Nothing for a day without one. */
  async read(day: Date, end?: number): Promise<LogPiece | null> {
    const path = join(this.folderOf(day), "node.log");
    const file = await open(path).catch(() => undefined);
    if (!file) return null;
    try {
      const last = Math.min(end ?? Number.POSITIVE_INFINITY, (await file.stat()).size);
      const start = Math.max(last - pieceSize, 0);
      const bytes = Buffer.alloc(last - start);
      const { bytesRead } = await file.read(bytes, 0, bytes.length, start);
      // The line that is cut begins the next piece, unless it alone is longer than one.
      const lineEnd = start ? bytes.indexOf("\n") + 1 : 0;
      const cut = lineEnd < bytesRead ? lineEnd : 0;
      return { text: bytes.toString("utf8", cut, bytesRead), start: start + cut };
    } finally {
      await file.close();
    }
  }

  async #edge(at: 0 | -1): Promise<string | undefined> {
    const years = await numbered(this.#folder);
    for (const year of at ? years.toReversed() : years) {
      const months = await numbered(join(this.#folder, year));
      for (const month of at ? months.toReversed() : months) {
        const days = await numbered(join(this.#folder, year, month));
        for (const day of at ? days.toReversed() : days) {
          const path = join(this.#folder, year, month, day, "node.log");
          if (await stat(path).catch(() => undefined)) return `${year}.${month}.${day}`;
        }
      }
    }
    return undefined;
  }
}

/** Folders of other names were not made by the log. */
async function numbered(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch(() => []);
  return names.filter((name) => /^\d+$/.test(name)).sort();
}
