type Truthy<T> = Exclude<T, undefined | null | false | 0 | "">;

/**
 * Waits until `condition` returns a truthy value, and returns it. `what` completes the error message "Waited in vain
 * for …". A function is called only then, and can add the present state.
 */
export async function until<T>(
  what: string | (() => string),
  condition: () => T | Promise<T>,
  timeoutMs = 60_000,
): Promise<Truthy<Awaited<T>>> {
  const end = performance.now() + timeoutMs;
  for (;;) {
    const result = await condition();
    if (result) return result as Truthy<Awaited<T>>;
    if (performance.now() > end) throw new Error(`Waited in vain for ${typeof what === "string" ? what : what()}`);
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
}
