import { CMD } from "../../../modules/cmd/cmd.ts";
import { serverTimeoutMs } from "../../../modules/cmd/serverTimeout.ts";
import type { AnswerCallback } from "../../../modules/ovtools/other/commands.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { resentRequests } from "../serverMessages/index.ts";

type Callback = AnswerCallback<unknown>;

/**
 * Requests whose responses don't say what they answer. After a lost response, each later one would go to the wrong
 * callback.
 */
export const uncorrelatedRequests: ReadonlySet<string> = new Set([
  CMD.cs_get_uin_foto,
  CMD.cs_get_media_conf_user_list,
  CMD.cs_get_channels_list,
  CMD.cs_get_users_for_redirect_dialog,
]);

/** The callbacks that wait for a response, in a first-in, first-out queue for each request code. */
export class PendingCallbacks {
  readonly #lists = new Map<string, Callback[]>();
  /** When the server refused something while the callback was waiting. */
  readonly #refusedAt = new WeakMap<Callback, number>();
  /** Callbacks whose request the server has read. */
  readonly #read = new WeakSet<Callback>();
  /** The arguments of requests that have not been resent yet. */
  readonly #requests = new WeakMap<Callback, unknown[]>();
  /**
   * Requests of views that a lost connection has interrupted, the latest of each code. They are resent after the next
   * login.
   */
  readonly interrupted = new Map<string, unknown[]>();

  add(code: string, callback: Callback, args: unknown[]): void {
    this.#refusedAt.delete(callback);
    this.#read.delete(callback);
    // Resent only once, because the request itself may be what breaks the connection.
    if (!this.#requests.delete(callback)) this.#requests.set(callback, args);
    this.interrupted.delete(code);
    const list = this.#lists.get(code);
    if (list) list.push(callback);
    else this.#lists.set(code, [callback]);
  }

  /**
   * Calls the oldest callback with the data. Returns false if none is waiting. A callback with an echo only takes the
   * response with the same echo, or an empty one: the server has refused its request. A single request that the server
   * has read but not answered is lost; if there are several, the responses are only slow.
   */
  resolve(code: string, data: unknown): boolean {
    const all = this.#lists.get(code) ?? [];
    const read = all.filter((callback) => this.#read.has(callback));
    const lost = read.length === 1 ? read[0] : undefined;
    const waiting = all.filter((callback) => callback !== lost && !this.#isRefused(callback));
    // If no other callback is waiting, the response was only late.
    const list = waiting.length ? waiting : all;
    const { What, Hash = What } = Object(data) as { What?: unknown; Hash?: unknown };
    // A view repeats a request that got no response, so the latest one is still waiting.
    const echoed = Hash === undefined ? -1 : list.findLastIndex(({ echo }) => echo === Hash);
    const isRefusal = ovService.isObjectEmpty(data);
    const at = echoed >= 0 ? echoed : list.findIndex(({ echo }) => echo === undefined || isRefusal);
    const [callback] = at >= 0 ? list.splice(at, 1) : [];
    if (list.length) this.#lists.set(code, list);
    else this.#lists.delete(code);
    callback?.(data);
    return callback !== undefined;
  }

  /** Returns a function to call when the server has read the latest request of the code. */
  onRead(code: string): () => void {
    const callback = this.#lists.get(code)?.at(-1);
    return () => void (callback && this.#read.add(callback));
  }

  /**
   * Called when the server refuses something without naming the request. Callbacks that are still waiting after the
   * timeout are taken for the refused ones.
   */
  onRefusal(): void {
    const now = performance.now();
    for (const callback of [...this.#lists.values()].flat()) {
      if (!this.#refusedAt.has(callback)) this.#refusedAt.set(callback, now);
    }
  }

  /** Responses with an echo are matched by that instead. */
  #isRefused(callback: Callback): boolean {
    const refused = this.#refusedAt.get(callback) ?? Number.POSITIVE_INFINITY;
    return callback.echo === undefined && performance.now() - refused > serverTimeoutMs;
  }

  /** Removes and returns the oldest matching callback. Drops cancelled ones. */
  takeFirst(code: string, isMatch: (callback: Callback) => boolean): Callback | undefined {
    const waiting = (this.#lists.get(code) ?? []).filter((callback) => !callback.cancelled);
    const index = waiting.findIndex(isMatch);
    const [taken] = index === -1 ? [] : waiting.splice(index, 1);
    if (waiting.length) this.#lists.set(code, waiting);
    else this.#lists.delete(code);
    return taken;
  }

  /**
   * Called when the session is over. A callback left behind would take the response to a request of the next session.
   */
  forgetAll(): void {
    for (const code of Object.keys(resentRequests)) {
      const last = this.#lists.get(code)?.findLast((callback) => !callback.cancelled && !this.#isRefused(callback));
      const args = last && this.#requests.get(last);
      if (args) this.interrupted.set(code, args);
    }
    this.#lists.clear();
  }
}
