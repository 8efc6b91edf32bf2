import { CMD } from "../../../modules/cmd/cmd.ts";
import { serverTimeoutMs } from "../../../modules/cmd/serverTimeout.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { isOfKind } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { ovConst } from "../ovConst.ts";

const { msgMods, msgType } = CMD;

/** Stands for the lowest index of a dialog that holds none. */
export const noIndex = 999_999_999;

/** Whoever missed more than this reads on from the newest page. */
const mostMissed = 200;
/** So many messages fill the window: its reader sees that there are more above. */
const fullWindow = 50;
/** So many numbers a request spans at most where nothing is found. */
const longestPage = 1600;
/** The dialog waits for missed messages, so that takes less than other requests may. */
const shortPatience = 5000;

/** What a timeline needs of its dialog. */
export interface TimelineCallbacks {
  /** Whether a range of older messages includes the lowest one held. */
  readonly overlaps: boolean;
  isShown(): boolean;
  /** Sends the request; its answer comes through `take`. */
  askRange(range: string): void;
  askNewest(count: number): void;
  /** Takes a message that arrived in its turn. */
  receive(message: ChatMessageRecord): void;
  /** Puts a message of an answer at the foot when it was missed, else at the head. */
  place(message: ChatMessageRecord, missed: boolean, keepScroll: boolean): void;
  /** The message shows nothing, but its index is taken. */
  hide(index: number): void;
  /** Takes the messages out of the frame. */
  remove(indexes: number[], all: boolean): void;
  /** An answer has come, and is about to be placed; or none is to be expected. */
  answered(hasCome: boolean): void;
}

/** A page of history that somebody wants to see. */
interface Wish {
  kind: "newest" | "older";
  count: number;
  keepScroll: boolean;
}

interface Request extends Omit<Wish, "kind"> {
  kind: Wish["kind"] | "missed";
  from: number;
  to: number;
  timer?: ReturnType<typeof setTimeout>;
}

/** A message with something missing before it. */
interface Waiting {
  message: ChatMessageRecord;
  /** It came by itself, not with a page. */
  isLive: boolean;
}

/**
 * The messages of one dialog that its frame shows: a stretch without a gap, from `first` to `reach`. It grows by what
 * touches it: pages of history in front, new messages behind. What lies beyond a gap waits until the gap has been fetched.
 *
 * Answers don't tell their request, come late or not at all. So where a message belongs is read from its index alone, and
 * one request at a time is under way: an empty answer must not be taken for that to another question.
 */
export class Timeline {
  readonly #door: TimelineCallbacks;
  readonly #held = new Set<number>();
  /** Those of them that only change others: a reaction, an edit. */
  readonly #changes = new Set<number>();
  #first = noIndex;
  /** -1 while nothing is known of the dialog. */
  #reach = -1;
  /** The newest message that the server has told of. */
  #newest = 0;
  /** Up to here the user has put messages away; they come back when he goes back to them. */
  #putAway = 0;
  readonly #waiting = new Map<number, Waiting>();
  /** Between these two the server has told of all that it has: what seems to be missing there was never a message. */
  #told: [from: number, to: number] = [0, 0];
  #request: Request | undefined;
  /** What to ask for next. */
  #wish: Wish | undefined;
  /** Requests that were given up. Their answers may still come. */
  #overdue = 0;
  #onIdle: (() => void)[] = [];
  /** The newest page has come. */
  #isLoaded = false;
  /** Too much was missed: the newest page is due even where no history is wanted. */
  #isTorn = false;
  /** How far the dialog had come when the session began. */
  #before = -1;

  constructor(door: TimelineCallbacks) {
    this.#door = door;
  }

  has(index: number): boolean {
    return this.#held.has(index);
  }

  /** Whether all that came behind the message `read`, up to the newest one, is in the frame. */
  showsSince(read: number, newest: number): boolean {
    if (read >= newest) return true;
    return this.#reach >= newest && (this.#isLoaded || this.#first <= read + 1);
  }

  /** The lowest index held, or the point below which older messages begin. */
  get first(): number {
    return this.#first;
  }

