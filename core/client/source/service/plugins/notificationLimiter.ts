import type { WindowServedCalls } from "../../../modules/cmd/pluginMsg.ts";

/** Calls that interrupt the user. */
const interruptingCalls: readonly string[] = [
  "composer.insert",
  "notify",
  "alert",
  "client.reload",
  "panel.open",
] satisfies (keyof WindowServedCalls)[];

const maxCalls = 10;
const intervalMs = 10_000;

/** Limits how often the background process of a plugin can interrupt the user, so that the window stays usable. */
export class NotificationLimiter {
  readonly #calls = new Map<string, number>();

  checkLimit(pluginId: string, type: string): void {
    if (!interruptingCalls.includes(type)) return;
    const calls = this.#calls.get(pluginId) ?? 0;
    if (calls >= maxCalls) throw new Error("the user is disturbed too often");
    this.#calls.set(pluginId, calls + 1);
    if (calls === 0) setTimeout(() => this.#calls.delete(pluginId), intervalMs);
  }

  /** Resets the limit when the user has used the plugin: what follows is the response to that. */
  reset(pluginId: string): void {
    this.#calls.delete(pluginId);
  }
}
