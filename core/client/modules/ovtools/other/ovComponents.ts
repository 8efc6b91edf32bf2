/**
 * The page's units talk through events. A broadcast runs every handler of its name at once and hands back what the
 * handler answered, so questions are broadcasts too.
 */

/**
 * Every event of the page, as the signature of its handler: `OpenPrivate(uin: number): void`. A unit adds the events it
 * answers beside its own code, with `declare module`; a name without a signature does not compile.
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

  /** What comes and goes, such as a call or a transfer, gives a signal: its handler is taken off when that is aborted. */
  $on<N extends EventName>(name: N, handler: EventHandler<N>, { signal }: { signal?: AbortSignal } = {}): void {
    if (signal?.aborted) return;
    const listeners = this.#handlers.get(name) ?? new Set();
    const listener: Listener = { run: handler as unknown as AnyHandler };
    this.#handlers.set(name, listeners.add(listener));
    signal?.addEventListener("abort", () => listeners.delete(listener), { once: true });
  }

  /** The answer is that of the last handler that gave one. */
  $broadcast<N extends EventName>(name: N, ...args: BroadcastArgs<N>): EventAnswer<N> | undefined {
    let answer: unknown;
    const listeners = this.#handlers.get(name);
    for (const listener of [...(listeners ?? [])]) {
      // One before it may have taken it off.
      if (!listeners?.has(listener)) continue;
      try {
        answer = listener.run({ name }, args[0] ?? []) ?? answer;
      } catch (error) {
        // One broken view must not keep the others from hearing of the event.
        console.error(`The event "${name}" failed in a handler: ${(error as Error).stack}`);
      }
    }
    return answer as EventAnswer<N> | undefined;
  }

  /** Whether any unit answers the event. A control that would reach nobody is not shown. */
  $isAnswered(name: EventName): boolean {
    return Boolean(this.#handlers.get(name)?.size);
  }
}

/** An event without arguments needs no list; one with arguments must bring them. */
type BroadcastArgs<N extends EventName> = [] extends EventArgs<N> ? [args?: EventArgs<N>] : [args: EventArgs<N>];

/** What units put on the one root scope for all others; each adds its members beside its code, with `declare module`. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by the units
export interface RootMembers {}
export type RootScope = Scope & RootMembers;

export const ovComponents = {
  /** The one scope that every unit shares. */
  root: new Scope() as RootScope,
};