  /** Counts a message as held. */
  add(index: number): void {
    this.#held.add(index);
    this.#first = Math.min(this.#first, index);
    this.#reach = Math.max(this.#reach, index);
  }

  #hold({ Idx, MsgType }: ChatMessageRecord): void {
    this.add(Idx);
    if (isOfKind(MsgType, "change")) this.#changes.add(Idx);
  }

  #drop(index: number): void {
    this.#held.delete(index);
    this.#changes.delete(index);
  }

  /** A message has arrived: it is taken once, and after all before it. */
  receive(message: ChatMessageRecord): void {
    const isHistory = message.Idx <= this.#putAway || (!this.#isFresh && message.Idx < this.#first);
    if (isHistory || this.has(message.Idx)) return;
    this.#waiting.set(message.Idx, { message, isLive: true });
    this.#goOn();
  }

  /** The dialog has messages up to the index: those that are missing behind what is held are fetched. */
  catchUp(newest: number): void {
    this.#newest = newest;
    this.#goOn();
  }

  /** The dialog comes into view: the first time with its newest page, or without history with what is unread. */
  show(withHistory: boolean, unread = 0): void {
    if (this.#isLoaded) return;
    const page = ovConst.countHistoryMessagesLoad;
    // From now on it counts as read, however short the page is that the user wants.
    const unseen = Math.min(unread, Math.max(page, fullWindow));
    if (withHistory || this.#isTorn) this.loadNewest(Math.max(unseen, page));
    else if (unseen > 0) this.loadNewest(unseen);
  }

  loadNewest(count: number = ovConst.countHistoryMessagesLoad): void {
    if (this.#request?.kind !== "newest") this.#wish = { kind: "newest", count, keepScroll: false };
    this.#goOn();
  }

  loadOlder(keepScroll: boolean): void {
    if (this.#first <= 1) {
      this.#door.answered(false);
    } else if (this.#isFresh) {
      this.loadNewest();
    } else if (!this.#request || this.#request.kind === "missed") {
      this.#wish ??= { kind: "older", count: ovConst.countHistoryMessagesLoad, keepScroll };
      this.#goOn();
    }
  }

  /** Takes a page of history, asked for or not; nothing when the server could not give one. */
  take(messages: ChatMessageRecord[] | undefined): void {
    const all = (messages ?? []).toSorted((a, b) => a.Idx - b.Idx);
    const request = this.#settle(all);
    // A server may send far more than was requested. The rest is loaded when the user scrolls up.
    const sorted = all.slice(-Math.max(request?.count ?? 0, mostMissed) - 1);
    const first = this.#first;
    this.#door.answered(messages !== undefined);
    if (!messages) {
      if (request?.kind === "missed") this.#startOver();
    } else {
      this.#isLoaded ||= request?.kind === "newest";
      if (request?.kind === "missed" && sorted.length) this.#told = boundsOf(sorted);
      if (sorted.length) this.#place(sorted, request);
      // There is nothing where something seemed to be missing, or nothing at all.
      else if (request?.kind === "missed") this.#reach = Math.max(this.#reach, request.to);
      else if (request?.kind === "newest" && this.#isFresh) {
        this.#begin(this.#newest);
        this.#lookFurther(request.count, request.keepScroll);
      }
      // Nothing is left there on the server, unless this was the late answer to another request.
      const isEmpty = !this.#overdue && !sorted.some(({ Idx }) => Idx < first);
      if (request?.kind === "older" && isEmpty && request.to >= first - 1) {
        this.#first = request.from;
        this.#lookFurther(Math.min(request.count * 2, longestPage), request.keepScroll);
      }
    }
    this.#goOn();
  }

  /** A page has brought nothing, so its reader gets the one before. */
  #lookFurther(count: number, keepScroll: boolean): void {
    if (this.#first > 1) this.#wish ??= { kind: "older", count, keepScroll };
  }

  /** Resolves when no answer is waited for any more. */
  async idle(): Promise<void> {
    if (this.#request) await new Promise<void>((resolve) => this.#onIdle.push(resolve));
  }

  /**
   * Takes all messages but the newest `keep` out of the frame. With `forGood` no later look at the dialog brings them back,
   * only the user who goes back to them. `newest` is the dialog's newest message.
   */
  clear(newest: number, keep = 0, forGood = false): void {
    if (forGood && this.#isFresh) this.#begin(Math.max(newest, 0));
    if (!forGood && !this.#held.size) return;
    const held = [...this.#held].sort((a, b) => b - a);
    // A message with hundreds of reactions must not be all that is left.
    this.#first =
      held
        .filter((index) => !this.#changes.has(index))
        .slice(0, keep)
        .at(-1) ?? this.#reach + 1;
    // Nobody has seen those of a dialog that was never opened: they come with its newest page.
    if (forGood || this.#isLoaded) this.#putAway = this.#first - 1;
    const dropped = held.filter((index) => index < this.#first);
    for (const index of dropped) this.#drop(index);
    if (forGood) {
      this.#isLoaded = true;
      this.#isTorn = false;
    }
    this.#door.remove(dropped, forGood);
  }

  /**
   * The connection was lost, or the dialog ends: requests of before stay without an answer. Where no message was seen yet,
   * those behind the last one `received` are missing from now on.
   */
  restart(received = -1): void {
    if (this.#isFresh && received >= 0) this.#begin(received);
    this.#before = this.#reach;
    this.#overdue = 0;
    this.#wish = undefined;
    if (!this.#request) return;
    this.#close(this.#request);
    this.#door.answered(false);
    this.#rest();
  }

  /**
   * Whether the dialog, whose newest message is this one, was longer before the session. Then the server has lost messages,
   * because it broke down or goes on from a copy, and gives their numbers to others.
   */
  wasLonger(newest = noIndex): boolean {
    return newest < this.#before;
  }

  /** Gives up all that is held and known: the dialog is like one that was never opened. */
  forget(): void {
    this.#waiting.clear();
    this.#told = [0, 0];
    this.#newest = 0;
    this.#putAway = 0;
    this.#before = -1;
    this.#empty();
  }

  /** There is nothing yet that a message could follow. */
  get #isFresh(): boolean {
    return this.#reach < 0;
  }

  /** What follows the index is new, what is before it history. */
  #begin(index: number): void {
    this.#reach = index;
    this.#first = index + 1;
  }

  /** Does what is due: takes the messages whose turn has come, and asks for what is missing, then for what is wanted. */
  #goOn(): void {
    const next = this.#takeWaiting();
    const last = next === undefined ? this.#newest : next - 1;
    const missing = this.#isFresh ? 0 : last - this.#reach;
    if (missing > mostMissed) {
      this.#startOver();
    } else if (!this.#request) {
      if (missing > 0) this.#ask({ kind: "missed", count: missing, keepScroll: false }, this.#reach + 1, last);
      else this.#grant();
      this.#rest();
    }
  }

  /** Takes what follows without a gap; the answer is the first message behind the next one. */
  #takeWaiting(): number | undefined {
    for (const index of [...this.#waiting.keys()].sort((a, b) => a - b)) {
      if (this.#isFresh) this.#reach = index - 1;
      const isTold = this.#reach >= this.#told[0] && index <= this.#told[1];
      if (index > this.#reach + 1 && !isTold) return index;
      const waiting = this.#waiting.get(index);
      this.#waiting.delete(index);
      if (!waiting || this.has(index)) continue;
      const { message, isLive } = waiting;
      if (isLive) this.#door.receive(message);
      else if (message.Mod === msgMods.DELETED) this.#door.hide(index);
      else this.#door.place(message, true, false);
      this.#hold(message);
    }
    return undefined;
  }

  #grant(): void {
    const wish = this.#wish;
    this.#wish = undefined;
    if (wish?.kind === "newest") {
      this.#ask(wish, 0, noIndex);
    } else if (wish) {
      const from = Math.max(this.#first - wish.count, 1);
      this.#putAway = Math.min(this.#putAway, from - 1);
      this.#ask(wish, from, this.#door.overlaps ? this.#first : this.#first - 1);
    }
  }

  #ask(what: Omit<Request, "from" | "to">, from: number, to: number): void {
    const session = ovConst.SessionID;
    if (!session) {
      // The next one begins with what is missing.
      this.#door.answered(false);
      return;
    }
    const request: Request = { ...what, from, to };
    request.timer = setTimeout(
      () => {
        // Without a connection nothing can come.
        if (ovConst.SessionID === session) this.#giveUp(request);
      },
      what.kind === "missed" ? shortPatience : serverTimeoutMs,
    );
    this.#request = request;
    if (what.kind === "newest") this.#door.askNewest(what.count);
    else this.#door.askRange(`${from}-${to}`);
  }

  #giveUp(request: Request): void {
    this.#close(request);
    this.#overdue++;
    const isAwaited = request.kind === "newest" && this.#door.isShown();
    if (!isAwaited) this.#door.answered(false);
    if (request.kind === "missed") this.#startOver();
    else if (this.#door.isShown()) this.show(isAwaited);
    this.#goOn();
  }

  /** The request that the page answers. */
  #settle(page: ChatMessageRecord[]): Request | undefined {
    const request = this.#request;
    const [lowest, highest] = boundsOf(page);
    const fits = request && lowest >= request.from && highest <= request.to;
    if (request && (page.length ? fits : !this.#overdue)) {
      this.#close(request);
      return request;
    }
    this.#overdue = Math.max(this.#overdue - 1, 0);
    return undefined;
  }

  #close(request: Request): void {
    clearTimeout(request.timer);
    this.#request = undefined;
  }

  #rest(): void {
    if (!this.#request) for (const resolve of this.#onIdle.splice(0)) resolve();
  }

  /** Puts each message where its index belongs. */
  #place(page: ChatMessageRecord[], request: Request | undefined): void {
    const [lowest, highest] = boundsOf(page);
    if (!this.#isFresh && lowest - this.#reach > mostMissed) this.#empty();
    const first = this.#first;
    // Where indexes are missing on the server, only the range that was asked for tells that the page touches the rest.
    const end = request?.kind === "older" ? request.to : highest;
    const isInFront = this.#isFresh || end >= first - 1;
    const history: ChatMessageRecord[] = [];
    let hidden = 0;
    for (const message of page) {
      const { Idx, Mod, MsgType } = message;
      if (this.has(Idx) || Idx <= this.#putAway) continue;
      if (Idx >= first) {
        if (!this.#waiting.has(Idx)) this.#waiting.set(Idx, { message, isLive: false });
      } else if (!isInFront) {
        // An answer that nobody waits for any more.
      } else if (Mod === msgMods.DELETED || MsgType === msgType.ADM_DELETE_MESSAGE || MsgType === msgType.REACTION) {
        // History comes with its changes made.
        hidden++;
        this.#door.hide(Idx);
        this.#hold(message);
      } else {
        history.push(message);
      }
    }
    for (const message of history.reverse()) {
      this.#door.place(message, false, request?.keepScroll ?? false);
      this.#hold(message);
    }
    // A page that shows next to nothing leaves the reader where he was.
    if (request && this.#first < first && hidden >= request.count / 3) this.loadOlder(request.keepScroll);
  }

  /** Gives up what is held, since what follows it can't be had. */
  #startOver(): void {
    this.#empty();
    if (this.#door.isShown()) this.loadNewest();
    else this.#goOn();
  }

  #empty(): void {
    const dropped = [...this.#held];
    this.#held.clear();
    this.#changes.clear();
    this.#first = noIndex;
    this.#reach = -1;
    this.#isLoaded = false;
    this.#isTorn = true;
    if (dropped.length) this.#door.remove(dropped, true);
  }
}

/** The lowest and the highest index of a sorted page. */
function boundsOf(page: ChatMessageRecord[]): [lowest: number, highest: number] {
  return [page[0]?.Idx ?? 0, page.at(-1)?.Idx ?? 0];
}
