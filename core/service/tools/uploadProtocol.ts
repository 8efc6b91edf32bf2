/** How files go up to the server's file service. A file is known by the SHA-1 of its content. */
import { setTimeout as wait } from "node:timers/promises";
import type { Numeric } from "../../client/modules/cmd/channelRecords.ts";
import { info } from "../quorlConsole.ts";

/** Bytes of a chunk; the last one is shorter. */
const chunkSize = 10_485_760;

/** What the server knows the owner of an upload by: every request of one upload carries the same keys. */
export interface UploadKeys {
  sid: string;
  uin: Numeric;
  cid: Numeric;
}

/** The address of an upload on a server such as "http://10.0.0.1:8080". */
export function uploadUrl(server: string, { sid, uin, cid }: UploadKeys, hash: string): string {
  const query = Object.entries({ sid, uin, cid, hash });
  return `${server}/uploading/?${query.map(([name, value]) => `${name}=${encodeURIComponent(value)}`).join("&")}`;
}

/** Asks the server to forget an upload that won't come to its end. */
export const cancelUrl = (url: string): string => `${url}&cancel=1`;

/** An empty file is one empty chunk. */
const countChunks = (size: number): number => Math.max(1, Math.ceil(size / chunkSize));

/** The bytes of a chunk: from the first up to, and without, the last number. */
const chunkRange = (chunk: number, size: number): [start: number, end: number] => [
  chunk * chunkSize,
  Math.min((chunk + 1) * chunkSize, size),
];

/** What the server says to an upload. */
interface UploadReply {
  /** Some servers refuse with a status that says otherwise. */
  isRefused: boolean;
  /** How many chunks the server holds: the number of the one that it expects next. */
  received: number | undefined;
}

export function readReply(body: string): UploadReply {
  try {
    const { status, received } = JSON.parse(body);
    return { isRefused: status === "error", received: typeof received === "number" ? received : undefined };
  } catch {
    // Some servers, and gateways before them, answer with a page.
    return { isRefused: false, received: undefined };
  }
}

/** The server has answered, and does not take the file. */
export class UploadRefusal extends Error {
  readonly status: number;
  /** It no longer holds what was sent before: the upload has to begin again. */
  readonly isLost: boolean;

  constructor(status: number, body: string) {
    super(`Server error: ${status}`);
    this.status = status;
    this.isLost = body.includes("start from chunk 0");
  }
}

interface ChunkRoad {
  signal: AbortSignal;
  /**
   * Sends the bytes from `start` up to `end`, and tells how many chunks the server says that it holds. Fails when it has
   * not taken them.
   */
  send(url: string, range: [start: number, end: number]): Promise<number | undefined>;
  /** Whether it is of no use to try again. */
  isFinal(failure: unknown): boolean;
  onProgress(done: number): void;
}

/** Before a chunk is sent again, in milliseconds: long enough for a link that is coming back up. */
const pauses = [1000, 2000, 4000, 8000, 16_000, 30_000, 30_000];

const maxRestarts = 3;
const restartPause = 1000;

/** Sends a file chunk by chunk. One that gets lost is sent again, and after a restart of the server all of them. */
export async function sendChunks(url: string, size: number, road: ChunkRoad): Promise<void> {
  const { signal, send, isFinal, onProgress } = road;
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
      const pause = isLost ? restarts < maxRestarts && restartPause : pauses[failures];
      if (signal.aborted || isFinal(failure) || !pause) throw failure;
      info(`[UPLOADING] Chunk ${next} is sent again: ${(failure as Error).message}`);
      if (isLost) [next, failures, restarts] = [0, 0, restarts + 1];
      else failures++;
      await wait(pause, undefined, { signal });
    }
  }
}
