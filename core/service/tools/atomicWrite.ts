import { once } from "node:events";
import { createWriteStream, rmSync, type WriteStream } from "node:fs";
import { rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { RandomHash } from "../crypto.ts";
import { move } from "../move.ts";
import { markAsDownloaded } from "./markAsDownloaded.ts";
import { largeBuffer } from "./webRequest.ts";

/**
 * Temporary files and the paths that they are written for. Deleted when the program exits, because they are in the
 * user's folders.
 */
const unfinished = new Map<string, string>();
process.once("exit", () => {
  for (const part of unfinished.keys()) {
    try {
      rmSync(part, { force: true });
    } catch {
      // Some systems can't delete an open file.
    }
  }
});

/** Whether a file is being written for this path. */
export const isBeingWritten = (path: string): boolean => [...unfinished.values()].includes(path);

/**
 * Writes to a temporary file beside `path` and moves it there once it is complete. If anything fails, an existing file
 * at `path` stays as it was. `write` must end the stream, and throw if the content is incomplete.
 */
export async function writeAtomically<Result>(
  path: string,
  write: (file: WriteStream) => Promise<Result>,
  moveIntoPlace: (part: string, path: string) => Promise<unknown> = move,
): Promise<Result> {
  // Not based on the file's name, which may already be as long as the disk allows.
  const part = join(dirname(path), `${RandomHash(10)}.tmp`);
  unfinished.set(part, path);
  const file = createWriteStream(part, { flags: "wx", highWaterMark: largeBuffer });
  try {
    await once(file, "open");
    const result = await write(file);
    await waitForClose(file);
    await markAsDownloaded(part);
    await moveIntoPlace(part, path);
    return result;
  } catch (failure) {
    // Some systems can't delete an open file.
    await waitForClose(file.destroy()).catch(() => {});
    await rm(part, { force: true }).catch(() => {});
    throw failure;
  } finally {
    unfinished.delete(part);
  }
}

const waitForClose = async (file: WriteStream): Promise<void> => {
  if (!file.closed) await once(file, "close");
};
