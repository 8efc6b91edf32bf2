import { EventEmitter } from "node:events";

/**
 * Records calls that this shell can't carry out (tray, task bar, power events and others). A test that has started the
 * client with an IPC channel receives every call, and can send orders in return: a click on the tray, a suspend, or the
 * choice in a dialog.
 */
export interface RecordedCall {
  call: string;
  args: unknown[];
}

/** An order from a test. Its name decides which module handles it. */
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

/** Returns methods that only record their calls, for `Object.assign`. */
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
// A client that was started by a test ends with it.
channel?.on("disconnect", () => process.exit(1));
