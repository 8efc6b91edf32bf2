import type { msgType } from "../../cmd/enums.ts";
import { ovService } from "../ovService/ovServices.ts";

export type MessageType = (typeof msgType)[keyof typeof msgType];

/**
 * A message of a private dialog or conference, as the conversation view gets it from the dialogs model. The format of
 * `Msg` depends on `MsgType`. The object is shared, not copied.
 */
export interface ChatMessageRecord {
  /** Increasing number within the dialog. Edits, deletions, reactions and replies refer to it. */
  Idx: number;
  Msg: string;
  /** Replaces `Msg` in some comments. */
  Text?: string;
  MsgType: MessageType;
  /** One of `msgMods`. */
  Mod?: number;
  /** Author and recipient of a private message. */
  UINFrom?: number;
  UINTo?: number;
  /** Author of a conference message. */
  UIN?: number;
  /** The conference. Missing in private messages. */
  UID?: number;
  /** Display name of the author. */
  Nick?: string;
  /** Local time, "dd.mm.yyyy.hh.nn.ss.zzz". */
  dt: string;
  /** Server time in UTC. In private messages, local time like `dt`. */
  dtUTC?: string;
  Reactions?: Reactions;
  /** Presence of the author and the recipient. */
  StateFrom?: number;
  StateTo?: number;
  Sex?: number;
  /** Whether to notify the user of this new conference. */
  showNotify?: boolean;
  /** The version of the server's list of private dialogs that includes this message. */
  DlgIdx?: number;

  /** The message comes from a page of history: it is added at the top, without a notification. */
  History?: boolean;
  /** Like `History`: the message is added at the top, without its effects. */
  UpSync?: boolean;
  /** Set by the history search: the end of its frame at which the message is added. */
  __historyPlace?: "head" | "foot";
  noScrollDown?: boolean;
  noNotify?: boolean;
  /** Suppresses both counters and notifications. */
  noUpdateCounter?: boolean;
  noBlink?: boolean;
}

/** Notices and older records have their author in `UIN`, as conference messages do. */
type People = Pick<ChatMessageRecord, "UINFrom" | "UINTo" | "UIN">;

export function authorOf({ UINFrom, UIN }: People): number {
  return UINFrom ?? UIN ?? 0;
}

/** Returns the other participant of a private dialog. */
export function partnerOf(message: People): number {
  const author = authorOf(message);
  return ovService.IM(author) ? (message.UINTo ?? author) : author;
}

/** Returns the ID of a message's dialog, such as "UIN-12" or "UID-3". */
export function dialogOf(message: People & Pick<ChatMessageRecord, "UID">): string {
  return message.UID === undefined ? `UIN-${partnerOf(message)}` : `UID-${message.UID}`;
}

/** `Total` has each reaction with its number of users ("1F44D-3"), `Details` the reaction of each user ("1F44D-"). */
export interface Reactions {
  Total: string[];
  Details?: Record<string, string>;
}
