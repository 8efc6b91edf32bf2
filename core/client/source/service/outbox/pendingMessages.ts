/**
 * The messages that the server has not acknowledged yet, and how its echo is matched to them. The protocol has no
 * message IDs of the client's own, so messages are matched by content, index and time.
 */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { readTextModify } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { wireDate } from "../../../modules/ovtools/ovService/base/dates.ts";
import { contentOf, type OutgoingBody, originalIndex } from "./outgoingBody.ts";

/** The message that a text replies to, or the one that it edits. */
export interface MessageRelation {
  reply?: number | undefined;
  edit?: number | undefined;
}

/** A message that the server copies from another dialog. */
export interface ForwardRequest {
  /** The dialog of the message: "UIN-12", "UID-3". */
  from: string;
  index: number;
  /** The index in the dialog in which it was written: a message that was itself forwarded may keep that. */
  original: number;
  /** The number of dialogs that it is forwarded to. */
  targets: number;
}

export interface PendingMessage extends MessageRelation {
  /** "UIN-12", "UID-3". */
  dialog: string;
  /** Of an edit, the new text. */
  body: OutgoingBody;
  /** What the user has typed. Undefined for a file or a location, which can't return to a draft. */
  text?: string | undefined;
  /** Set for a forwarded message, whose `text` is the comment. */
  forwarded?: ForwardRequest | undefined;
  /** The session in which it was sent or last checked. Empty while it waits for a connection. */
  session: string;
  /** When it was sent, in milliseconds of the server's clock. */
  time: number;
  /** The newest index of the dialog when it was sent: its own will be higher. */
  after: number;
  /** Indexes of messages that were matched to other pending ones. */
  others?: number[];
  /** The text has returned to the draft. It may still be delivered late. */
  isBack?: boolean;
  /** The server has refused a message that wasn't typed, and the user is offered to resend it. */
  isRefused?: boolean;
}

/**
 * How far the server's time of a message may differ from when it was sent. Both are rounded to seconds. The window is
 * narrow because a user who loses the connection may soon write the same in another client.
 */
const minClockDifferenceMs = -3000;
const maxClockDifferenceMs = 5000;

const { DELETED, MODIFIED } = CMD.msgMods;
const { FORWARD, TEXT_MODIFY } = CMD.msgType;

export class PendingMessages {
  list: readonly PendingMessage[] = [];

  add(sent: PendingMessage): void {
    this.list = [...this.list, sent];
  }

  remove(...sent: PendingMessage[]): void {
    this.list = this.list.filter((other) => !sent.includes(other));
  }

  /** Forgets the returned messages that were sent before this time. Their texts stay in the draft. */
  dropReturnedBefore(time: number): void {
    this.list = this.list.filter((sent) => !sent.isBack || sent.time > time);
  }

  /** Called when another user logs in. */
  clear(): void {
    this.list = [];
  }

  /** The messages that have neither been acknowledged, returned nor refused. */
  inFlight(dialog?: string): PendingMessage[] {
    return this.list.filter((sent) => !isGivenUp(sent) && (dialog === undefined || sent.dialog === dialog));
  }

