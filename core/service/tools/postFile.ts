import { randomBytes } from "node:crypto";
import { type FileHandle, open } from "node:fs/promises";
import type { IncomingMessage } from "node:http";
import { basename } from "node:path";
import { pipeline } from "node:stream/promises";
import type { FileOnDisk } from "../../client/modules/cmd/channelRecords.ts";
import { messageOf } from "../quorlConsole.ts";
import { bufferFor, openRequest, readText } from "./webRequest.ts";

interface PostOptions {
  signal: AbortSignal;
  /** Called with the number of bytes of this range that have been sent. */
  onProgress(sent: number): void;
}

export interface Answer {
  status: number;
  body: string;
  /** Whether the whole range was sent. A server that refuses it may answer earlier. */
  isSent: boolean;
}

/** How long the network may accept no data, and how long the server may then take to respond. */
const stallTimeoutMs = 60_000;
const responseTimeoutMs = 120_000;

/** The file can't be read or has changed since it was announced. A retry won't help. */
export class UnreadableFile extends Error {}

/**
 * Sends the bytes from `start` up to, but not including, `end` as a form with one file. Returns the server's response.
 */
export async function postFile(
  url: string,
  source: FileOnDisk,
  [start, end]: readonly [number, number],
  { signal, onProgress }: PostOptions,
): Promise<Answer> {
  const boundary = makeBoundary("----ovUpload");
  const head = partHead(boundary, basename(source.path));
  const foot = Buffer.from(`\r\n--${boundary}--\r\n`);
  await using file = await openSource(source);
  await checkUnchanged(file, source);
  const headers = {
    "content-type": `multipart/form-data; boundary=${boundary}`,
    "content-length": head.length + end - start + foot.length,
  };
  const request = openRequest(url, { method: "POST", headers, signal, timeout: stallTimeoutMs });
  let isSent = false;
  request.on("timeout", () => {
    request.destroy(new Error(isSent ? "Server response timeout" : "Upload stalled (timeout)"));
  });
  const answered = new Promise<IncomingMessage>((resolve, reject) => {
    request.once("response", resolve).once("error", reject);
  });

  async function send(): Promise<void> {
    request.write(head);
    if (end > start) {
      const content = file.createReadStream({
        start,
        end: end - 1,
        highWaterMark: bufferFor(end - start),
        autoClose: false,
      });
      let [sent, fault] = [0, ""];
      content.once("error", ({ message }) => {
        fault = message;
      });
      content.on("data", (block) => {
        sent += block.length;
        onProgress(sent);
      });
      await pipeline(content, request, { end: false }).catch((failure) => {
        throw fault ? new UnreadableFile(`File read error: ${fault}`) : failure;
      });
    }
    await checkUnchanged(file, source);
    isSent = true;
    request.setTimeout(responseTimeoutMs);
    request.end(foot);
  }

  const sending = send().catch((failure) => void request.destroy(failure as Error));
  try {
    const answer = await answered;
    const body = await readText(answer).catch((failure) => {
      throw new Error(`Response error: ${messageOf(failure)}`);
    });
    return { status: answer.statusCode ?? 0, body, isSent };
  } finally {
    // The server may respond before it has everything; the rest of the file is not sent then.
    request.destroy();
    await sending;
  }
}

/** Posts an empty form, such as the request to cancel an upload. Returns the status of the response. */
export async function postEmpty(url: string): Promise<number> {
  const boundary = makeBoundary("----ovCancel");
  const body = `--${boundary}--\r\n`;
  const headers = { "content-type": `multipart/form-data; boundary=${boundary}`, "content-length": body.length };
  const request = openRequest(url, { method: "POST", headers, signal: AbortSignal.timeout(responseTimeoutMs) });
  const answered = new Promise<IncomingMessage>((resolve, reject) => {
    request.once("response", resolve).once("error", reject);
  });
  request.end(body);
  const answer = await answered;
  answer.resume();
  return answer.statusCode ?? 0;
}

const openSource = ({ path }: FileOnDisk): Promise<FileHandle> =>
  open(path).catch((failure) => {
    throw new UnreadableFile(messageOf(failure), { cause: failure });
  });

async function checkUnchanged(file: FileHandle, { size, lastModified }: FileOnDisk): Promise<void> {
  const status = await file.stat();
  if (status.size === size && Math.floor(status.mtimeMs) === lastModified) return;
  throw new UnreadableFile("the file has changed meanwhile");
}

const makeBoundary = (start: string): string => `${start}${randomBytes(8).toString("hex")}${Date.now().toString(16)}`;

function partHead(boundary: string, name: string): Buffer {
  // Escaped as browsers do it, so that a name can't end the header line.
  const quoted = name.replaceAll('"', '\\"').replaceAll("\r", "%0D").replaceAll("\n", "%0A");
  return Buffer.from(
    `--${boundary}\r\nContent-Disposition: form-data; name="custom_file"; filename="${quoted}"\r\n` +
      "Content-Type: application/octet-stream\r\n\r\n",
  );
}
