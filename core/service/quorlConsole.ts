import { closeSync, mkdirSync, openSync, writeSync } from "node:fs";
import { dirname } from "node:path";

/** Log levels. A line is written if its level isn't higher than the current one. */
export const logLevel = {
  ERROR: 2,
  INFO: 4,
  L_Extended: 5,
  L_High: 6,
  L_Full: 7,
} as const;

/** A level of `logLevel`, or `true` for a line that is written at every level. */
export type LineLevel = number | true;

let currentLevel: number = logLevel.INFO;

export const SetLogLevel = (level: number): void => {
  currentLevel = level;
};

/** The text, or a function that creates it. The function is only called if the line is written. */
type Text = string | (() => string);

export const log = (text: Text, level?: LineLevel): void => line("log", text, level);
export const info = (text: Text, level?: LineLevel): void => line("info", text, level);
export const warn = (text: Text, level?: LineLevel): void => line("warn", text, level);
export const error = (text: Text, level?: LineLevel): void => line("err", text, level);
export const important = (text: Text, level?: LineLevel): void => line("important", text, level);

/** Writes a line at every log level. */
export const immediately = (text: string): void => line("now", text, true);

/** The error number of an exceeded disk quota on Linux, for which Node.js has no text. */
const quotaExceeded = -122;

/** Returns the message of a caught error. */
export function messageOf(failure: unknown): string {
  if (!(failure instanceof Error)) return String(failure);
  return (failure as NodeJS.ErrnoException).errno === quotaExceeded ? "EDQUOT: disk quota exceeded" : failure.message;
}

/** Returns the stack of a caught error for the log, or its text if there is none. */
export const reason = (failure: unknown): string =>
  failure instanceof Error ? (failure.stack ?? failure.message) : String(failure);

let logFile: { path: string; file: number } | undefined;

/** Also writes every following line to this file. Creates its folder if necessary. */
export function DublicateToFile(path: string): void {
  if (logFile?.path === path) return;
  const previous = logFile;
  logFile = undefined;
  if (previous) closeSync(previous.file);
  try {
    mkdirSync(dirname(path), { recursive: true });
    logFile = { path, file: openSync(path, "a") };
  } catch (failure) {
    error(`The log can't be written to "${path}": ${String(failure)}`);
  }
}

const colours = { log: "white", info: "cyan", warn: "yellow", err: "red", important: "green", now: "magenta" } as const;

/** Returns the local time. `Intl` isn't used, because its tables would take 8 MB of memory at every start. */
function localTime(): string {
  const time = new Date();
  return new Date(time.getTime() - time.getTimezoneOffset() * 60_000)
    .toISOString()
    .slice(0, 19)
    .replaceAll("-", ".")
    .replace("T", " ");
}

/** Loads `node:util` at the first coloured line, because an import would delay the window. */
const coloured = (kind: keyof typeof colours, entry: string): string =>
  process.getBuiltinModule("node:util").styleText(colours[kind], entry);

function line(kind: keyof typeof colours, text: Text, level: LineLevel = logLevel.INFO): void {
  if (level !== true && level > currentLevel) return;
  // `webrtcLogAnalyzer.ts` reads lines in this format.
  const entry = `[${localTime()}] [${kind}]: ${typeof text === "string" ? text : text()}\n`;
  process.stdout.write(process.stdout.isTTY ? coloured(kind, entry) : entry);
  if (!logFile) return;
  try {
    writeSync(logFile.file, entry);
  } catch (failure) {
    // A full disk must not end the client, and this failure can only be reported in the terminal.
    process.stdout.write(`The log file took no line: ${String(failure)}\n`);
  }
}

// Closing the terminal must not end the client.
process.stdout.on("error", () => {});
