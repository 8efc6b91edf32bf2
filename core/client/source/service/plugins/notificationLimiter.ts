import type { WindowServedCalls } from "../../../modules/cmd/pluginMsg.ts";

/** What the user can't help noticing. */
const disturbing: readonly string[] = [
  "composer.insert",
  "notify",
  "alert",
  "client.reload",
  "panel.open",
] satisfies (keyof WindowServedCalls)[];

const mostAtOnce = 10;
const pause = 10_000;

/** Lets a plugin's process disturb the user only so often: nobody can work in a window that is full of messages. */
export class NotificationLimiter {
  readonly #calls = new Map<string, number>();

  demand(pluginId: string, type: string): void {
    if (!disturbing.includes(type)) return;
    const calls = this.#calls.get(pluginId) ?? 0;
    if (calls >= mostAtOnce) throw new Error("the user is disturbed too often");
    this.#calls.set(pluginId, calls + 1);
    if (calls === 0) setTimeout(() => this.#calls.delete(pluginId), pause);
  }

  /** The user himself has turned to the plugin: what follows is its answer. */
  regain(pluginId: string): void {
    this.#calls.delete(pluginId);
  }
}
