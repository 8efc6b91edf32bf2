/** The first characters of every command line, in both directions. */
export const MagicPacket = "\u0017\u0006";
/** The client never compresses a payload, so its lines have no flags. */
const SendingFlags = "00";
const LINE_END = "\r\n";
const HEADER_LENGTH = 8;

/** Returns a complete command line. The payload is a JSON text or empty. */
export const commandLine = (code: string, payload = ""): string =>
  MagicPacket + code + SendingFlags + payload + LINE_END;

export const codeOf = (line: string): string => line.slice(2, 6);

/** Escapes all characters above ASCII. In JSON they only occur inside strings. */
export function convertToEntities(text: string): string {
  if (!text) throw new Error("convertToEntities: there is no text to escape");
  return text.replace(/[\u0080-\uffff]/g, (unit) => `\\u${dec2hex(unit.charCodeAt(0))}`);
}

const dec2hex = (unit: number): string => unit.toString(16).padStart(4, "0");

/** Inserts the line's number into its payload, as the first field `i` of the first record. */
export function numberLine(line: string, number: number): string {
  const counter = `{"i":${number}`;
  if (line.length === HEADER_LENGTH + LINE_END.length) {
    return `${line.slice(0, HEADER_LENGTH)}${counter}}${LINE_END}`;
  }
  const start = firstRecord(line);
  if (start < 0) return line;
  const isEmpty = /^\s*\}/.test(line.slice(start + 1, start + 20));
  return `${line.slice(0, start)}${counter}${isEmpty ? "" : ","}${line.slice(start + 1)}`;
}

/** Returns the position of the first record in the payload, or -1. Ignores braces inside strings. */
function firstRecord(line: string): number {
  let inText = false;
  for (let at = HEADER_LENGTH; at < line.length; at++) {
    const character = line[at];
    if (character === '"') inText = !inText;
    else if (character === "\\") at++;
    else if (character === "{" && !inText) return at;
  }
  return -1;
}

/** A line from the server, before decompression and parsing. */
export interface ServerLine {
  code: string;
  /** Whether the payload is gzip data as base64 text. */
  packed: boolean;
  payload: string;
}

export function splitLine(line: string): ServerLine {
  const flags = line.slice(6, HEADER_LENGTH);
  return {
    code: codeOf(line),
    packed: flags !== SendingFlags && (Number.parseInt(flags, 16) & 0x80) !== 0,
    payload: line.slice(HEADER_LENGTH),
  };
}

/** Longer than any real line: the directory of 300,000 users takes 50 million characters. */
export const maxLineLength = 2 ** 26;

/** Splits a stream of bytes into lines. A chunk may end anywhere, even inside a character or between CR and LF. */
export class LineSplitter {
  private readonly utf8 = new TextDecoder("utf-8", { ignoreBOM: true });
  /** The unfinished line. It is only split once its end has arrived, so that long lines stay fast. */
  private rest = "";
  private endsInCR = false;

  /** Returns the lines that this chunk completes, without their line ends. */
  push(chunk: Uint8Array): string[] {
    const text = this.utf8.decode(chunk, { stream: true });
    const hasEnd = text.includes(LINE_END) || (this.endsInCR && text.startsWith("\n"));
    this.endsInCR = text.endsWith("\r");
    this.rest += text;
    if (!hasEnd) return [];
    const lines = this.rest.split(LINE_END);
    this.rest = lines.pop() ?? "";
    return lines;
  }

  /** The length of the unfinished line in characters. */
  get pendingLength(): number {
    return this.rest.length;
  }
}
