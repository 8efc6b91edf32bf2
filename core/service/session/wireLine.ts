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

/** No server has more to say at once: the directory of 300,000 people takes 50 million characters. */
export const longestLine = 2 ** 26;

/** Cuts the lines out of a stream of bytes, which may break anywhere: in a character, or between CR and LF. */
export class LineSplitter {
  private readonly utf8 = new TextDecoder("utf-8", { ignoreBOM: true });
  /** The unfinished line. Its pieces are joined only when its end has come, however long it grows. */
  private rest = "";
  private endsInCR = false;

  /** The lines that this chunk completed, without their ends. */
  take(chunk: Uint8Array): string[] {
    const text = this.utf8.decode(chunk, { stream: true });
    const hasEnd = text.includes(LINE_END) || (this.endsInCR && text.startsWith("\n"));
    this.endsInCR = text.endsWith("\r");
    this.rest += text;
    if (!hasEnd) return [];
    const lines = this.rest.split(LINE_END);
    this.rest = lines.pop() ?? "";
    return lines;
  }

  /** Characters that wait for the end of their line. */
  get waiting(): number {
    return this.rest.length;
  }
}
