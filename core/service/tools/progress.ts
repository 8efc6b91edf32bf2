import type { ProgressInfo } from "../../client/modules/cmd/channelRecords.ts";
import { ExtractFileName, format_size } from "../text.ts";

const intervalMs = 100;

/** Returns the progress of a file as text. Without a known total it contains only the bytes so far. */
export function progressInfo(path: string, done: number, total: number | undefined): ProgressInfo {
  const isKnown = total !== undefined;
  return {
    size: isKnown ? format_size(total) : "",
    text: format_size(done),
    percent: isKnown ? String(percentOf(done, total)) : "",
    name: ExtractFileName(path),
  };
}

/** An empty file counts as complete. */
export const percentOf = (done: number, total: number): number => (total ? Math.round((done * 100) / total) : 100);

/** Passes on the latest value at a limited rate, and nothing after `stop`. */
export class Throttle<Value> {
  readonly #pass: (value: Value) => void;
  #latest: Value | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(pass: (value: Value) => void) {
    this.#pass = pass;
  }

  put(value: Value): void {
    this.#latest = value;
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      this.#pass(this.#latest as Value);
    }, intervalMs);
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}
