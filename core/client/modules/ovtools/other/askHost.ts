/** The ways to give the host a command, from anywhere in the page. */
import type { HostBridge } from "../../cmd/bridge.ts";
import type { HostError } from "../../cmd/channelRecords.ts";
import type { HostAnswer, HostArguments, HostCommand, HostCommands } from "../../cmd/channels.ts";

declare global {
  /** The page's only way out, from the preload script. */
  var orvaneHost: HostBridge;
}

/** The host has not done what it was asked for. The message is for the user; a numbered one is in his language. */
export class HostRefusal extends Error {
  /** One of `CMD.errHost`, 0 for any other failure. */
  readonly code: number;
  readonly params: unknown[];

  constructor({ code, msg, params }: HostError) {
    super(msg);
    this.code = code;
    this.params = params;
  }
}

/** Sends a command and waits until the host has done it. Fails with a `HostRefusal`. */
export async function askHost<C extends keyof HostCommands>(
  code: C,
  ...args: HostArguments<C>
): Promise<HostAnswer<C>> {
  const outcome = await orvaneHost.invoke("ce_CMD", message(code, args));
  if ("refused" in outcome) throw new HostRefusal(outcome.refused);
  return outcome.answer as HostAnswer<C>;
}

/** Sends a command whose end nobody waits for. The host's log tells what failed. */
export function tellHost<C extends keyof HostCommands>(code: C, ...args: HostArguments<C>): void {
  orvaneHost.send("ce_CMD", message(code, args));
}

const message = (code: keyof HostCommands, args: unknown[]) => [code, ...args] as unknown as HostCommand;

/** The answer, or nothing when it is refused or takes too long: what must go on, goes on. */
export async function within<T>(milliseconds: number, answer: Promise<T>): Promise<T | undefined> {
  const { promise: tooLate, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => reject(new Error("it took too long")), milliseconds);
  try {
    return await Promise.race([answer, tooLate]);
  } catch (failure) {
    console.warn(`Went on without an answer: ${(failure as Error).message}`);
    return undefined;
  } finally {
    clearTimeout(timer);
  }
}
