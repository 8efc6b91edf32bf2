/**
 * The event system of the page's units. `$broadcast` calls all handlers synchronously and returns their result, so
 * events are also used to request data.
 */

/**
 * All events of the page, as signatures of their handlers: `OpenPrivate(uin: number): void`. Units declare the events
 * that they handle with `declare module`.
 */
// biome-ignore lint/suspicious/noEmptyInterface: filled by the units
export interface PageEvents {}

export type EventName = keyof PageEvents;
type Signature<N extends EventName> = PageEvents[N] extends (...args: infer A) => infer R
  ? { args: A; answer: R }
  : never;
export type EventArgs<N extends EventName> = Signature<N>["args"];
type EventAnswer<N extends EventName> = Signature<N>["answer"];
type EventHandler<N extends EventName> = (event: { name: N }, args: EventArgs<N>) => EventAnswer<N>;
type AnyHandler = (event: { name: string }, args: unknown[]) => unknown;
interface Listener {
  run: AnyHandler;
}

class Scope {
  readonly #handlers = new Map<string, Set<Listener>>();

  /** Adds a handler, which is removed when `signal` is aborted. */
  $on<N extends EventName>(name: N, handler: EventHandler<N>, { signal }: { signal?: AbortSignal } = {}): void {
    if (signal?.aborted) return;
    const listeners = this.#handlers.get(name) ?? new Set();
    const listener: Listener = { run: handler as unknown as AnyHandler };
    this.#handlers.set(name, listeners.add(listener));
    signal?.addEventListener("abort", () => listeners.delete(listener), { once: true });
  }

  /** Returns the result of the last handler that returned one. */
  $broadcast<N extends EventName>(name: N, ...args: BroadcastArgs<N>): EventAnswer<N> | undefined {
    let answer: unknown;
    const listeners = this.#handlers.get(name);
    for (const listener of [...(listeners ?? [])]) {
      // An earlier handler may have removed this one.
      if (!listeners?.has(listener)) continue;
      try {
        answer = listener.run({ name }, args[0] ?? []) ?? answer;
      } catch (error) {
        // An error in one handler must not stop the others.
        console.error(`The event "${name}" failed in a handler: ${(error as Error).stack}`);
      }
    }
    return answer as EventAnswer<N> | undefined;
  }

  /** Whether an event has handlers. Controls whose event has none are hidden. */
  $isAnswered(name: EventName): boolean {
    return Boolean(this.#handlers.get(name)?.size);
  }
}

/** `args` may be omitted for events without arguments. */
type BroadcastArgs<N extends EventName> = [] extends EventArgs<N> ? [args?: EventArgs<N>] : [args: EventArgs<N>];

/** Members that units add to the shared root scope, declared with `declare module`. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by the units
export interface RootMembers {}
export type RootScope = Scope & RootMembers;

export const ovComponents = {
  /** The scope shared by all units. */
  root: new Scope() as RootScope,
};
