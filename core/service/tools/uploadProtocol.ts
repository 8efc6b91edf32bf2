/** The protocol for uploads to the server's file service, which identifies files by the SHA-1 of their content. */
import { setTimeout as wait } from "node:timers/promises";
import type { Numeric } from "../../client/modules/cmd/channelRecords.ts";
import { info } from "../quorlConsole.ts";

/** In bytes. Only the last chunk is shorter. */
const chunkSize = 10_485_760;

/** Identifies the owner of an upload to the server. All requests of one upload carry the same keys. */
export interface UploadKeys {
  sid: string;
  uin: Numeric;
  cid: Numeric;
}

/** Returns the address of an upload on a server such as "http://10.0.0.1:8080". */
export function uploadUrl(server: string, { sid, uin, cid }: UploadKeys, hash: string): string {
  const query = Object.entries({ sid, uin, cid, hash });
  return `${server}/uploading/?${query.map(([name, value]) => `${name}=${encodeURIComponent(value)}`).join("&")}`;
}

/** Returns the address that cancels an upload. */
export const cancelUrl = (url: string): string => `${url}&cancel=1`;

/** An empty file is sent as one empty chunk. */
const countChunks = (size: number): number => Math.max(1, Math.ceil(size / chunkSize));

/** Returns the position of the chunk's first byte and of the first byte after it. */
const chunkRange = (chunk: number, size: number): [start: number, end: number] => [
  chunk * chunkSize,
  Math.min((chunk + 1) * chunkSize, size),
];

interface UploadReply {
  /** Some servers refuse an upload with a status below 400. */
  isRefused: boolean;
  /** How many chunks the server has, which is also the number of the next one. */
  received: number | undefined;
  /** Whether the response has the server's format. Otherwise it may come from a gateway in front of the server. */
  isOwn: boolean;
}

export function readReply(body: string): UploadReply {
  try {
    const { status, received } = JSON.parse(body);
    const isRefused = status === "error";
    return { isRefused, received: typeof received === "number" ? received : undefined, isOwn: true };
  } catch {
    return { isRefused: false, received: undefined, isOwn: false };
  }
}

/** The server has responded, but refuses the file. */
export class UploadRefusal extends Error {
  readonly status: number;
  /** The server has lost the earlier chunks, so the upload has to start again. */
  readonly isLost: boolean;

  constructor(status: number, body: string) {
    super(`Server error: ${status}`);
    this.status = status;
    this.isLost = body.includes("start from chunk 0");
  }
}

interface ChunkTransport {
  signal: AbortSignal;
  /**
   * Sends the bytes from `start` up to, but not including, `end`. Returns how many chunks the server reports. Throws if
   * the server doesn't accept them.
   */
  send(url: string, range: [start: number, end: number]): Promise<number | undefined>;
  /** Whether a retry is useless. */
  isFinal(failure: unknown): boolean;
  onProgress(done: number): void;
}

/** Delays before each retry of a chunk, long enough for a network that is reconnecting. */
const retryDelaysMs = [1000, 2000, 4000, 8000, 16_000, 30_000, 30_000];

const maxRestarts = 3;
const restartDelayMs = 1000;

/** Sends a file chunk by chunk. Retries lost chunks, and starts again if the server has lost the earlier ones. */
export async function sendChunks(url: string, size: number, transport: ChunkTransport): Promise<void> {
  const { signal, send, isFinal, onProgress } = transport;
  const chunks = countChunks(size);
  let [next, failures, restarts] = [0, 0, 0];
  while (next < chunks) {
    try {
      const sent = next;
      const received = await send(`${url}&chunk=${next}&chunks=${chunks}`, chunkRange(next, size));
      next = received ?? next + 1;
      if (next <= sent) throw new Error(`the server still waits for chunk ${next}`);
      failures = 0;
      onProgress(Math.min(next * chunkSize, size));
    } catch (failure) {
      const isLost = failure instanceof UploadRefusal && failure.isLost;
      const delayMs = isLost ? restarts < maxRestarts && restartDelayMs : retryDelaysMs[failures];
      if (signal.aborted || isFinal(failure) || !delayMs) throw failure;
      info(`[UPLOADING] Chunk ${next} is sent again: ${(failure as Error).message}`);
      if (isLost) [next, failures, restarts] = [0, 0, restarts + 1];
      else failures++;
      await wait(delayMs, undefined, { signal });
    }
  }
}
