import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { moveSync } from "../move.ts";

/** The text of a file, without the mark that some editors put before it. */
export const readText = (path: string): string => new TextDecoder().decode(readFileSync(path));

/** The content of a JSON file; nothing when there is no such file. Fails when it is damaged or can't be read. */
export function readJson(path: string): unknown {
  try {
    return JSON.parse(readText(path));
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw failure;
  }
}

/** Replaces a JSON file as a whole: whatever ends the client meanwhile, the file holds the old or the new content. */
export function replaceJson(path: string, content: unknown): void {
  const part = `${path}.tmp`;
  try {
    writeFileSync(part, JSON.stringify(content, null, 2), { flush: true });
    moveSync(part, path);
  } catch (failure) {
    try {
      rmSync(part, { force: true });
    } catch {
      // The first failure tells more.
    }
    throw failure;
  }
}
