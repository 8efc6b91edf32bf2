import { createHash } from "node:crypto";
import type { WriteStream } from "node:fs";
import type { IncomingMessage } from "node:http";
import { pipeline } from "node:stream/promises";
import { createGunzip } from "node:zlib";
import { error, messageOf } from "../quorlConsole.ts";
import { writeAtomically } from "./atomicWrite.ts";
import { ask } from "./webRequest.ts";

/** What the sender's message says about a file. */
export interface ExpectedContent {
  hash?: string | undefined;
  /** In bytes. */
  size?: number | undefined;
}

export interface FetchOptions extends ExpectedContent {
  signal: AbortSignal;
  /** Called with the bytes received so far and the expected total, if the server has sent one. */
  onProgress(done: number, total: number | undefined): void;
}

export interface FetchedFile {
  /** SHA-1 of the written file. */
  hash: string;
  /** Bytes received: fewer than the file has if the response was compressed. */
  received: number;
}

/** The server responds, but can't deliver this file as it was sent. Other files may still work. */
export class DamagedFile extends Error {}

/** The server has no such file. */
export class FileNotFound extends DamagedFile {}

/** The server refuses to deliver the file, most likely because the session has ended. */
export class DownloadRefusal extends Error {}

/** The content differs from what was sent, for example because a proxy has answered with its own page. */
export class ContentMismatch extends DamagedFile {
  override message = "this is not the file that was sent";
  readonly code = "OTHER_CONTENT";
}

/** Only text is requested compressed: on a local network, compressing anything else takes more time than it saves. */
const compressibleFiles = /\.(?:txt|log|csv|tsv|json|xml|html?|css|js|ts|md|sql|svg|rtf|ya?ml|ini|conf)$/i;

/**
 * Downloads a file of the chat server to `path`, completely or not at all. Fails if the file differs from what its
 * sender announced. If only the hash differs, the file is saved all the same, and `ContentMismatch` thrown.
 */
export async function fetchFile(url: string, path: string, options: FetchOptions): Promise<FetchedFile> {
  try {
    const fetched = await writeAtomically(path, async (file) => {
      const answer = await ask(url, {
        headers: { "accept-encoding": compressibleFiles.test(new URL(url).pathname) ? "gzip" : "identity" },
        signal: options.signal,
      });
      if (answer.statusCode === 200) return receive(answer, file, options);
      answer.resume();
      if (answer.statusCode === 404) throw new FileNotFound("Error 404: File not found!");
      const Refusal = answer.statusCode === 403 ? DownloadRefusal : DamagedFile;
      throw new Refusal(`Error ${answer.statusCode}: download rejected by server`);
    });
    if (!options.hash || options.hash.toLowerCase() === fetched.hash) return fetched;
    error(`Hash not match, file size: ${fetched.received}`);
    throw new ContentMismatch();
  } catch (failure) {
    throw options.signal.aborted ? new Error("Download aborted") : failure;
  }
}

async function receive(answer: IncomingMessage, file: WriteStream, options: FetchOptions): Promise<FetchedFile> {
  const { onProgress, size } = options;
  const hash = createHash("sha1");
  let written = 0;
  const onContent = (chunk: Buffer): void => {
    hash.update(chunk);
    written += chunk.length;
    if (size && written > size) answer.destroy(new ContentMismatch());
  };
  const length = answer.headers["content-length"];
  const total = length === undefined ? undefined : Number(length);
  let received = 0;
  onProgress(received, total);
  answer.on("data", (chunk: Buffer) => {
    received += chunk.length;
    onProgress(received, total);
  });

  // The first stream to fail is the cause; the others fail as a consequence.
  let failedPart: string | undefined;
  const markFailed = (name: string) => () => {
    failedPart ??= name;
  };
  const writeError = "File write error: ";
  answer.once("error", markFailed(""));
  file.once("error", markFailed(writeError));
  try {
    if (answer.headers["content-encoding"]?.includes("gzip")) {
      const unpacker = createGunzip({ chunkSize: 1 << 16 });
      unpacker.once("error", markFailed("Unpack error: ")).on("data", onContent);
      await pipeline(answer, unpacker, file);
    } else {
      answer.on("data", onContent);
      await pipeline(answer, file);
    }
    const content = hash.digest("hex");
    // With the right hash, only the announced size is wrong.
    if (size && written !== size && content !== options.hash?.toLowerCase()) throw new ContentMismatch();
    return { hash: content, received };
  } catch (failure) {
    const Failure = failedPart === writeError ? Error : DamagedFile;
    throw new Failure(`${failedPart ?? ""}${messageOf(failure)}`, { cause: failure });
  }
}
