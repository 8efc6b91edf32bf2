import type { HostOutcome } from "../../client/modules/cmd/bridge.ts";
import type { ClientSettings, ServerEntry } from "../../client/modules/cmd/channelRecords.ts";
import type { HostAnswer, HostArguments, HostCommands, HostMessage } from "../../client/modules/cmd/channels.ts";
import { error, reason } from "../quorlConsole.ts";
import { causeText } from "../textTables.ts";

/**
 * Handlers for the page's commands. A group of handlers is a function that takes the context and returns a table:
 *
 *     export const serverHandlers = (host: HostContext) =>
 *       ({
 *         [CMD.ce_del_server]: (rowId) => DbWork.do.servers.delServer(rowId),
 *       }) satisfies HostHandlers;
 *
 * `hostCMD.ts` combines the groups. If a command has no handler, it doesn't compile.
 *
 * A handler returns the answer or a promise of it. If it throws, the error is logged and the command is refused. Throw
 * `HostRefusal` for one of the host's numbered errors.
 */
export type HostHandlers = {
  [C in keyof HostCommands]?: (...args: HostArguments<C>) => HostAnswer<C> | Promise<HostAnswer<C>>;
};

/** Shared by all groups of handlers. */
export interface HostContext {
  /** The client's settings, complete from the start. Always the same object. */
  readonly settings: ClientSettings;
  /** Saved servers and those found on the network, by list ID. */
  readonly servers: Record<string, ServerEntry>;
  send: SendToPage;
  /** Loads the host's texts in this language and updates the tray menu. */
  setLanguage(language: string): void;
}

export type SendToPage = (...message: HostMessage) => void;

/** One of the host's numbered errors (`errHost`). The parameters are inserted into its text. */
export class HostRefusal extends Error {
  readonly code: number;
  readonly params: unknown[];

  constructor(code: number, params: unknown[] = []) {
    super(`The host refuses with error ${code}: ${params.join(", ")}`);
    this.code = code;
    this.params = params;
  }
}

/** Runs a command from the "ce_CMD" channel. No input from the page can crash the host. */
export async function runHostCommand(
  handlers: HostHandlers,
  message: unknown,
  textOf: (refusal: HostRefusal) => string,
): Promise<HostOutcome> {
  const [code, ...args] = Array.isArray(message) ? (message as unknown[]) : [message];
  try {
    if (!Object.hasOwn(handlers, String(code))) throw new Error(`Unknown CMD: ${String(code)}`);
    // The arguments have the declared types only if the page is correct; handlers throw otherwise.
    const handler = (handlers as Record<string, (...args: unknown[]) => unknown>)[String(code)]!;
    return { answer: await handler(...args) };
  } catch (failure) {
    error(`The command ${String(code)} failed: ${reason(failure)}`);
    if (!(failure instanceof HostRefusal)) return { refused: { code: 0, msg: causeOf(failure), params: [] } };
    return { refused: { code: failure.code, msg: textOf(failure), params: failure.params } };
  }
}

/** Returns the text of the original cause: "disk full" is more useful than the statement that failed because of it. */
const causeOf = (failure: unknown): string =>
  failure instanceof Error && failure.cause ? causeOf(failure.cause) : causeText(failure);
