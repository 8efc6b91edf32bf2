import { gzipSync } from "node:zlib";
import type { ServerCommandCode } from "../core/client/modules/cmd/cmd.ts";

/** Payload of a command: usually a record, sometimes a list or nothing. */
export type Payload = object | undefined;

const MAGIC = "\u0017\u0006";
const LINE_END = "\r\n";

/** Payloads of at least this length are compressed for clients that support it. */
const MIN_PACKED_LENGTH = 4096;

/** Returns a command line in the format of the server. */
export function commandLine(code: ServerCommandCode, payload?: Payload, packed = false): string {
  const json = payload === undefined ? "" : JSON.stringify(payload);
  if (packed && json.length >= MIN_PACKED_LENGTH) {
    return `${MAGIC}${code}80${gzipSync(json, { level: 1 }).toString("base64")}${LINE_END}`;
  }
  return `${MAGIC}${code}00${json}${LINE_END}`;
}

export interface ReceivedLine {
  code: string;
  fields: Fields;
}

/** Files are uploaded over HTTP, so the longest valid payload is a profile picture. */
const MAX_LINE_LENGTH = 32 * 1024 * 1024;

/** Splits a client's data into command lines. They are ASCII, so a chunk may end anywhere. */
export class LineReader {
  private chunks: Buffer[] = [];
  private length = 0;
  /** Number of the last line. Clients number their lines in the field `i`. */
  private last = 0;

  /** Returns the lines that this chunk has completed. Throws if the client doesn't follow the protocol. */
  take(chunk: Buffer): ReceivedLine[] {
    this.chunks.push(chunk);
    this.length += chunk.length;
    if (this.length > MAX_LINE_LENGTH) throw new Error("a line without end");
    if (!chunk.includes(10)) return [];
    const text = Buffer.concat(this.chunks).toString("utf8");
    const end = text.lastIndexOf(LINE_END);
    if (end < 0) return [];
    const rest = Buffer.from(text.slice(end + LINE_END.length));
    this.chunks = rest.length ? [rest] : [];
    this.length = rest.length;
    return text.slice(0, end).split(LINE_END).map(parseLine).map(this.inOrder);
  }

  private readonly inOrder = (line: ReceivedLine): ReceivedLine => {
    const number = line.fields.has("i") ? line.fields.int("i") : this.last + 1;
    if (number <= this.last) throw new Error(`command ${line.code}: line ${number} after line ${this.last}`);
    this.last = number;
    return line;
  };
}

function parseLine(line: string): ReceivedLine {
  if (!line.startsWith(MAGIC) || line.length < 8) throw new Error("not a command line");
  const body = line.slice(8);
  let values: unknown = {};
  try {
    if (body) values = JSON.parse(body);
  } catch {
    throw new Error(`command ${line.slice(2, 6)}: the payload is not JSON`);
  }
  return { code: line.slice(2, 6), fields: new Fields(values) };
}

/** Payload of a client's command. Clients send the same value as a number or a string, and omit empty ones. */
export class Fields {
  readonly values: Record<string, unknown>;

  constructor(values: unknown) {
    this.values = typeof values === "object" && values !== null ? (values as Record<string, unknown>) : {};
  }

  has(name: string): boolean {
    return this.values[name] !== undefined;
  }

  text(name: string): string {
    const value = this.values[name];
    if (typeof value === "string") return value;
    return value === undefined || value === null
      ? ""
      : typeof value === "object"
        ? JSON.stringify(value)
        : String(value);
  }

  /** Returns a whole number, or 0. */
  int(name: string): number {
    const value = Number(this.values[name]);
    return Number.isSafeInteger(value) ? value : 0;
  }

  flag(name: string): boolean {
    const value = this.values[name];
    return value === true || value === "true" || value === 1 || value === "1";
  }

  /** Returns the numbers of a list or of a comma-separated text. */
  ints(name: string): number[] {
    const value = this.values[name];
    const items = Array.isArray(value) ? value : this.text(name).split(",");
    return [...new Set(items.map(Number))].filter((item) => Number.isSafeInteger(item) && item > 0);
  }

  /** Returns a record or a list, which may have been sent as JSON text. */
  object(name: string): unknown {
    const value = this.values[name];
    if (typeof value !== "string") return value;
    try {
      return JSON.parse(value);
    } catch {
      return undefined;
    }
  }
}

const two = (value: number) => String(value).padStart(2, "0");

/** Formats a time in UTC as "dd.mm.yyyy.hh.nn.ss". */
export function utcText(time: number): string {
  const at = new Date(time);
  const date = [two(at.getUTCDate()), two(at.getUTCMonth() + 1), at.getUTCFullYear()];
  return [...date, two(at.getUTCHours()), two(at.getUTCMinutes()), two(at.getUTCSeconds())].join(".");
}

/** Parses "dd.mm.yyyy.hh.nn.ss" in UTC. Returns NaN if the text is invalid. */
export function utcTime(text: string): number {
  const [day, month, year, hours = 0, minutes = 0, seconds = 0] = text.split(".").map(Number);
  return day && month && year ? Date.UTC(year, month - 1, day, hours, minutes, seconds) : Number.NaN;
}

/** Parses ranges such as "5-7,9", which include both ends. */
export function parseRanges(text: string): [from: number, to: number][] {
  return text.split(",").flatMap((piece) => {
    const [from = Number.NaN, to = from] = piece.split("-").map((end) => (end.trim() ? Number(end) : Number.NaN));
    return Number.isSafeInteger(from) && Number.isSafeInteger(to) && from <= to ? [[from, to] as [number, number]] : [];
  });
}

/** Formats numbers as ranges: 5, 6, 7, 9 become "5-7,9". */
export function toRanges(numbers: number[]): string {
  const ranges: [number, number][] = [];
  for (const number of numbers.toSorted((a, b) => a - b)) {
    const last = ranges.at(-1);
    if (last && number === last[1] + 1) last[1] = number;
    else ranges.push([number, number]);
  }
  return ranges.map(([from, to]) => (from === to ? `${from}` : `${from}-${to}`)).join(",");
}
