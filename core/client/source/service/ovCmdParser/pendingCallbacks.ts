import { CMD } from "../../../modules/cmd/cmd.ts";
import { serverTimeoutMs } from "../../../modules/cmd/serverTimeout.ts";
import type { AnswerCallback } from "../../../modules/ovtools/other/commands.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { resentRequests } from "../serverMessages/index.ts";

type Callback = AnswerCallback<unknown>;

/** Questions whose answers name nothing: one that got lost would leave its answer to the wrong one, and so on for good. */
export const uncorrelatedResponses: ReadonlySet<string> = new Set([
  CMD.cs_get_uin_foto,
  CMD.cs_get_media_conf_user_list,
]);

/** The callbacks that wait for an answer, first in, first out for each request code. */
export class PendingCallbacks {
  readonly #lists = new Map<string, Callback[]>();
  /** When the server refused something, of callbacks that waited then. */
  readonly #doubts = new WeakMap<Callback, number>();
  /** The server has read their questions. */
  readonly #read = new WeakSet<Callback>();
  /** The arguments of each question that was sent only once, by the callback that closes them. */
  readonly #questions = new WeakMap<Callback, unknown[]>();
  /** The questions of views that went with the connection: of each code the arguments of the last, until the next. */
  readonly lost = new Map<string, unknown[]>();

  add(code: string, callback: Callback, args: unknown[]): void {
    this.#doubts.delete(callback);
    this.#read.delete(callback);
    // It may itself be what breaks the connection.
    if (!this.#questions.delete(callback)) this.#questions.set(callback, args);
    this.lost.delete(code);
    const list = this.#lists.get(code);
    if (list) list.push(callback);
    else this.#lists.set(code, [callback]);
  }

  /**
   * Takes the oldest callback off and gives it the data; false when none was waiting. One that waits for an echo takes no
   * answer without it, except that of a question which the server refused: it says nothing at all. A single one that the
   * server has read and not answered is lost; several are only slow.
   */
  resolve(code: string, data: unknown): boolean {
    const all = this.#lists.get(code) ?? [];
    const read = all.filter((callback) => this.#read.has(callback));
    const lost = read.length === 1 ? read[0] : undefined;
    const waiting = all.filter((callback) => callback !== lost && !this.#isRefused(callback));
    // Where nobody else waits, the answer was only slow.
    const list = waiting.length ? waiting : all;
    const { What, Hash = What } = Object(data) as { What?: unknown; Hash?: unknown };
    // Whoever got no answer asks again: it is the last question that still waits.
    const named = Hash === undefined ? -1 : list.findLastIndex(({ echo }) => echo === Hash);
    const isRefusal = ovService.isObjectEmpty(data);
    const at = named >= 0 ? named : list.findIndex(({ echo }) => echo === undefined || isRefusal);
    const [callback] = at >= 0 ? list.splice(at, 1) : [];
    if (list.length) this.#lists.set(code, list);
    else this.#lists.delete(code);
    callback?.(data);
    return callback !== undefined;
  }

  /** Tells what to do when the server has read the newest question of the code. */
  onRead(code: string): () => void {
    const callback = this.#lists.get(code)?.at(-1);
    return () => void (callback && this.#read.add(callback));
  }

  /** The server does not say what it has refused: it was what gets no answer in spite of all patience. */
  doubt(): void {
    const now = performance.now();
    for (const callback of [...this.#lists.values()].flat()) {
      if (!this.#doubts.has(callback)) this.#doubts.set(callback, now);
    }
  }

  /** An answer with an echo finds its question without this. */
  #isRefused(callback: Callback): boolean {
    const refused = this.#doubts.get(callback) ?? Number.POSITIVE_INFINITY;
    return callback.echo === undefined && performance.now() - refused > serverTimeoutMs;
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

  /**
   * The session is over, and with it every answer that the server still owed: a callback left waiting would take the
   * answer to somebody's question of the next session.
   */
  forgetAll(): void {
    for (const code of Object.keys(resentRequests)) {
      const last = this.#lists.get(code)?.findLast((callback) => !callback.cancelled && !this.#isRefused(callback));
      const args = last && this.#questions.get(last);
      if (args) this.lost.set(code, args);
    }
    this.#lists.clear();
  }
}
