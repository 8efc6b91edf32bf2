/** Sends commands from the page to the host. */
import type { HostBridge } from "../../cmd/bridge.ts";
import type { HostError } from "../../cmd/channelRecords.ts";
import type { HostAnswer, HostArguments, HostCommand, HostCommands } from "../../cmd/channels.ts";

declare global {
  /** The page's only connection to the host, set by the preload script. */
  var orvaneHost: HostBridge;
}

/** A host command has failed. The message is meant for the user; with a code, it is in the user's language. */
export class HostRefusal extends Error {
  /** One of `CMD.errHost`, or 0 for any other failure. */
  readonly code: number;
  readonly params: unknown[];

  constructor({ code, msg, params }: HostError) {
    super(msg);
    this.code = code;
    this.params = params;
  }
}

/** Sends a command and resolves with its result. Rejects with a `HostRefusal`. */
export async function askHost<C extends keyof HostCommands>(
  code: C,
  ...args: HostArguments<C>
): Promise<HostAnswer<C>> {
  const outcome = await orvaneHost.invoke("ce_CMD", message(code, args));
  if ("refused" in outcome) throw new HostRefusal(outcome.refused);
  return outcome.answer as HostAnswer<C>;
}

/** Sends a command without waiting for its result. Failures are only written to the host's log. */
export function tellHost<C extends keyof HostCommands>(code: C, ...args: HostArguments<C>): void {
  orvaneHost.send("ce_CMD", message(code, args));
}

const message = (code: keyof HostCommands, args: unknown[]) => [code, ...args] as unknown as HostCommand;

/** Resolves with the answer, or with `undefined` if it fails or takes too long. Never rejects. */
export async function within<T>(timeoutMs: number, answer: Promise<T>): Promise<T | undefined> {
  const { promise: timeout, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => reject(new Error("it took too long")), timeoutMs);
  try {
    return await Promise.race([answer, timeout]);
  } catch (failure) {
    console.warn(`Went on without an answer: ${(failure as Error).message}`);
    return undefined;
  } finally {
    clearTimeout(timer);
  }
}
