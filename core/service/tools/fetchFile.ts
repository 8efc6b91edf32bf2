import { createHash } from "node:crypto";
import type { WriteStream } from "node:fs";
import type { IncomingMessage } from "node:http";
import { pipeline } from "node:stream/promises";
import { createGunzip } from "node:zlib";
import { error, messageOf } from "../quorlConsole.ts";
import { writeAtomically } from "./atomicWrite.ts";
import { ask } from "./webRequest.ts";

/** What its sender has told of a file. */
export interface ExpectedContent {
  hash?: string | undefined;
  /** In bytes. */
  size?: number | undefined;
}

export interface FetchOptions extends ExpectedContent {
  signal: AbortSignal;
  /** Bytes received so far, and how many there will be, where the server tells. */
  onProgress(done: number, total: number | undefined): void;
}

export interface FetchedFile {
  /** SHA-1 of the written file. */
  hash: string;
  /** Bytes received, which are fewer than those of the file when they came packed. */
  received: number;
}

/** The server answers, but can't give this file as it was sent. Others may still be fetched. */
export class DamagedFile extends Error {}

/** The server has no such file. */
export class FileNotFound extends DamagedFile {}

/** The server does not give the file: most likely the session has ended. */
export class DownloadRefusal extends Error {}

/** A proxy's page, another file, or nothing at all has come in place of what was sent. */
export class ContentMismatch extends DamagedFile {
  override message = "this is not the file that was sent";
  readonly code = "OTHER_CONTENT";
}

/** Packing costs more time than a local network saves, except for texts. */
const texts = /\.(?:txt|log|csv|tsv|json|xml|html?|css|js|ts|md|sql|svg|rtf|ya?ml|ini|conf)$/i;

/**
 * Fetches a file of the chat server into its place, whole or not at all. It fails also when that is another file than its
 * sender has told: a larger one is broken off, any other stays where it is.
 */
export async function fetchFile(url: string, path: string, options: FetchOptions): Promise<FetchedFile> {
  try {
    const fetched = await writeAtomically(path, async (file) => {
      const answer = await ask(url, {
        headers: { "accept-encoding": texts.test(new URL(url).pathname) ? "gzip" : "identity" },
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
  const take = (chunk: Buffer): void => {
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

  // Whoever fails first is to blame; the others fail with it.
  let culprit: string | undefined;
  const blame = (name: string) => () => {
    culprit ??= name;
  };
  const writeError = "File write error: ";
  answer.once("error", blame(""));
  file.once("error", blame(writeError));
  try {
    if (answer.headers["content-encoding"]?.includes("gzip")) {
      const unpacker = createGunzip({ chunkSize: 1 << 16 });
      unpacker.once("error", blame("Unpack error: ")).on("data", take);
      await pipeline(answer, unpacker, file);
    } else {
      answer.on("data", take);
      await pipeline(answer, file);
    }
  } catch (failure) {
    const Failure = culprit === writeError ? Error : DamagedFile;
    throw new Failure(`${culprit ?? ""}${messageOf(failure)}`, { cause: failure });
  }
  return { hash: hash.digest("hex"), received };
}
