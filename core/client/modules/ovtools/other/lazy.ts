/** What is needed rarely is loaded when it is first used, so that the start doesn't pay for it. */
import type { EventArgs, EventName, PageEvents, RootScope } from "./ovComponents.ts";

/**
 * Answers a function that passes on what was loaded, at once or as soon as it is there; the uses keep their order. After a
 * failure, of which `failed` hears, the next use tries again.
 */
export function lazyLoad<T>(load: () => Promise<T>, failed?: () => void): (use: (loaded: T) => void) => void {
  let loaded: { it: T } | undefined;
  let isLoading = false;
  let waiting: ((loaded: T) => void)[] = [];

  async function start(): Promise<void> {
    isLoading = true;
    try {
      const it = await load();
      // Uses that come in the middle of these wait for their turn.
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

/** Events that only tell something: who wants an answer can't wait for a script. */
export type NotificationEvent = {
  [N in EventName]: PageEvents[N] extends (...args: never) => infer A ? (A extends void ? N : never) : never;
}[EventName];

export type EventHandlers<N extends NotificationEvent> = { [E in N]: (...args: EventArgs<E>) => void };

/**
 * A unit that the first of these events loads, with which it gets that event and all later ones:
 *
 *     lateUnit(root, ["sc_media_call"], async () => (await import("./calls/index.ts")).createCalls(root));
 */
export function lazyUnit<N extends NotificationEvent>(
  root: RootScope,
  events: readonly N[],
  load: () => Promise<EventHandlers<N>>,
): void {
  const withUnit = lazyLoad(load);
  for (const name of events) root.$on(name, (_event, args) => void withUnit((unit) => unit[name](...args)));
}
