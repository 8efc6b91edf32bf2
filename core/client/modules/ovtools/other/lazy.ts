/** Loads rarely used modules on first use, to keep the start of the page fast. */
import type { EventArgs, EventName, PageEvents, RootScope } from "./ovComponents.ts";

/**
 * Returns a function that calls `use` with the loaded module, at once or after loading it. Calls keep their order. If
 * loading fails, `failed` is called and the next use retries.
 */
export function lazyLoad<T>(load: () => Promise<T>, failed?: () => void): (use: (loaded: T) => void) => void {
  let loaded: { it: T } | undefined;
  let isLoading = false;
  let waiting: ((loaded: T) => void)[] = [];

  async function start(): Promise<void> {
    isLoading = true;
    try {
      const it = await load();
      // Calls added by these functions must also wait for their turn.
      for (let use = waiting.shift(); use; use = waiting.shift()) {
        try {
          use(it);
        } catch (error) {
          console.error(`What was loaded late failed: ${(error as Error).stack}`);
        }
      }
      loaded = { it };
    } catch (error) {
      console.error(`A part of the page could not be loaded: ${(error as Error).stack}`);
      waiting = [];
      failed?.();
    }
    isLoading = false;
  }

  return (use) => {
    if (loaded) return use(loaded.it);
    waiting.push(use);
    if (!isLoading) void start();
  };
}

/** Events without a return value. Others can't be handled lazily, because the sender needs the result at once. */
export type NotificationEvent = {
  [N in EventName]: PageEvents[N] extends (...args: never) => infer A ? (A extends void ? N : never) : never;
}[EventName];

export type EventHandlers<N extends NotificationEvent> = { [E in N]: (...args: EventArgs<E>) => void };

/**
 * Loads a unit when the first of the given events occurs, and passes this and all later events to it:
 *
 *     lazyUnit(root, ["sc_media_call"], async () => (await import("./calls/index.ts")).createCalls(root));
 */
export function lazyUnit<N extends NotificationEvent>(
  root: RootScope,
  events: readonly N[],
  load: () => Promise<EventHandlers<N>>,
): void {
  const withUnit = lazyLoad(load);
  for (const name of events) root.$on(name, (_event, args) => void withUnit((unit) => unit[name](...args)));
}
