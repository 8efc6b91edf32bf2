import { createGunzip, gunzipSync } from "node:zlib";
import { longestLine } from "./wireLine.ts";

/** Packed data of everyday use is 5 to 20 times as long unpacked. */
const mostPacking = 50;
const alwaysFits = 2 ** 23;

/** A text of the long ones keeps so many bytes, and as soon as all together have what always fits, only its beginning. */
const longText = 2 ** 18;
const beginning = 2 ** 10;
/** A page of history with messages of 10 MB each. */
const mostUnpacked = 2 ** 29;

/** The text of a packed payload; nothing when it is far longer than such data is as a rule. */
export function decompress(payload: string): string | undefined {
  const maxOutputLength = Math.min(Math.max(payload.length * mostPacking, alwaysFits), longestLine);
  try {
    return gunzipSync(Buffer.from(payload, "base64"), { maxOutputLength }).toString();
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code === "ERR_BUFFER_TOO_LARGE") return undefined;
    throw failure;
  }
}

/**
 * The same for what is too long: with its long texts cut short, so that a joker's message takes away nothing but itself. It is
 * unpacked piece by piece, while other lines go on.
 */
export async function decompressTruncated(payload: string): Promise<string> {
  const shortener = new TextShortener();
  const pieces: Buffer[] = [];
  let unpacked = 0;
  const stream = createGunzip({ chunkSize: 2 ** 18 });
  stream.end(Buffer.from(payload, "base64"));
  for await (const chunk of stream as AsyncIterable<Buffer>) {
    pieces.push(...shortener.take(chunk));
    unpacked += chunk.length;
    if (unpacked > mostUnpacked || shortener.kept > 2 * alwaysFits) throw new RangeError("there is too much in it");
  }
  return Buffer.concat(pieces).toString();
}

const [quote, backslash, unicode] = Buffer.from('"\\u') as unknown as [number, number, number];
const ellipsis = Buffer.from("…");

/** Cuts the long texts of a JSON text short, which comes in pieces. */
class TextShortener {
  /** Bytes kept so far. */
  kept = 0;
  #isInText = false;
  #isCut = false;
  /** Bytes that are left of the text. */
  #room = 0;
  /** Bytes that still belong to an escaped character. */
  #escaped = 0;

  take(chunk: Buffer): Buffer[] {
    const pieces: Buffer[] = [];
    let start = 0;
    // A copy, since a slice would hold on to the whole chunk.
    const keep = (end: number) => {
      if (end > start) pieces.push(Buffer.from(chunk.subarray(start, end)));
      this.kept += end - start;
    };
    for (let at = 0; at < chunk.length; at++) {
      const byte = chunk[at] as number;
      this.#room--;
      if (!this.#isInText) {
        if (byte !== quote) continue;
        this.#isInText = true;
        this.#room = this.kept + at - start < alwaysFits ? longText : beginning;
      } else if (this.#escaped) {
        this.#escaped = byte === unicode ? 4 : this.#escaped - 1;
      } else if (byte === quote) {
        if (this.#isCut) start = at;
        this.#isInText = this.#isCut = false;
      } else {
        // Neither an escaped character nor one of several bytes may be cut in two.
        if (this.#room < 0 && !this.#isCut && (byte & 0xc0) !== 0x80) {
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
