/** What the user has sent and the server has not yet sent back, and how the two are found to be the same. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { readTextModify } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { wireDate } from "../../../modules/ovtools/ovService/base/dates.ts";
import { type Body, contentOf, originalIndex } from "./bodies.ts";

/** How a text was sent: as a message of its own, as an answer to one, or in the place of one. */
export interface Manner {
  reply?: number | undefined;
  edit?: number | undefined;
}

/** The message of another dialog that the server copies into this one. */
export interface Forwarded {
  /** Where it stands: "UIN-12", "UID-3". */
  from: string;
  index: number;
  /** What was forwarded to the user may keep the index that it had at its author's. */
  original: number;
  /** To how many dialogs it goes. */
  targets: number;
}

export interface SentMessage extends Manner {
  /** "UIN-12", "UID-3". */
  dialog: string;
  /** Of a change, the new text of the message that it names. */
  body: Body;
  /** What was typed for it. A file or a place was not typed: it can't come back into the hands that sent it. */
  text?: string | undefined;
  /** What was typed is the comment to it. */
  forwarded?: Forwarded | undefined;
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
const earliest = -3000;
const latest = 5000;

const { DELETED, MODIFIED } = CMD.msgMods;
const { FORWARD, TEXT_MODIFY } = CMD.msgType;

export class SentMessages {
  list: readonly SentMessage[] = [];

  add(sent: SentMessage): void {
    this.list = [...this.list, sent];
  }

  remove(...sent: SentMessage[]): void {
    this.list = this.list.filter((other) => !sent.includes(other));
  }

  /** What came back before this time stays where it is. */
  forgetOld(time: number): void {
    this.list = this.list.filter((sent) => !sent.isBack || sent.time > time);
  }

  /** Another user logs in. */
  forget(): void {
    this.list = [];
  }

  /** Those that are awaited. */
  onTheWay(dialog?: string): SentMessage[] {
    return this.list.filter((sent) => !isGivenUp(sent) && (dialog === undefined || sent.dialog === dialog));
  }

  /**
   * A message of the user's own has arrived: it confirms one of the sent ones at most, which is taken off. Equal texts are
   * told apart by their number alone, so it doesn't matter which of them it is.
   */
  confirm(dialog: string, message: ChatMessageRecord, session: string): SentMessage | undefined {
    return (
      this.#confirm(dialog, message, (sent) => isSame(sent, message) && !this.#isTwice(sent), session) ??
      this.#confirmFiltered(dialog, message)
    );
  }

  /** The same message was forwarded here twice: the comment tells which one has arrived. That is a message of its own. */
  #isTwice({ dialog, body, forwarded }: SentMessage): boolean {
    const isCopy = (other: SentMessage) => other.dialog === dialog && other.forwarded?.original === forwarded?.original;
    return forwarded !== undefined && body.Msg !== "" && this.list.filter(isCopy).length > 1;
  }

  /** Takes off what stands in the server's history. Answers those still awaited that don't: they did not arrive. */
  compare(dialog: string, asked: readonly SentMessage[], history: readonly ChatMessageRecord[]): SentMessage[] {
    const isOlder = ({ after }: SentMessage, { Idx }: ChatMessageRecord) => Idx <= after;
    const hasComment = (sent: SentMessage) =>
      !this.#isTwice(sent) || history.some((message) => sameText(contentOf(message), sent.body.Msg));
    for (const message of history) {
      const fits = (sent: SentMessage) => !isOlder(sent, message) && isSame(sent, message) && hasComment(sent);
      this.#confirm(dialog, message, fits);
    }
    // What was deleted or changed meanwhile is known by its time and type.
    for (const message of history) {
      this.#confirmFiltered(dialog, message);
      const isChanged = message.Mod === DELETED || (message.Mod === MODIFIED && message.MsgType !== TEXT_MODIFY);
      const fits = (sent: SentMessage) =>
        asked.includes(sent) &&
        !isGivenUp(sent) &&
        !sent.edit &&
        !isOlder(sent, message) &&
        isOfSameMoment(sent, message);
      if (isChanged) this.#confirm(dialog, message, fits);
    }
    for (const sent of asked) {
      const target = sent.edit && history.find(({ Idx }) => Idx === sent.edit);
      if (target && target.Mod !== DELETED && sameText(target.Msg, sent.body.Msg)) this.remove(sent);
    }
    return this.onTheWay(dialog).filter((sent) => asked.includes(sent));
  }

  /** Where it may be several, it is none: a text that is there twice does less harm than one that is gone. */
  #confirmFiltered(dialog: string, message: ChatMessageRecord): SentMessage | undefined {
    const { Idx } = message;
    const fits = (sent: SentMessage) =>
      sent.dialog === dialog && sent.after < Idx && !sent.others?.includes(Idx) && isFiltered(sent, message);
    return this.list.filter(fits).length === 1 ? this.#confirm(dialog, message, fits) : undefined;
  }

  #confirm(
    dialog: string,
    message: ChatMessageRecord,
    fits: (sent: SentMessage) => boolean,
    session?: string,
  ): SentMessage | undefined {
    const { Idx } = message;
    const inDialog = this.list.filter((sent) => sent.dialog === dialog && !sent.others?.includes(Idx));
    const fitting = inDialog.filter(fits).sort((a, b) => rank(a, session) - rank(b, session));
    const [found] = fitting;
    if (!found) return undefined;
    this.remove(found);
    for (const sent of inDialog) if (sent !== found) sent.others = [...(sent.others ?? []), Idx];
    return found;
  }
}

/** It is in the user's hands, and may still arrive. */
export const isGivenUp = ({ isBack, isRefused }: SentMessage): boolean => Boolean(isBack || isRefused);

/** The likeliest first: what was sent on this line, then what was sent before, then what was already given up. */
function rank(sent: SentMessage, current?: string): number {
  return isGivenUp(sent) ? 2 : sent.session === current || current === undefined ? 0 : 1;
}

function isSame({ edit, body, forwarded }: SentMessage, message: ChatMessageRecord, same = sameText): boolean {
  if (forwarded) {
    const { index, original } = forwarded;
    return message.MsgType === FORWARD && [index, original].includes(originalIndex(message));
  }
  if (message.MsgType !== TEXT_MODIFY) return !edit && same(contentOf(message), contentOf(body));
  const change = edit ? readTextModify(message.Msg) : null;
  return change !== null && change.Idx === edit && same(change.MsgNew, body.Msg);
}

function isOfSameMoment(sent: SentMessage, message: ChatMessageRecord): boolean {
  return message.MsgType === sent.body.MsgType && isOfSameTime(sent, message);
}

function isOfSameTime({ time }: SentMessage, { dt }: ChatMessageRecord): boolean {
  const passed = wireDate(dt, false).getTime() - time;
  return passed > earliest && passed < latest;
}

/** A server may strike words out of what somebody writes. */
function isFiltered(sent: SentMessage, message: ChatMessageRecord): boolean {
  const isWritten = sent.text !== undefined && !sent.forwarded;
  return isWritten && isOfSameTime(sent, message) && isSame(sent, message, isRest);
}

/** The words that were left stand in the text in their order, and are not just a few of them. */
function isRest(rest: string, text: string): boolean {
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
function sameText(a: string, b: string): boolean {
  return a.split(/\s+/).join(" ").trim() === b.split(/\s+/).join(" ").trim();
}
