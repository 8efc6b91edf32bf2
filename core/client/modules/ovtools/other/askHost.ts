/** Typed ways to give the host a command from anywhere in the page. */
import type { HostAnswer, HostCommands } from "../../cmd/channels.ts";
import { ovComponents } from "./ovComponents.ts";

declare module "./ovComponents.ts" {
  interface PageEvents {
    /** A host command: its code, its arguments and, last, the function that takes the answer. */
    sendCMDToHost(code: keyof HostCommands, ...args: unknown[]): void;
  }
}

/** Sends a command that needs no answer. */
export function tellHost<C extends keyof HostCommands>(code: C, ...args: HostCommands[C]): void {
  ovComponents.root.$broadcast("sendCMDToHost", [code, ...args]);
}

/** Sends a command that the host answers or acknowledges. */
export function askHost<C extends keyof HostCommands>(code: C, ...args: HostCommands[C]): Promise<HostAnswer<C>> {
  return new Promise((resolve) => {
    ovComponents.root.$broadcast("sendCMDToHost", [code, ...args, resolve]);
  });
}

/** The answer, or nothing when it takes too long: what must go on, goes on. */
export function within<T>(milliseconds: number, answer: Promise<T>): Promise<T | undefined> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(resolve, milliseconds, undefined);
    answer.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
