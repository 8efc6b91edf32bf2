/**
 * Copies the page's console output and uncaught errors to the host's log, so that one log shows the events of page and
 * host in order. Only the first argument of a call is copied.
 */

/** Always four characters, so that the lines of the log align. */
type Kind = "log " | "err " | "warn";

const delayMs = 50;
let send: ((kind: Kind, text: string) => void) | undefined;

/** Sets the function that receives the copied lines. */
export function cLog(sender: typeof send): void {
  send = sender;
}

mirror("log", "log ");
mirror("warn", "warn");
mirror("error", "err ");
// The browser logs uncaught errors without calling `console.error`.
addEventListener("error", ({ error }) => error && copy("err ", `Uncaught: ${textOf(error)}`));
addEventListener("unhandledrejection", ({ reason }) => copy("err ", `Uncaught in a promise: ${textOf(reason)}`));

function mirror(method: "log" | "warn" | "error", kind: Kind): void {
  const native = console[method];
  console[method] = (...data: unknown[]) => {
    native.apply(console, data);
    const text = textOf(data[0]);
    copy(kind, method === "error" ? `${text}\n${new Error().stack}` : text);
  };
}

function copy(kind: Kind, text: string): void {
  if (send) setTimeout(send, delayMs, kind, text);
}

function textOf(value: unknown): string {
  if (typeof value === "string") return value;
  // `JSON.stringify` returns "{}" for an error.
  if (value instanceof Error) return value.stack ?? String(value);
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return "[cLog]: non-serializable object";
  }
}
