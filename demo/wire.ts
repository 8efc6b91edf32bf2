import { gzipSync } from "node:zlib";
import type { ServerCommandCode } from "../core/client/modules/cmd/cmd.ts";

/** What a command carries: a record as a rule, a list for a few, nothing for some. */
export type Payload = object | undefined;

const MAGIC = "\u0017\u0006";
const LINE_END = "\r\n";

/** Payloads from this length on travel compressed to the clients that accept it. */
const PACK_FROM = 4096;

/** A command line as the server sends it. */
export function commandLine(code: ServerCommandCode, payload?: Payload, packed = false): string {
  const json = payload === undefined ? "" : JSON.stringify(payload);
  if (packed && json.length >= PACK_FROM) {
    return `${MAGIC}${code}80${gzipSync(json, { level: 1 }).toString("base64")}${LINE_END}`;
  }
  return `${MAGIC}${code}00${json}${LINE_END}`;
}

export interface ReceivedLine {
  code: string;
  fields: Fields;
}

/** No honest client sends a longer line: files travel over HTTP, and the longest payload is a picture of a profile. */
const LONGEST_LINE = 32 * 1024 * 1024;

/** Cuts the client's bytes into command lines; they are ASCII, so a chunk may end anywhere. */
export class LineReader {
  private pieces: Buffer[] = [];
  private length = 0;
  /** Clients number their lines, in the member `i`. */
  private last = 0;

  /** The lines that this chunk completed. Throws when the other side doesn't speak the protocol. */
  take(chunk: Buffer): ReceivedLine[] {
    this.pieces.push(chunk);
    this.length += chunk.length;
    if (this.length > LONGEST_LINE) throw new Error("a line without end");
    if (!chunk.includes(10)) return [];
    const text = Buffer.concat(this.pieces).toString("utf8");
    const end = text.lastIndexOf(LINE_END);
    if (end < 0) return [];
    const rest = Buffer.from(text.slice(end + LINE_END.length));
    this.pieces = rest.length ? [rest] : [];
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

/** The payload of a client's command. Clients write the same value as number or as text, and leave out what is empty. */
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

  /** A whole number; 0 when there is none. */
  int(name: string): number {
    const value = Number(this.values[name]);
    return Number.isSafeInteger(value) ? value : 0;
  }

  flag(name: string): boolean {
    const value = this.values[name];
    return value === true || value === "true" || value === 1 || value === "1";
  }

  /** Numbers joined by commas, or a list of them. */
  ints(name: string): number[] {
    const value = this.values[name];
    const items = Array.isArray(value) ? value : this.text(name).split(",");
    return [...new Set(items.map(Number))].filter((item) => Number.isSafeInteger(item) && item > 0);
  }

  /** A record or a list that may also have arrived as its JSON text. */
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

/** A moment in UTC as "dd.mm.yyyy.hh.nn.ss". */
export function utcText(time: number): string {
  const at = new Date(time);
  const date = [two(at.getUTCDate()), two(at.getUTCMonth() + 1), at.getUTCFullYear()];
  return [...date, two(at.getUTCHours()), two(at.getUTCMinutes()), two(at.getUTCSeconds())].join(".");
}

/** The moment of a text "dd.mm.yyyy.hh.nn.ss"; not a number when it is none. */
export function utcTime(text: string): number {
  const [day, month, year, hours = 0, minutes = 0, seconds = 0] = text.split(".").map(Number);
  return day && month && year ? Date.UTC(year, month - 1, day, hours, minutes, seconds) : Number.NaN;
}

/** Ranges such as "5-7,9"; both ends belong to them. */
export function parseRanges(text: string): [from: number, to: number][] {
  return text.split(",").flatMap((piece) => {
    const [from = Number.NaN, to = from] = piece.split("-").map((end) => (end.trim() ? Number(end) : Number.NaN));
    return Number.isSafeInteger(from) && Number.isSafeInteger(to) && from <= to ? [[from, to] as [number, number]] : [];
  });
}

/** Numbers as ranges: 5, 6, 7, 9 become "5-7,9". */
export function toRanges(numbers: number[]): string {
  const ranges: [number, number][] = [];
  for (const number of numbers.toSorted((a, b) => a - b)) {
    const last = ranges.at(-1);
    if (last && number === last[1] + 1) last[1] = number;
    else ranges.push([number, number]);
  }
  return ranges.map(([from, to]) => (from === to ? `${from}` : `${from}-${to}`)).join(",");
}
