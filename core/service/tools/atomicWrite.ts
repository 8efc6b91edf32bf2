import { once } from "node:events";
import { createWriteStream, rmSync, type WriteStream } from "node:fs";
import { rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { RandomHash } from "../crypto.ts";
import { move } from "../move.ts";
import { markAsDownloaded } from "./markAsDownloaded.ts";
import { largeBuffer } from "./webRequest.ts";

/** Each with its place. What the program's end breaks off would lie in the user's folders for ever. */
const unfinished = new Map<string, string>();
process.once("exit", () => {
  for (const part of unfinished.keys()) {
    try {
      rmSync(part, { force: true });
    } catch {
      // Some systems delete no file that is open.
    }
  }
});

/** Whether a file is on its way to this place. */
export const isBeingWritten = (path: string): boolean => [...unfinished.values()].includes(path);

/**
 * Has a file written beside its place and moves it there once it is whole: whatever fails, a file that was there before
 * stays, and none is left half written. `write` ends the stream, and fails unless all has come.
 */
export async function writeAtomically<Result>(
  path: string,
  write: (file: WriteStream) => Promise<Result>,
  toPlace: (part: string, path: string) => Promise<unknown> = move,
): Promise<Result> {
  // The name itself may be as long as the disk allows.
  const part = join(dirname(path), `${RandomHash(10)}.tmp`);
  unfinished.set(part, path);
  const file = createWriteStream(part, { flags: "wx", highWaterMark: largeBuffer });
  try {
    await once(file, "open");
    const result = await write(file);
    await closed(file);
    await markAsDownloaded(part);
    await toPlace(part, path);
    return result;
  } catch (failure) {
    // Some systems delete no file that is open.
    await closed(file.destroy()).catch(() => {});
    await rm(part, { force: true }).catch(() => {});
    throw failure;
  } finally {
    unfinished.delete(part);
  }
}

const closed = async (file: WriteStream): Promise<void> => {
  if (!file.closed) await once(file, "close");
};
