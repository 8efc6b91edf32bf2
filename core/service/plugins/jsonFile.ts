import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { moveSync } from "../move.ts";

/** Returns the text of a file without a byte order mark, which some editors add. */
export const readText = (path: string): string => new TextDecoder().decode(readFileSync(path));

/** Returns the content of a JSON file, or undefined if there is none. Throws if it is damaged or can't be read. */
export function readJson(path: string): unknown {
  try {
    return JSON.parse(readText(path));
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw failure;
  }
}

/** Replaces a JSON file atomically: if the client ends meanwhile, the file has either the old or the new content. */
export function replaceJson(path: string, content: unknown): void {
  const part = `${path}.tmp`;
  try {
    writeFileSync(part, JSON.stringify(content, null, 2), { flush: true });
    moveSync(part, path);
  } catch (failure) {
    try {
      rmSync(part, { force: true });
    } catch {
      // The first error is more useful.
    }
    throw failure;
  }
}
