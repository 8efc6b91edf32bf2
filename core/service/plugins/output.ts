import type { Readable } from "node:stream";
import { finished } from "node:stream/promises";
import { info, logLevel, warn } from "../quorlConsole.ts";

const maxLines = 200;
const maxLineLength = 65_536;
/** Characters per second. A process that writes more is throttled, so that reading it doesn't keep the host busy. */
const maxCharactersPerSecond = 1_000_000;
/** Lines per minute, so that no plugin fills the disk. */
const maxLogLinesPerMinute = 300;

/** Keeps the last lines that a plugin's process has written to stdout or stderr, for diagnostics. */
export class ProcessOutput {
  /** The latest error message on stderr. */
  lastErrorLine = "";
  /** Fulfilled once everything has been read. */
  readonly ended: Promise<unknown>;
  readonly #lines: string[] = [];
  readonly #id: string;
  #logged = 0;
  #minute = 0;

  constructor(id: string, stdout: Readable | null, stderr: Readable | null) {
    this.#id = id;
    this.#follow(stdout, (line) => info(`[plugin:${id}] bg: ${line}`, logLevel.L_Extended));
    this.#follow(stderr, (line) => {
      // Node.js prints the source line and its own version around the error message, which is in brackets if the error
      // has no stack. Of a web service that can't be reached, only the cause tells why.
      const [, error] = /^(?: *\[cause\]: )?(\[?\w*(?:Error|Rejection)\b.*)/.exec(line) ?? [];
      if (error || !this.lastErrorLine) this.lastErrorLine = error ?? line;
      this.#logThrottled(`[plugin:${id}] bg.err: ${line}`);
    });
    this.ended = Promise.allSettled([stdout, stderr].map((stream) => stream && finished(stream, { writable: false })));
  }

  lines = (): string[] => [...this.#lines];

  #follow(stream: Readable | null, log: (line: string) => void): void {
    const keep = (line: string): void => {
      if (!line) return;
      this.#lines.push(line);
      if (this.#lines.length > maxLines) this.#lines.shift();
      log(line);
    };
    let pending = "";
    let read = 0;
    stream?.setEncoding("utf8").on("data", (text: string) => {
      const lines = (pending + text).split(/\r?\n/);
      pending = lines.pop() ?? "";
      for (const line of lines) keep(line);
      if (pending.length > maxLineLength) {
        keep(pending.slice(0, maxLineLength));
        pending = "";
      }
      if (read === 0)
        setTimeout(() => {
          read = 0;
          stream.resume();
        }, 1000).unref();
      read += text.length;
      if (read > maxCharactersPerSecond) stream.pause();
    });
    stream?.on("end", () => keep(pending));
    stream?.on("error", () => {});
  }

  #logThrottled(line: string): void {
    const minute = Math.floor(Date.now() / 60_000);
    if (minute !== this.#minute) this.#logged = 0;
    this.#minute = minute;
    this.#logged++;
    if (this.#logged <= maxLogLinesPerMinute) warn(line);
    if (this.#logged === maxLogLinesPerMinute)
      warn(`[plugin:${this.#id}] writes too much: the rest of this minute is left out`);
  }
}
