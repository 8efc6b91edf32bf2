import type { AnswerCallback } from "./commands.ts";

type Callback = AnswerCallback<unknown>;

/** The callbacks that wait for an answer, first in, first out for each request code. */
export class PendingCallbacks {
  readonly #lists = new Map<string, Callback[]>();

  add(code: string, callback: Callback): void {
    const list = this.#lists.get(code);
    if (list) list.push(callback);
    else this.#lists.set(code, [callback]);
  }

  /** Takes the oldest callback off and gives it the data; false when none was waiting. */
  resolve(code: string, data: unknown): boolean {
    const list = this.#lists.get(code);
    const callback = list?.shift();
    if (list?.length === 0) this.#lists.delete(code);
    callback?.(data);
    return callback !== undefined;
  }

  /** Takes off the oldest callback that fits. Cancelled ones on the way are dropped. */
  takeFirst(code: string, fits: (callback: Callback) => boolean): Callback | undefined {
    const waiting = (this.#lists.get(code) ?? []).filter((callback) => !callback.cancelled);
    const index = waiting.findIndex(fits);
    const [taken] = index === -1 ? [] : waiting.splice(index, 1);
    if (waiting.length) this.#lists.set(code, waiting);
    else this.#lists.delete(code);
    return taken;
  }

  /** Drops the callbacks of every request that the condition names. */
  drop(condition: (code: string) => boolean): void {
    for (const code of [...this.#lists.keys()]) if (condition(code)) this.#lists.delete(code);
  }
}
