import type { ClientCommandCode, CMD, LocalCommandCode } from "../../cmd/cmd.ts";

/** What can stand in a server command; structured values travel as JSON texts. */
export type CommandArgument = string | number | boolean;

/** Opens a command that covers the window with the interface lock until its answer has come. */
type LockMarker = "lockInterface";

export type ServerRequestCode = ClientCommandCode | LocalCommandCode | typeof CMD.ns_check_invite;

/** What the server answers to a request, by the request's code; the table of the server's messages fills it. */
// biome-ignore lint/suspicious/noEmptyInterface: filled there
export interface ServerAnswers {}

type ServerAnswer<C> = C extends keyof ServerAnswers ? ServerAnswers[C] : unknown;

/** Answers carry no request id; where several requests of one code can be under way at once, these say which is whose. */
export interface AnswerMarks {
  /** `cs_media_conf_join`: the conference it waits for. */
  confUID?: number;
  /** `cs_create_txt_channel`: the name of the new conference. */
  confName?: string;
  /** `cs_get_private_info`, `cs_get_uin_info`: the person. */
  uin?: number;
  /** `cs_create_token`: the place and the type of the token it waits for. */
  tokenWhere?: string;
  tokenType?: number;
  /** The text that its answer brings back: the mark of a question for a history, the hash of a file. */
  echo?: string;
}

/** A callback that waits for its answer. */
export interface AnswerCallback<T> extends AnswerMarks {
  (answer: T): void;
  /** Nobody waits any more; the next answer passes it by. */
  cancelled?: boolean;
}

/** A server command: an optional lock marker, the code, the session id, the arguments. */
type ServerCommand =
  | [code: ServerRequestCode, ...args: CommandArgument[]]
  | [lock: LockMarker, code: ServerRequestCode, ...args: CommandArgument[]];

/** The road of server commands; the last element of the array may take the answer. */
export interface SendCommand {
  <C extends ServerRequestCode>(command: [C, ...CommandArgument[], AnswerCallback<ServerAnswer<C>>]): void;
  <C extends ServerRequestCode>(command: [LockMarker, C, ...CommandArgument[], AnswerCallback<ServerAnswer<C>>]): void;
  (command: ServerCommand): void;
}
