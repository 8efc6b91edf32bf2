import { EventEmitter } from "node:events";

/**
 * What this shell can't do on a desktop (tray, task bar, power events, ...) it writes down here. A test that started
 * the client with an IPC channel gets every call as it happens, and can answer with an order: a click on the tray, a
 * suspend, the choice in a dialog.
 */
export interface RecordedCall {
  call: string;
  args: unknown[];
}

/** An order of a test; its name says which module takes it. */
export interface Order {
  order: string;
  args: unknown[];
}

const orders = new EventEmitter();
const channel = process.send ? process : undefined;

export const isTested = channel !== undefined;

export function record(call: string, ...args: unknown[]): void {
  if (!channel?.connected) return;
  const plain = JSON.stringify({ call, args }, (_key, value) => (typeof value === "function" ? "function" : value));
  channel.send?.(JSON.parse(plain));
}

/** Methods that only write down that they were called, for `Object.assign`. */
export function recorded<Name extends string>(owner: string, names: readonly Name[]) {
  const method =
    (name: Name) =>
    (...args: unknown[]) =>
      record(`${owner}.${name}`, ...args);
  return Object.fromEntries(names.map((name) => [name, method(name)])) as Record<Name, (...args: unknown[]) => void>;
}

export function onOrder(name: string, carryOut: (...args: never[]) => unknown): void {
  orders.on(name, (...args) => carryOut(...(args as never[])));
}

channel?.on("message", (message: Order) => {
  if (!orders.emit(message.order, ...message.args)) record("unknown order", message.order);
});
channel?.channel?.unref();
// A client that a test started ends with it.
channel?.on("disconnect", () => process.exit(1));
