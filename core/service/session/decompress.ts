import { createGunzip, gunzipSync } from "node:zlib";
import { maxLineLength } from "./wireLine.ts";

/** Typical payloads are 5 to 20 times as long when decompressed. */
const maxRatio = 50;
const alwaysAllowedBytes = 2 ** 23;

/** How many bytes are kept of each string. */
const maxStringBytes = 2 ** 18;
/** The same, once the output has reached `alwaysAllowedBytes`. */
const shortStringBytes = 2 ** 10;
/** Enough for a page of history with messages of 10 MB each. */
const maxOutputBytes = 2 ** 29;

/** Decompresses a payload. Returns undefined if the result is far longer than usual: see `decompressTruncated`. */
export function decompress(payload: string): string | undefined {
  const maxOutputLength = Math.min(Math.max(payload.length * maxRatio, alwaysAllowedBytes), maxLineLength);
  try {
    return gunzipSync(Buffer.from(payload, "base64"), { maxOutputLength }).toString();
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code === "ERR_BUFFER_TOO_LARGE") return undefined;
    throw failure;
  }
}

/**
 * Decompresses a payload that is too long for `decompress`, and truncates its long strings. An oversized message then
 * doesn't affect the others. Works in chunks, so that other lines are processed meanwhile.
 */
export async function decompressTruncated(payload: string): Promise<string> {
  const truncator = new StringTruncator();
  const pieces: Buffer[] = [];
  let unpacked = 0;
  const stream = createGunzip({ chunkSize: 2 ** 18 });
  stream.end(Buffer.from(payload, "base64"));
  for await (const chunk of stream as AsyncIterable<Buffer>) {
    pieces.push(...truncator.push(chunk));
    unpacked += chunk.length;
    if (unpacked > maxOutputBytes || truncator.kept > 2 * alwaysAllowedBytes)
      throw new RangeError("there is too much in it");
  }
  return Buffer.concat(pieces).toString();
}

const [quote, backslash, unicode] = Buffer.from('"\\u') as unknown as [number, number, number];
const ellipsis = Buffer.from("…");

/** Truncates the long strings of a JSON text that arrives in chunks. */
class StringTruncator {
  /** The number of bytes kept so far. */
  kept = 0;
  #isInText = false;
  #isCut = false;
  /** How many more bytes of the current string may be kept. */
  #bytesLeft = 0;
  /** How many bytes of the current escape sequence are still to come. */
  #escaped = 0;

  push(chunk: Buffer): Buffer[] {
    const pieces: Buffer[] = [];
    let start = 0;
    // Copied, because a slice would keep the whole chunk in memory.
    const keep = (end: number) => {
      if (end > start) pieces.push(Buffer.from(chunk.subarray(start, end)));
      this.kept += end - start;
    };
    for (let at = 0; at < chunk.length; at++) {
      const byte = chunk[at] as number;
      this.#bytesLeft--;
      if (!this.#isInText) {
        if (byte !== quote) continue;
        this.#isInText = true;
        this.#bytesLeft = this.kept + at - start < alwaysAllowedBytes ? maxStringBytes : shortStringBytes;
      } else if (this.#escaped) {
        this.#escaped = byte === unicode ? 4 : this.#escaped - 1;
      } else if (byte === quote) {
        if (this.#isCut) start = at;
        this.#isInText = this.#isCut = false;
      } else {
        // Never cuts inside an escape sequence or a multi-byte character.
        if (this.#bytesLeft < 0 && !this.#isCut && (byte & 0xc0) !== 0x80) {
          keep(at);
          pieces.push(ellipsis);
          this.#isCut = true;
        }
        if (byte === backslash) this.#escaped = 1;
      }
    }
    if (!this.#isCut) keep(chunk.length);
    return pieces;
  }
}
