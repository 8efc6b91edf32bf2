import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import type { SourceFile } from "./postFile.ts";
import { largeBuffer } from "./webRequest.ts";

export interface HashedFile extends SourceFile {
  /** SHA-1 of the content. */
  hash: string;
  /** "640x480" of a PNG picture. */
  resolution?: string;
}

/** Reads a file once, for all that has to be known of it before it is sent. */
export async function hashFile(
  path: string,
  signal: AbortSignal,
  onProgress: (done: number, size: number) => void,
): Promise<HashedFile> {
  const status = await stat(path);
  if (!status.isFile()) throw new Error(`${path} is no file`);
  const hash = createHash("sha1");
  let resolution: string | undefined;
  let done = 0;
  onProgress(done, status.size);
  for await (const block of createReadStream(path, { highWaterMark: largeBuffer, signal })) {
    if (!done) resolution = pngSize(block);
    hash.update(block);
    done += block.length;
    onProgress(done, status.size);
  }
  return {
    path,
    size: done,
    lastModified: status.mtimeMs,
    hash: hash.digest("hex"),
    ...(resolution && { resolution }),
  };
}

function pngSize(start: Buffer): string | undefined {
  const isPng =
    start.length > 32 && start.toString("latin1", 1, 4) === "PNG" && start.toString("latin1", 12, 16) === "IHDR";
  return isPng ? `${start.readUInt32BE(16)}x${start.readUInt32BE(20)}` : undefined;
}
