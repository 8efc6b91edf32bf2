import type { ClientCommandCode, CMD, LocalCommandCode } from "../../cmd/cmd.ts";

/** An argument of a server command. Callers convert objects to JSON. */
export type CommandArgument = string | number | boolean;

/** As the first element of a command, covers the window with the interface lock until the response arrives. */
type LockMarker = "lockInterface";

export type ServerRequestCode = ClientCommandCode | LocalCommandCode | typeof CMD.ns_check_invite;

/** The type of the server's response, by the code of the request. Extended by the module that reads the responses. */
// biome-ignore lint/suspicious/noEmptyInterface: filled there
export interface ServerAnswers {}

type ServerAnswer<C> = C extends keyof ServerAnswers ? ServerAnswers[C] : unknown;

/**
 * Relate a response to its request. Responses have no request ID, so these are needed where several requests with the
 * same code can be in flight.
 */
export interface AnswerMarks {
  /** `cs_media_conf_join`: the ID of the conference. */
  confUID?: number;
  /** `cs_create_txt_channel`: the name of the new conference. */
  confName?: string;
  /** `cs_get_private_info`, `cs_get_uin_info`: the person. */
  uin?: number;
  /** `cs_create_token`: purpose and type of the token. */
  tokenWhere?: string;
  tokenType?: number;
  /** A text that the response repeats: the ID of a history request, or the hash of a file. */
  echo?: string;
}

/** A callback that waits for the response to a request. */
export interface AnswerCallback<T> extends AnswerMarks {
  (answer: T): void;
  /** Set when the caller has stopped waiting. The callback is then skipped. */
  cancelled?: boolean;
}

/** A server command: optional lock marker, code, session ID, arguments. */
type ServerCommand =
  | [code: ServerRequestCode, ...args: CommandArgument[]]
  | [lock: LockMarker, code: ServerRequestCode, ...args: CommandArgument[]];

/** Sends a server command. If the last element is a callback, it receives the response. */
export interface SendCommand {
  <C extends ServerRequestCode>(command: [C, ...CommandArgument[], AnswerCallback<ServerAnswer<C>>]): void;
  <C extends ServerRequestCode>(command: [LockMarker, C, ...CommandArgument[], AnswerCallback<ServerAnswer<C>>]): void;
  (command: ServerCommand): void;
}
