import { closeSync, mkdirSync, openSync, writeSync } from "node:fs";
import { dirname } from "node:path";

/** Ranks of detail: a line with a rank is written while the current rank is at least as high. */
export const logLevel = {
  ERROR: 2,
  INFO: 4,
  L_Extended: 5,
  L_High: 6,
  L_Full: 7,
} as const;

/** A rank of `logLevel`; `true` for a line that is written at every rank. */
export type LineLevel = number | true;

let current: number = logLevel.INFO;

export const SetLogLevel = (level: number): void => {
  current = level;
};

/** What to write; a function where the text costs something, which most ranks then spare. */
type Text = string | (() => string);

export const log = (text: Text, level?: LineLevel): void => line("log", text, level);
export const info = (text: Text, level?: LineLevel): void => line("info", text, level);
export const warn = (text: Text, level?: LineLevel): void => line("warn", text, level);
export const error = (text: Text, level?: LineLevel): void => line("err", text, level);
export const important = (text: Text, level?: LineLevel): void => line("important", text, level);

/** Written whatever the current rank. */
export const immediately = (text: string): void => line("now", text, true);

/** Linux refuses to write with it when the user's quota is used up. Node.js has no words for it. */
const quotaExceeded = -122;

/** The text of something caught. */
export function messageOf(failure: unknown): string {
  if (!(failure instanceof Error)) return String(failure);
  return (failure as NodeJS.ErrnoException).errno === quotaExceeded ? "EDQUOT: disk quota exceeded" : failure.message;
}

/** What to log of something caught: its stack where it has one, else its text. */
export const reason = (failure: unknown): string =>
  failure instanceof Error ? (failure.stack ?? failure.message) : String(failure);

let mirror: { path: string; file: number } | undefined;

/** From now on every line also goes to this file, whose folder is created when it is missing. */
export function DublicateToFile(path: string): void {
  if (mirror?.path === path) return;
  const previous = mirror;
  mirror = undefined;
  if (previous) closeSync(previous.file);
  try {
    mkdirSync(dirname(path), { recursive: true });
    mirror = { path, file: openSync(path, "a") };
  } catch (failure) {
    error(`The log can't be written to "${path}": ${String(failure)}`);
  }
}

const colours = { log: "white", info: "cyan", warn: "yellow", err: "red", important: "green", now: "magenta" } as const;

/** Local time, without the tables of `Intl`: they would cost every start 8 MB. */
function localTime(): string {
  const time = new Date();
  return new Date(time.getTime() - time.getTimezoneOffset() * 60_000)
    .toISOString()
    .slice(0, 19)
    .replaceAll("-", ".")
    .replace("T", " ");
}

/** An import of this module would make ready all that it can do, before the window comes up. */
const coloured = (kind: keyof typeof colours, entry: string): string =>
  process.getBuiltinModule("node:util").styleText(colours[kind], entry);

function line(kind: keyof typeof colours, text: Text, level: LineLevel = logLevel.INFO): void {
  if (level !== true && level > current) return;
  // The analyzer of calls reads lines of this form.
  const entry = `[${localTime()}] [${kind}]: ${typeof text === "string" ? text : text()}\n`;
  process.stdout.write(process.stdout.isTTY ? coloured(kind, entry) : entry);
  if (!mirror) return;
  try {
    writeSync(mirror.file, entry);
  } catch (failure) {
    // A full disk must not end the client, and this line can only be told to the terminal.
    process.stdout.write(`The log file took no line: ${String(failure)}\n`);
  }
}

// A terminal that was closed while the client runs must not end it.
process.stdout.on("error", () => {});
