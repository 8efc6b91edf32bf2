/** What every command line starts with, in both directions. */
export const MagicPacket = "\u0017\u0006";
/** The client never packs a payload, so its lines carry no flags. */
const SendingFlags = "00";
const LINE_END = "\r\n";
const HEADER_LENGTH = 8;

/** A complete command line; the payload is a JSON text, or nothing. */
export const commandLine = (code: string, payload = ""): string =>
  MagicPacket + code + SendingFlags + payload + LINE_END;

export const codeOf = (line: string): string => line.slice(2, 6);

/** Escapes everything above ASCII, which in JSON stands inside texts only. */
export function convertToEntities(text: string): string {
  if (!text) throw new Error("convertToEntities: there is no text to escape");
  return text.replace(/[\u0080-\uffff]/g, (unit) => `\\u${dec2hex(unit.charCodeAt(0))}`);
}

const dec2hex = (unit: number): string => unit.toString(16).padStart(4, "0");

/** Puts the line's number into its payload, as the first member `i` of the first record. */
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

/** Where the first record of a payload opens; a brace inside a text opens none. */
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

/** One line of the server, not yet unpacked or parsed. */
export interface ServerLine {
  code: string;
  /** The payload is the base64 text of gzip data. */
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

const LF = 10;
const utf8 = new TextDecoder("utf-8", { ignoreBOM: true });

/**
 * Cuts the lines out of a stream of bytes, which may break anywhere: in a character, or between CR and LF. Keeps nothing
 * of the chunks that it is given, so that they can all come in one buffer.
 */
export class LineCutter {
  /** The unfinished line, in the pieces that came: joined and decoded once, however long it grows. */
  private pieces: Uint8Array[] = [];

  /** The lines that this chunk completed, without their ends. */
  take(chunk: Buffer): string[] {
    const end = chunk.lastIndexOf(LF) + 1;
    if (end === 0) {
      this.pieces.push(Buffer.from(chunk));
      return [];
    }
    const start = this.pieces.length ? chunk.indexOf(LF) + 1 : 0;
    const first = start ? utf8.decode(Buffer.concat([...this.pieces, chunk.subarray(0, start)])) : "";
    const lines = (first + utf8.decode(chunk.subarray(start, end))).split(LINE_END);
    // Only a LF without its CR leaves something here: it belongs to a line that goes on.
    const rest = lines.pop();
    this.pieces = rest ? [Buffer.from(rest)] : [];
    if (end < chunk.length) this.pieces.push(Buffer.from(chunk.subarray(end)));
    return lines;
  }
}
