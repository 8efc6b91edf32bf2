import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import type { HashedFile } from "../../client/modules/cmd/channelRecords.ts";
import { bufferFor } from "./webRequest.ts";

/** Reads a file once and returns everything that is needed to send it. */
export async function hashFile(
  path: string,
  signal: AbortSignal,
  onProgress: (done: number, size: number) => void,
): Promise<HashedFile & { resolution?: string }> {
  const status = await stat(path);
  if (!status.isFile()) throw new Error(`${path} is no file`);
  const hash = createHash("sha1");
  let resolution: string | undefined;
  let done = 0;
  onProgress(done, status.size);
  for await (const block of createReadStream(path, { highWaterMark: bufferFor(status.size), signal })) {
    if (!done) resolution = readPngSize(block);
    hash.update(block);
    done += block.length;
    onProgress(done, status.size);
  }
  return {
    path,
    size: done,
    lastModified: Math.floor(status.mtimeMs),
    hash: hash.digest("hex"),
    // "640x480", for PNG pictures only.
    ...(resolution && { resolution }),
  };
}

function readPngSize(start: Buffer): string | undefined {
  const isPng =
    start.length > 32 && start.toString("latin1", 1, 4) === "PNG" && start.toString("latin1", 12, 16) === "IHDR";
  return isPng ? `${start.readUInt32BE(16)}x${start.readUInt32BE(20)}` : undefined;
}
