import type { ClientSettings, ServerEntry } from "../../client/modules/cmd/channelRecords.ts";
import type { HostAnswer, HostCommands, HostMessage, HostMessages } from "../../client/modules/cmd/channels.ts";
import { acknowledged, announcedReplies, hostReplies } from "../../client/modules/cmd/channels.ts";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { error, messageOf, reason } from "../quorlConsole.ts";

/**
 * How the page's commands are answered. A group of handlers is a function that takes the context and returns a table:
 *
 *     export const serverHandlers = (host: HostContext): HostHandlers => ({
 *       [CMD.ce_del_server]: ([rowId]) => DbWork.do.servers.delServer(rowId),
 *     });
 *
 * A handler returns the data of its command's reply, and the frame sends it; commands without a reply of their own are
 * acknowledged when the handler has ended. A refusal of the host's numbered kind is thrown as `HostRefusal`. Whatever
 * else a handler throws is logged, and told to the page when it waits for an answer.
 */
export type HostHandlers = { [C in keyof HostCommands]?: HostHandler<C> };
export type HostHandler<C extends keyof HostCommands> = (args: HostCommands[C]) => Outcome<HostAnswer<C>>;
type Outcome<T> = T extends undefined ? void | Promise<void> : T | Promise<T>;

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
    super(`The host refuses with error ${code}`);
    this.code = code;
    this.params = params;
  }
}

const replies: Partial<Record<string, keyof HostMessages>> = { ...hostReplies, ...announcedReplies };

/** Runs what arrives on "ce_CMD". Nothing that the page sends can end the host. */
export async function runHostCommand(
  handlers: HostHandlers,
  message: unknown,
  send: SendToPage,
  textOf: (refusal: HostRefusal) => string,
): Promise<void> {
  const [code, ...args] = Array.isArray(message) ? (message as unknown[]) : [message];
  // The table says what each handler takes; what a page really sent shows only when the handler runs.
  const handler = Object.hasOwn(handlers, String(code))
    ? (handlers as Record<string, (args: unknown[]) => unknown>)[String(code)]
    : undefined;
  if (!handler) return error(`Unknown CMD: ${String(code)}`);
  const Cmd = code as keyof HostCommands;
  const reply = replies[Cmd];
  try {
    const answer = await handler(args);
    if (reply) (send as (code: string, data: unknown) => void)(reply, answer);
    else if (acknowledged.has(Cmd)) send(CMD.ec_complete_command, { Cmd });
  } catch (failure) {
    if (failure instanceof HostRefusal) {
      send(CMD.ec_error, { code: failure.code, msg: textOf(failure), params: failure.params, Cmd });
      return;
    }
    error(`The command ${Cmd} failed: ${reason(failure)}`);
    if (reply || acknowledged.has(Cmd)) send(CMD.ec_error, { code: 0, msg: causeOf(failure), params: [], Cmd });
  }
}

/** The text of what began a failure: people learn more from a full disk than from the statement that met it. */
const causeOf = (failure: unknown): string =>
  failure instanceof Error && failure.cause ? causeOf(failure.cause) : messageOf(failure);
