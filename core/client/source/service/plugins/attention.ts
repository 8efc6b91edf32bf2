const mostAtOnce = 10;
const pause = 10_000;

/**
 * Lets a plugin call for the user's attention, or change what he is writing, only so often: nobody can work in a window
 * that is full of messages.
 */
export class Attention {
  readonly #calls = new Map<string, number>();

  demand(pluginId: string): void {
    const calls = this.#calls.get(pluginId) ?? 0;
    if (calls >= mostAtOnce) throw new Error("the user is disturbed too often");
    this.#calls.set(pluginId, calls + 1);
    if (calls === 0) setTimeout(() => this.#calls.delete(pluginId), pause);
  }
}
