import type { msgType } from "../../cmd/enums.ts";
import { ovService } from "../ovService/ovServices.ts";

export type MessageType = (typeof msgType)[keyof typeof msgType];

/**
 * A message of a private dialog or of a conference, as the models of the dialogs hand it to the conversation view. How
 * `Msg` is read depends on `MsgType`. The same object goes from hand to hand.
 */
export interface ChatMessageRecord {
  /** Rising number within its dialog: edits, deletions, reactions and replies name their message by it. */
  Idx: number;
  Msg: string;
  /** Stands in for `Msg` in some comments. */
  Text?: string;
  MsgType: MessageType;
  /** One of `msgMods`. */
  Mod?: number;
  /** Author and addressee of a private message. */
  UINFrom?: number;
  UINTo?: number;
  /** Author of a conference message. */
  UIN?: number;
  /** The conference; private messages have none. */
  UID?: number;
  /** Display name of the author. */
  Nick?: string;
  /** Local time, "dd.mm.yyyy.hh.nn.ss.zzz". */
  dt: string;
  /** The server's time in UTC; in a private message the local time again. */
  dtUTC?: string;
  Reactions?: Reactions;
  StateFrom?: number;
  StateTo?: number;
  Sex?: number;
  /** A new conference that the user is to hear of. */
  showNotify?: boolean;
  /** The version that the server's list of private dialogs has with this message. */
  DlgIdx?: number;

  /** From a page of history: it goes to the head of the frame and nobody is told of it. */
  History?: boolean;
  UpSync?: boolean;
  __historyPlace?: "head" | "foot";
  noScrollDown?: boolean;
  noNotify?: boolean;
  /** Neither counters nor notifications. */
  noUpdateCounter?: boolean;
  noBlink?: boolean;
}

/** Notices and older records name their author as those of a conference do. */
type People = Pick<ChatMessageRecord, "UINFrom" | "UINTo" | "UIN">;

export function authorOf({ UINFrom, UIN }: People): number {
  return UINFrom ?? UIN ?? 0;
}

/** The other side of a private dialog. */
export function partnerOf(message: People): number {
  const author = authorOf(message);
  return ovService.IM(author) ? (message.UINTo ?? author) : author;
}

/** The dialog of a message: "UIN-12", "UID-3". */
export function dialogOf(message: People & Pick<ChatMessageRecord, "UID">): string {
  return message.UID === undefined ? `UIN-${partnerOf(message)}` : `UID-${message.UID}`;
}

/** Who reacted how: the codes with their number of users ("1F44D-3"), and each user's own ("1F44D-"). */
export interface Reactions {
  Total: string[];
  Details?: Record<string, string>;
}
