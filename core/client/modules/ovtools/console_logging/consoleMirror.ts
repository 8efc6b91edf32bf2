/**
 * Copies what the page writes to its console into the host's log, so that both stand side by side, and the errors that
 * nobody caught. Only the first argument of a call is copied: what the log is to tell belongs in there.
 */

/** Four characters each: the host sets them in brackets. */
type Kind = "log " | "err " | "warn";

const delay = 50;
let send: ((kind: Kind, text: string) => void) | undefined;

/** From now on the lines go to the given function. */
export function cLog(sender: typeof send): void {
  send = sender;
}

mirror("log", "log ");
mirror("warn", "warn");
mirror("error", "err ");
// The browser itself writes these to its console.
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
  if (send) setTimeout(send, delay, kind, text);
}

function textOf(value: unknown): string {
  if (typeof value === "string") return value;
  // An error has nothing that JSON would show.
  if (value instanceof Error) return value.stack ?? String(value);
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return "[cLog]: non-serializable object";
  }
}
