import type { HostOutcome } from "../../client/modules/cmd/bridge.ts";
import type { ClientSettings, ServerEntry } from "../../client/modules/cmd/channelRecords.ts";
import type { HostAnswer, HostArguments, HostCommands, HostMessage } from "../../client/modules/cmd/channels.ts";
import { error, reason } from "../quorlConsole.ts";
import { causeText } from "../textTables.ts";

/**
 * How the page's commands are answered. A group of handlers is a function that takes the context and returns a table:
 *
 *     export const serverHandlers = (host: HostContext) =>
 *       ({
 *         [CMD.ce_del_server]: (rowId) => DbWork.do.servers.delServer(rowId),
 *       }) satisfies HostHandlers;
 *
 * `hostCMD.ts` puts the groups together; a command that none of them answers does not compile.
 *
 * A handler returns what the page is answered, at once or later. What it throws is logged, and refuses the command; a
 * refusal of the host's numbered kind is thrown as `HostRefusal`.
 */
export type HostHandlers = {
  [C in keyof HostCommands]?: (...args: HostArguments<C>) => HostAnswer<C> | Promise<HostAnswer<C>>;
};

/** What the groups share. */
export interface HostContext {
  /** The settings record, complete from the start. It stays the same object. */
  readonly settings: ClientSettings;
  /** The listed servers by list id, saved ones and those found on the network. */
  readonly servers: Record<string, ServerEntry>;
  send: SendToPage;
  /** Loads the host's own texts and shows the tray menu in them. */
  setLanguage(language: string): void;
}

export type SendToPage = (...message: HostMessage) => void;

/** One of the host's numbered errors (`errHost`); the text of the number is filled with the parameters. */
export class HostRefusal extends Error {
  readonly code: number;
  readonly params: unknown[];

  constructor(code: number, params: unknown[] = []) {
    super(`The host refuses with error ${code}: ${params.join(", ")}`);
    this.code = code;
    this.params = params;
  }
}

/** Runs a message of "ce_CMD". Nothing that the page sends can end the host. */
export async function runHostCommand(
  handlers: HostHandlers,
  message: unknown,
  textOf: (refusal: HostRefusal) => string,
): Promise<HostOutcome> {
  const [code, ...args] = Array.isArray(message) ? (message as unknown[]) : [message];
  try {
    if (!Object.hasOwn(handlers, String(code))) throw new Error(`Unknown CMD: ${String(code)}`);
    // The table says what each handler takes; what a page really sent shows only when the handler runs.
    const handler = (handlers as Record<string, (...args: unknown[]) => unknown>)[String(code)]!;
    return { answer: await handler(...args) };
  } catch (failure) {
    error(`The command ${String(code)} failed: ${reason(failure)}`);
    if (!(failure instanceof HostRefusal)) return { refused: { code: 0, msg: causeOf(failure), params: [] } };
    return { refused: { code: failure.code, msg: textOf(failure), params: failure.params } };
  }
}

/** The text of what began a failure: people learn more from a full disk than from the statement that met it. */
const causeOf = (failure: unknown): string =>
  failure instanceof Error && failure.cause ? causeOf(failure.cause) : causeText(failure);
