/** WebM files that are recorded piece by piece contain no duration, so players can't seek in them. This adds it. */
import { createReadStream } from "node:fs";
import { open } from "node:fs/promises";
import { pipeline } from "node:stream/promises";
import { error, messageOf } from "../quorlConsole.ts";
import { writeAtomically } from "./atomicWrite.ts";

const ids = { Segment: 0x18538067, Info: 0x1549a966, Duration: 0x4489, TimecodeScale: 0x2ad7b1 };
/** Nanoseconds per unit if the file doesn't specify it. */
const usualScale = 1_000_000;

/**
 * The header is in the first few hundred bytes. The rest, which may be hours of video, is copied without loading it
 * into memory.
 */
const startLength = 65_536;

/** Writes a duration, in milliseconds, into the header of a WebM file. Any other file stays unchanged. */
export async function fixWebmDuration(path: string, duration: number): Promise<void> {
  try {
    const start = await readStart(path);
    const { length } = start;
    const fixed = withDuration(start, duration);
    if (typeof fixed === "string") return error(`fixWebmDuration: ${fixed}`);
    await writeAtomically(path, (file) => {
      file.write(fixed);
      return pipeline(createReadStream(path, { start: length }), file);
    });
  } catch (failure) {
    error(`fixWebmDuration exception: ${messageOf(failure)}`);
  }
}

async function readStart(path: string): Promise<Buffer> {
  await using file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(startLength));
  return buffer.subarray(0, bytesRead);
}

/** An EBML element: its ID and size, followed by its data. */
interface Element {
  /** Position of the size field, and its length in bytes. */
  sizeAt: number;
  sizeLength: number;
  size: number;
  start: number;
  end: number;
}

/** Returns the file, or its start, with the duration added, or an error message. */
export function withDuration(file: Buffer, duration: number): Buffer | string {
  const segment = find(file, ids.Segment, 0, file.length);
  if (!segment) return "Segment not found";
  const info = find(file, ids.Info, segment.start, segment.end);
  if (!info) return "Info section not found";
  const scale = find(file, ids.TimecodeScale, info.start, info.end);
  const units = (duration * 1_000_000) / (scale ? file.readUIntBE(scale.start, scale.size) : usualScale);

  const present = find(file, ids.Duration, info.start, info.end);
  if (present?.size === 8) file.writeDoubleBE(units, present.start);
  else if (present?.size === 4) file.writeFloatBE(units, present.start);
  if (present) return file;

  const added = Buffer.from([0x44, 0x89, 0x88, 0, 0, 0, 0, 0, 0, 0, 0]);
  added.writeDoubleBE(units, 3);
  const size = info.size + added.length;
  const infoSize = encodeVINT(size, info.sizeLength) ?? encodeVINT(size, info.sizeLength + 1);
  if (!infoSize) return "cannot encode new Info size";
  const growth = added.length + infoSize.length - info.sizeLength;
  // A live recording is written with an unknown size, which may stay so.
  const isKnown = segment.size !== 2 ** (7 * segment.sizeLength) - 1;
  const segmentSize = isKnown ? encodeVINT(segment.size + growth, segment.sizeLength) : undefined;
  if (isKnown && !segmentSize) return "cannot encode new Segment size";
  segmentSize?.copy(file, segment.sizeAt);
  return Buffer.concat([
    file.subarray(0, info.sizeAt),
    infoSize,
    file.subarray(info.start, info.end),
    added,
    file.subarray(info.end),
  ]);
}

/** Returns the first element with this ID between two positions, without searching inside elements. */
function find(file: Buffer, wanted: number, from: number, to: number): Element | undefined {
  for (let at = from; at < to; ) {
    const id = readEBMLId(file, at);
    const size = id && readVINT(file, at + id.length);
    if (!id || !size) return undefined;
    const start = at + id.length + size.length;
    const end = start + size.value;
    if (id.value === wanted) {
      return { sizeAt: at + id.length, sizeLength: size.length, size: size.value, start, end: Math.min(end, to) };
    }
    at = end;
  }
  return undefined;
}

interface Read {
  value: number;
  length: number;
}

/** Unlike a size, an ID includes the marker bits of its length. */
function readEBMLId(file: Buffer, at: number): Read | undefined {
  const length = Math.clz32(file[at] ?? 0) - 23;
  return length <= 4 && at + length <= file.length ? { value: file.readUIntBE(at, length), length } : undefined;
}

function readVINT(file: Buffer, at: number): Read | undefined {
  const first = file[at] ?? 0;
  const length = Math.clz32(first) - 23;
  if (length > 8 || at + length > file.length) return undefined;
  let value = first & (0xff >> length);
  for (const byte of file.subarray(at + 1, at + length)) value = value * 256 + byte;
  return { value, length };
}

/** Returns undefined if the value needs more bytes. All bits set would mean an unknown size. */
function encodeVINT(value: number, length: number): Buffer | undefined {
  if (length > 8 || value > 2 ** (7 * length) - 2) return undefined;
  const bytes = Buffer.alloc(length);
  for (let i = length - 1, rest = value; i >= 0; i--, rest = Math.floor(rest / 256)) bytes[i] = rest % 256;
  bytes[0]! |= 0x80 >> (length - 1);
  return bytes;
}
