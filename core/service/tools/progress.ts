import type { ProgressInfo } from "../../client/modules/cmd/channelRecords.ts";
import { ExtractFileName, format_size } from "../text.ts";

/** Often enough for the eye. */
const pause = 100;

/** How far a file is, ready to be shown. Of a file whose size nobody has told only what is done is known. */
export function progressInfo(path: string, done: number, total: number | undefined): ProgressInfo {
  const isKnown = total !== undefined;
  return {
    size: isKnown ? format_size(total) : "",
    text: format_size(done),
    percent: isKnown ? String(percentOf(done, total)) : "",
    name: ExtractFileName(path),
  };
}

/** An empty file is done at once. */
export const percentOf = (done: number, total: number): number => (total ? Math.round((done * 100) / total) : 100);

/** Passes the latest value on, at most once in a while; nothing after it was stopped. */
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
    }, pause);
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}
