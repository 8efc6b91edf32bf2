/** What the user has sent and the server has not yet sent back, and how the two are found to be the same. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { readTextModify } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { wireDate } from "../../../modules/ovtools/ovService/base/dates.ts";
import { contentOf, type OutgoingBody, originalIndex } from "./outgoingBody.ts";

/** How a text was sent: as a message of its own, as an answer to one, or in the place of one. */
export interface MessageRelation {
  reply?: number | undefined;
  edit?: number | undefined;
}

/** The message of another dialog that the server copies into this one. */
export interface ForwardRequest {
  /** Where it stands: "UIN-12", "UID-3". */
  from: string;
  index: number;
  /** What was forwarded to the user may keep the index that it had at its author's. */
  original: number;
  /** To how many dialogs it goes. */
  targets: number;
}

export interface PendingMessage extends MessageRelation {
  /** "UIN-12", "UID-3". */
  dialog: string;
  /** Of a change, the new text of the message that it names. */
  body: OutgoingBody;
  /** What was typed for it. A file or a place was not typed: it can't come back into the hands that sent it. */
  text?: string | undefined;
  /** What was typed is the comment to it. */
  forwarded?: ForwardRequest | undefined;
  /** The session in which it was sent, or in which the server was last asked about it; empty while it waits for one. */
  session: string;
  /** In the server's time, in milliseconds. */
  time: number;
  /** The newest message of the dialog at that moment: its own index is higher. */
  after: number;
  /** Messages that it can't be, since they were found to be others. */
  others?: number[];
  /** Its text stands in the input again. It may still arrive, on a line that was given up. */
  isBack?: boolean;
  /** Nobody typed it, and the server has not taken it: the user is offered to send it again. */
  isRefused?: boolean;
}

/**
 * How far the server's time of a message may lie from that of its sending. Both are known to the second. Nobody writes with
 * two clients at once, but soon after one of them has lost its line he may go on with the other.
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

  /** What came back before this time stays where it is. */
  dropReturnedBefore(time: number): void {
    this.list = this.list.filter((sent) => !sent.isBack || sent.time > time);
  }

  /** Another user logs in. */
  clear(): void {
    this.list = [];
  }

  /** Those that are awaited. */
  inFlight(dialog?: string): PendingMessage[] {
    return this.list.filter((sent) => !isGivenUp(sent) && (dialog === undefined || sent.dialog === dialog));
  }

  /**
   * A message of the user's own has arrived: it confirms one of the sent ones at most, which is taken off. Equal texts are
   * told apart by their number alone, so it doesn't matter which of them it is.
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

  /** The same message was forwarded here twice: the comment tells which one has arrived. That is a message of its own. */
  #isForwardedTwice({ dialog, body, forwarded }: PendingMessage): boolean {
    const isCopy = (other: PendingMessage) =>
      other.dialog === dialog && other.forwarded?.original === forwarded?.original;
    return forwarded !== undefined && body.Msg !== "" && this.list.filter(isCopy).length > 1;
  }

  /** Takes off what stands in the server's history. Answers those still awaited that don't: they did not arrive. */
  reconcile(dialog: string, asked: readonly PendingMessage[], history: readonly ChatMessageRecord[]): PendingMessage[] {
    const isOlder = ({ after }: PendingMessage, { Idx }: ChatMessageRecord) => Idx <= after;
    const hasComment = (sent: PendingMessage) =>
      !this.#isForwardedTwice(sent) || history.some((message) => isSameText(contentOf(message), sent.body.Msg));
    for (const message of history) {
      const fits = (sent: PendingMessage) =>
        !isOlder(sent, message) && isSameMessage(sent, message) && hasComment(sent);
      this.#takeBestMatch(dialog, message, fits);
    }
    // What was deleted or changed meanwhile is known by its time and type.
    for (const message of history) {
      this.#takeCensoredMatch(dialog, message);
      const isChanged = message.Mod === DELETED || (message.Mod === MODIFIED && message.MsgType !== TEXT_MODIFY);
      const fits = (sent: PendingMessage) =>
        asked.includes(sent) &&
        !isGivenUp(sent) &&
        !sent.edit &&
        !isOlder(sent, message) &&
        isSameTypeAndTime(sent, message);
      if (isChanged) this.#takeBestMatch(dialog, message, fits);
    }
    for (const sent of asked) {
      const target = sent.edit && history.find(({ Idx }) => Idx === sent.edit);
      if (target && target.Mod !== DELETED && isSameText(target.Msg, sent.body.Msg)) this.remove(sent);
    }
    return this.inFlight(dialog).filter((sent) => asked.includes(sent));
  }

  /** Where it may be several, it is none: a text that is there twice does less harm than one that is gone. */
  #takeCensoredMatch(dialog: string, message: ChatMessageRecord): PendingMessage | undefined {
    const { Idx } = message;
    const fits = (sent: PendingMessage) =>
      sent.dialog === dialog && sent.after < Idx && !sent.others?.includes(Idx) && isCensoredCopy(sent, message);
    return this.list.filter(fits).length === 1 ? this.#takeBestMatch(dialog, message, fits) : undefined;
  }

  #takeBestMatch(
    dialog: string,
    message: ChatMessageRecord,
    fits: (sent: PendingMessage) => boolean,
    session?: string,
  ): PendingMessage | undefined {
    const { Idx } = message;
    const inDialog = this.list.filter((sent) => sent.dialog === dialog && !sent.others?.includes(Idx));
    const fitting = inDialog.filter(fits).sort((a, b) => matchOrder(a, session) - matchOrder(b, session));
    const [found] = fitting;
    if (!found) return undefined;
    this.remove(found);
    for (const sent of inDialog) if (sent !== found) sent.others = [...(sent.others ?? []), Idx];
    return found;
  }
}

/** It is in the user's hands, and may still arrive. */
export const isGivenUp = ({ isBack, isRefused }: PendingMessage): boolean => Boolean(isBack || isRefused);

/** The likeliest first: what was sent on this line, then what was sent before, then what was already given up. */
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

/** A server may strike words out of what somebody writes. */
function isCensoredCopy(sent: PendingMessage, message: ChatMessageRecord): boolean {
  const isWritten = sent.text !== undefined && !sent.forwarded;
  return isWritten && isSameTime(sent, message) && isSameMessage(sent, message, isCensoredText);
}

/** The words that were left stand in the text in their order, and are not just a few of them. */
function isCensoredText(rest: string, text: string): boolean {
  let at = 0;
  const words = rest.match(/[\p{L}\p{N}]+/gu) ?? [];
  const isInOrder = words.every((word) => {
    const found = text.indexOf(word, at);
    at = found + word.length;
    return found >= 0;
  });
  return isInOrder && rest.length * 2 >= text.length;
}

/** Line ends change on the way, and so may blanks. */
function isSameText(a: string, b: string): boolean {
  return a.split(/\s+/).join(" ").trim() === b.split(/\s+/).join(" ").trim();
}