  /**
   * Removes and returns the pending message that an incoming one of the user's own acknowledges. Of several with the
   * same text any will do, because only their index tells them apart.
   */
  acknowledge(dialog: string, message: ChatMessageRecord, session: string): PendingMessage | undefined {
    return (
      this.#takeBestMatch(
        dialog,
        message,
        (sent) => isSameMessage(sent, message) && !this.#isForwardedTwice(sent),
        session,
      ) ?? this.#takeCensoredMatch(dialog, message)
    );
  }

  /**
   * Whether the same message was forwarded to the dialog twice. Then only the comment, which arrives as a message of
   * its own, tells which of the two was delivered.
   */
  #isForwardedTwice({ dialog, body, forwarded }: PendingMessage): boolean {
    const isCopy = (other: PendingMessage) =>
      other.dialog === dialog && other.forwarded?.original === forwarded?.original;
    return forwarded !== undefined && body.Msg !== "" && this.list.filter(isCopy).length > 1;
  }

  /**
   * Removes what the server's history contains. Returns the messages of `unresolved` that it lacks: they were not
   * delivered.
   */
  reconcile(
    dialog: string,
    unresolved: readonly PendingMessage[],
    history: readonly ChatMessageRecord[],
  ): PendingMessage[] {
    const isOlder = ({ after }: PendingMessage, { Idx }: ChatMessageRecord) => Idx <= after;
    const hasComment = (sent: PendingMessage) =>
      !this.#isForwardedTwice(sent) || history.some((message) => isSameText(contentOf(message), sent.body.Msg));
    for (const message of history) {
      const isMatch = (sent: PendingMessage) =>
        !isOlder(sent, message) && isSameMessage(sent, message) && hasComment(sent);
      this.#takeBestMatch(dialog, message, isMatch);
    }
    // Messages that were deleted or edited in the meantime are recognised by their time and type.
    for (const message of history) {
      this.#takeCensoredMatch(dialog, message);
      const isChanged = message.Mod === DELETED || (message.Mod === MODIFIED && message.MsgType !== TEXT_MODIFY);
      const isMatch = (sent: PendingMessage) =>
        unresolved.includes(sent) &&
        !isGivenUp(sent) &&
        !sent.edit &&
        !isOlder(sent, message) &&
        isSameTypeAndTime(sent, message);
      if (isChanged) this.#takeBestMatch(dialog, message, isMatch);
    }
    for (const sent of unresolved) {
      const target = sent.edit && history.find(({ Idx }) => Idx === sent.edit);
      if (target && target.Mod !== DELETED && isSameText(target.Msg, sent.body.Msg)) this.remove(sent);
    }
    return this.inFlight(dialog).filter((sent) => unresolved.includes(sent));
  }

  /** Takes a match only if there is exactly one. If in doubt, a duplicate text is better than a lost one. */
  #takeCensoredMatch(dialog: string, message: ChatMessageRecord): PendingMessage | undefined {
    const { Idx } = message;
    const isMatch = (sent: PendingMessage) =>
      sent.dialog === dialog && sent.after < Idx && !sent.others?.includes(Idx) && isCensoredCopy(sent, message);
    return this.list.filter(isMatch).length === 1 ? this.#takeBestMatch(dialog, message, isMatch) : undefined;
  }

  #takeBestMatch(
    dialog: string,
    message: ChatMessageRecord,
    isMatch: (sent: PendingMessage) => boolean,
    session?: string,
  ): PendingMessage | undefined {
    const { Idx } = message;
    const inDialog = this.list.filter((sent) => sent.dialog === dialog && !sent.others?.includes(Idx));
    const matches = inDialog.filter(isMatch).sort((a, b) => matchOrder(a, session) - matchOrder(b, session));
    const [found] = matches;
    if (!found) return undefined;
    this.remove(found);
    for (const sent of inDialog) if (sent !== found) sent.others = [...(sent.others ?? []), Idx];
    return found;
  }
}

/** Returned to the user or refused, but may still be delivered late. */
export const isGivenUp = ({ isBack, isRefused }: PendingMessage): boolean => Boolean(isBack || isRefused);

/** Prefers messages of the current session, then those of earlier ones, then those already given up. */
function matchOrder(sent: PendingMessage, current?: string): number {
  return isGivenUp(sent) ? 2 : sent.session === current || current === undefined ? 0 : 1;
}

function isSameMessage(
  { edit, body, forwarded }: PendingMessage,
  message: ChatMessageRecord,
  same = isSameText,
): boolean {
  if (forwarded) {
    const { index, original } = forwarded;
    return message.MsgType === FORWARD && [index, original].includes(originalIndex(message));
  }
  if (message.MsgType !== TEXT_MODIFY) return !edit && same(contentOf(message), contentOf(body));
  const change = edit ? readTextModify(message.Msg) : null;
  return change !== null && change.Idx === edit && same(change.MsgNew, body.Msg);
}

function isSameTypeAndTime(sent: PendingMessage, message: ChatMessageRecord): boolean {
  return message.MsgType === sent.body.MsgType && isSameTime(sent, message);
}

function isSameTime({ time }: PendingMessage, { dt }: ChatMessageRecord): boolean {
  const passed = wireDate(dt, false).getTime() - time;
  return passed > minClockDifferenceMs && passed < maxClockDifferenceMs;
}

/** Whether the message may be a typed one from which the server has removed forbidden words. */
function isCensoredCopy(sent: PendingMessage, message: ChatMessageRecord): boolean {
  const isWritten = sent.text !== undefined && !sent.forwarded;
  return isWritten && isSameTime(sent, message) && isSameMessage(sent, message, isCensoredText);
}

/** Whether the remaining words appear in the text in the same order, and make up at least half of it. */
function isCensoredText(rest: string, text: string): boolean {
  let at = 0;
  const words = rest.match(/[\p{L}\p{N}]+/gu) ?? [];
  const isInOrder = words.every((word) => {
    const found = text.indexOf(word, at);
    at = found + word.length;
    return found >= 0;
  });
  // An emoji that the user has sent from another client has neither words nor asterisks. It would match any short text.
  return /[\p{L}\p{N}*]/u.test(rest) && isInOrder && rest.length * 2 >= text.length;
}

/** Ignores differences in whitespace: the server may change line ends and spaces. */
function isSameText(a: string, b: string): boolean {
  return a.split(/\s+/).join(" ").trim() === b.split(/\s+/).join(" ").trim();
}
