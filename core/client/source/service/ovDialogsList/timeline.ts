import { CMD } from "../../../modules/cmd/cmd.ts";
import { serverTimeoutMs } from "../../../modules/cmd/serverTimeout.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { isOfKind } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { ovConst } from "../ovConst.ts";

const { msgMods, msgType } = CMD;

/** The lowest index of an empty dialog. */
export const noIndex = 999_999_999;

/** With more missed messages, the dialog starts again from its newest page. */
const maxMissedMessages = 200;
/** The number of messages that certainly fill the window. */
const fullWindowMessages = 50;
/** The largest range of a single request. */
const maxPageRange = 1600;
/** Shorter than usual, because new messages wait until the missed ones have arrived. */
const missedTimeoutMs = 5000;

/** What a timeline needs from its dialog. */
export interface TimelineCallbacks {
  /** Whether requests for older messages include the lowest loaded one. */
  readonly overlaps: boolean;
  isShown(): boolean;
  /** Sends the request. The response arrives through `take`. */
  requestRange(range: string): void;
  requestNewest(count: number): void;
  /** Adds a new message. Called in order. */
  receive(message: ChatMessageRecord): void;
  /** Adds a message of the history: at the end if it was missed, otherwise at the top. */
  place(message: ChatMessageRecord, missed: boolean, keepScroll: boolean): void;
  /** Records an index whose message isn't visible. */
  hide(index: number): void;
  /** Removes messages from the window. */
  remove(indexes: number[], all: boolean): void;
  /** Called before a response is added, or when none is to be expected. */
  answered(hasResponse: boolean): void;
}

/** A requested page of history. */
interface PageRequest {
  kind: "newest" | "older";
  count: number;
  keepScroll: boolean;
}

interface Request extends Omit<PageRequest, "kind"> {
  kind: PageRequest["kind"] | "missed";
  from: number;
  to: number;
  timer?: ReturnType<typeof setTimeout>;
}

/** A message that waits until the gap before it is filled. */
interface QueuedMessage {
  message: ChatMessageRecord;
  /** Whether it is a new message, not part of a page. */
  isLive: boolean;
}

/**
 * The loaded messages of one dialog, without gaps, from `first` to `last`. Older pages are added in front, new messages
 * at the end. A message behind a gap waits until the missing ones have been fetched.
 *
 * Responses don't name their request, and may be late or missing. So the position of a message depends on its index
 * alone, and only one request is in flight: an empty response could belong to any.
 */
export class Timeline {
  readonly #callbacks: TimelineCallbacks;
  readonly #loaded = new Set<number>();
  /** Loaded messages that only change others, such as reactions and edits. */
  readonly #loadedChanges = new Set<number>();
  #first = noIndex;
  /** -1 while nothing is known of the dialog. */
  #last = -1;
  /** The newest index that the server has reported. */
  #newestOnServer = 0;
  /** The user has cleared the messages up to this index. They return when the user scrolls back to them. */
  #clearedUpTo = 0;
  readonly #queued = new Map<number, QueuedMessage>();
  /** The server has sent all messages of this range, so indexes missing in it don't exist. */
  #completeRange: [from: number, to: number] = [0, 0];
  #pending: Request | undefined;
  /** The next page to request. */
  #nextPage: PageRequest | undefined;
  /** The number of requests that have timed out. Their responses may still arrive. */
  #timedOutRequests = 0;
  #onIdle: (() => void)[] = [];
  /** Whether the newest page is loaded. */
  #isLoaded = false;
  /** Too many messages were missed. The newest page is loaded even if the user has disabled the history. */
  #mustReload = false;
  /** The last index when the session began. */
  #lastBeforeSession = -1;

  constructor(callbacks: TimelineCallbacks) {
    this.#callbacks = callbacks;
  }

  has(index: number): boolean {
    return this.#loaded.has(index);
  }

  /** Whether all messages after `read`, up to `newest`, are loaded. */
  showsSince(read: number, newest: number): boolean {
    if (read >= newest) return true;
    return this.#last >= newest && (this.#isLoaded || this.#first <= read + 1);
  }

  /** The lowest loaded index. In an empty timeline, older messages are those below it. */
  get first(): number {
    return this.#first;
  }

  /** Records a message as loaded. */
  add(index: number): void {
    this.#loaded.add(index);
    this.#first = Math.min(this.#first, index);
    this.#last = Math.max(this.#last, index);
  }

  #addMessage({ Idx, MsgType }: ChatMessageRecord): void {
    this.add(Idx);
    if (isOfKind(MsgType, "change")) this.#loadedChanges.add(Idx);
  }

  #removeIndex(index: number): void {
    this.#loaded.delete(index);
    this.#loadedChanges.delete(index);
  }

  /** Adds a new message once, after all messages before it. */
  receive(message: ChatMessageRecord): void {
    const isHistory = message.Idx <= this.#clearedUpTo || (!this.#isFresh && message.Idx < this.#first);
    if (isHistory || this.has(message.Idx)) return;
    this.#queued.set(message.Idx, { message, isLive: true });
    this.#advance();
  }

  /** Called when the dialog is known to have messages up to this index. Fetches the missing ones. */
  catchUp(newest: number): void {
    this.#newestOnServer = newest;
    this.#advance();
  }

  /**
   * Called when the dialog is opened. Loads its newest page the first time, or without history only the unread
   * messages.
   */
  show(withHistory: boolean, unread = 0): void {
    if (this.#isLoaded) return;
    const page = ovConst.countHistoryMessagesLoad;
    // The dialog counts as read from now on, so unread messages are loaded even beyond the user's page size.
    const unseen = Math.min(unread, Math.max(page, fullWindowMessages));
    if (withHistory || this.#mustReload) this.loadNewest(Math.max(unseen, page));
    else if (unseen > 0) this.loadNewest(unseen);
  }

  loadNewest(count: number = ovConst.countHistoryMessagesLoad): void {
    if (this.#pending?.kind !== "newest") this.#nextPage = { kind: "newest", count, keepScroll: false };
    this.#advance();
  }

  loadOlder(keepScroll: boolean): void {
    if (this.#first <= 1) {
      this.#callbacks.answered(false);
    } else if (this.#isFresh) {
      this.loadNewest();
    } else if (!this.#pending || this.#pending.kind === "missed") {
      this.#nextPage ??= { kind: "older", count: ovConst.countHistoryMessagesLoad, keepScroll };
      this.#advance();
    }
  }

  /** Adds a page of history, requested or not. Undefined means that the server has refused the request. */
  take(messages: ChatMessageRecord[] | undefined): void {
    const all = (messages ?? []).toSorted((a, b) => a.Idx - b.Idx);
    const request = this.#takeRequestOf(all);
    // A server may send far more than was requested. The rest is loaded when the user scrolls up.
    const sorted = all.slice(-Math.max(request?.count ?? 0, maxMissedMessages) - 1);
    const first = this.#first;
    this.#callbacks.answered(messages !== undefined);
    if (!messages) {
      if (request?.kind === "missed") this.#restartFromNewest();
    } else {
      this.#isLoaded ||= request?.kind === "newest";
      if (request?.kind === "missed" && sorted.length) this.#completeRange = boundsOf(sorted);
      if (sorted.length) this.#addPage(sorted, request);
      // The missing indexes don't exist on the server, or the dialog has no messages at all.
      else if (request?.kind === "missed") this.#last = Math.max(this.#last, request.to);
      else if (request?.kind === "newest" && this.#isFresh) {
        this.#startAfter(this.#newestOnServer);
        this.#loadBefore(request.count, request.keepScroll);
      }
      // The requested range has no messages, unless this is the late response to an earlier request.
      const isEmpty = !this.#timedOutRequests && !sorted.some(({ Idx }) => Idx < first);
      if (request?.kind === "older" && isEmpty && request.to >= first - 1) {
        this.#first = request.from;
        this.#loadBefore(Math.min(request.count * 2, maxPageRange), request.keepScroll);
      }
    }
    this.#advance();
  }

  /** Continues with the next older page after an empty one. */
  #loadBefore(count: number, keepScroll: boolean): void {
    if (this.#first > 1) this.#nextPage ??= { kind: "older", count, keepScroll };
  }

  /** Resolves when no request is pending. */
  async idle(): Promise<void> {
    if (this.#pending) await new Promise<void>((resolve) => this.#onIdle.push(resolve));
  }

  /**
   * Removes all but the newest `keep` messages from the window. With `forGood` they only return when the user scrolls
   * back to them, not when the dialog is opened again. `newest` is the dialog's newest index.
   */
  clear(newest: number, keep = 0, forGood = false): void {
    if (forGood && this.#isFresh) this.#startAfter(Math.max(newest, 0));
    if (!forGood && !this.#loaded.size) return;
    const indexes = [...this.#loaded].sort((a, b) => b - a);
    // Reactions and edits don't count towards `keep`: a message may have hundreds.
    this.#first =
      indexes
        .filter((index) => !this.#loadedChanges.has(index))
        .slice(0, keep)
        .at(-1) ?? this.#last + 1;
    // If the dialog was never opened, its first page still includes them.
    if (forGood || this.#isLoaded) this.#clearedUpTo = this.#first - 1;
    const dropped = indexes.filter((index) => index < this.#first);
    for (const index of dropped) this.#removeIndex(index);
    if (forGood) {
      this.#isLoaded = true;
      this.#mustReload = false;
    }
    this.#callbacks.remove(dropped, forGood);
  }

  /**
   * Called when the connection is lost or the dialog is closed. Pending requests won't be answered. In a dialog without
   * loaded messages, those after `received` count as missed.
   */
  restart(received = -1): void {
    if (this.#isFresh && received >= 0) this.#startAfter(received);
    this.#lastBeforeSession = this.#last;
    this.#timedOutRequests = 0;
    this.#nextPage = undefined;
    if (!this.#pending) return;
    this.#close(this.#pending);
    this.#callbacks.answered(false);
    this.#resolveIdle();
  }

  /**
   * Whether the dialog had a higher index before this session. Then the server has lost messages, for example by
   * restoring a backup, and reuses their indexes.
   */
  wasLonger(newest = noIndex): boolean {
    return newest < this.#lastBeforeSession;
  }

  /** Frees all messages, as if the dialog had never been opened. */
  forget(): void {
    this.#queued.clear();
    this.#completeRange = [0, 0];
    this.#newestOnServer = 0;
    this.#clearedUpTo = 0;
    this.#lastBeforeSession = -1;
    this.#dropLoaded();
  }

  /** Whether nothing is known of the dialog yet. */
  get #isFresh(): boolean {
    return this.#last < 0;
  }

  /** Messages after the index are new, earlier ones are history. */
  #startAfter(index: number): void {
    this.#last = index;
    this.#first = index + 1;
  }

  /** Adds queued messages without a gap before them, then requests missing ones, then the next page. */
  #advance(): void {
    const next = this.#addQueued();
    const last = next === undefined ? this.#newestOnServer : next - 1;
    const missing = this.#isFresh ? 0 : last - this.#last;
    if (missing > maxMissedMessages) {
      this.#restartFromNewest();
    } else if (!this.#pending) {
      if (missing > 0) this.#sendRequest({ kind: "missed", count: missing, keepScroll: false }, this.#last + 1, last);
      else this.#requestNextPage();
      this.#resolveIdle();
    }
  }

  /** Adds queued messages up to the next gap. Returns the index of the first message behind it. */
  #addQueued(): number | undefined {
    for (const index of [...this.#queued.keys()].sort((a, b) => a - b)) {
      if (this.#isFresh) this.#last = index - 1;
      const isComplete = this.#last >= this.#completeRange[0] && index <= this.#completeRange[1];
      if (index > this.#last + 1 && !isComplete) return index;
      const waiting = this.#queued.get(index);
      this.#queued.delete(index);
      if (!waiting || this.has(index)) continue;
      const { message, isLive } = waiting;
      if (isLive) this.#callbacks.receive(message);
      else if (message.Mod === msgMods.DELETED) this.#callbacks.hide(index);
      else this.#callbacks.place(message, true, false);
      this.#addMessage(message);
    }
    return undefined;
  }

  #requestNextPage(): void {
    const page = this.#nextPage;
    this.#nextPage = undefined;
    if (page?.kind === "newest") {
      this.#sendRequest(page, 0, noIndex);
    } else if (page) {
      const from = Math.max(this.#first - page.count, 1);
      this.#clearedUpTo = Math.min(this.#clearedUpTo, from - 1);
      this.#sendRequest(page, from, this.#callbacks.overlaps ? this.#first : this.#first - 1);
    }
  }

  #sendRequest(page: Omit<Request, "from" | "to">, from: number, to: number): void {
    const session = ovConst.SessionID;
    if (!session) {
      // The next session begins by fetching the missing messages.
      this.#callbacks.answered(false);
      return;
    }
    const request: Request = { ...page, from, to };
    request.timer = setTimeout(
      () => {
        // Without a connection the reconnect repeats the request.
        if (ovConst.SessionID === session) this.#onTimeout(request);
      },
      page.kind === "missed" ? missedTimeoutMs : serverTimeoutMs,
    );
    this.#pending = request;
    if (page.kind === "newest") this.#callbacks.requestNewest(page.count);
    else this.#callbacks.requestRange(`${from}-${to}`);
  }

  #onTimeout(request: Request): void {
    this.#close(request);
    this.#timedOutRequests++;
    const isAwaited = request.kind === "newest" && this.#callbacks.isShown();
    if (!isAwaited) this.#callbacks.answered(false);
    if (request.kind === "missed") this.#restartFromNewest();
    else if (this.#callbacks.isShown()) this.show(isAwaited);
    this.#advance();
  }

  /** Returns the request that the page answers, or undefined for a late response. */
  #takeRequestOf(page: ChatMessageRecord[]): Request | undefined {
    const request = this.#pending;
    const [lowest, highest] = boundsOf(page);
    const isInRange = request && lowest >= request.from && highest <= request.to;
    if (request && (page.length ? isInRange : !this.#timedOutRequests)) {
      this.#close(request);
      return request;
    }
    this.#timedOutRequests = Math.max(this.#timedOutRequests - 1, 0);
    return undefined;
  }

  #close(request: Request): void {
    clearTimeout(request.timer);
    this.#pending = undefined;
  }

  #resolveIdle(): void {
    if (!this.#pending) for (const resolve of this.#onIdle.splice(0)) resolve();
  }

  /** Adds each message of a page at its position. */
  #addPage(page: ChatMessageRecord[], request: Request | undefined): void {
    const [lowest, highest] = boundsOf(page);
    if (!this.#isFresh && lowest - this.#last > maxMissedMessages) this.#dropLoaded();
    const first = this.#first;
    // If indexes are missing on the server, only the requested range shows that the page is adjacent to the loaded
    // messages.
    const end = request?.kind === "older" ? request.to : highest;
    const isInFront = this.#isFresh || end >= first - 1;
    const history: ChatMessageRecord[] = [];
    let hidden = 0;
    for (const message of page) {
      const { Idx, Mod, MsgType } = message;
      if (this.has(Idx) || Idx <= this.#clearedUpTo) continue;
      if (Idx >= first) {
        if (!this.#queued.has(Idx)) this.#queued.set(Idx, { message, isLive: false });
      } else if (!isInFront) {
        // A late response that isn't adjacent to the loaded messages.
      } else if (Mod === msgMods.DELETED || MsgType === msgType.REACTION) {
        // The messages of the history already include these changes.
        hidden++;
        this.#callbacks.hide(Idx);
        this.#addMessage(message);
      } else {
        // The history doesn't include deletions for this user only.
        if (MsgType === msgType.ADM_DELETE_MESSAGE) hidden++;
        history.push(message);
      }
    }
    for (const message of history.reverse()) {
      this.#callbacks.place(message, false, request?.keepScroll ?? false);
      this.#addMessage(message);
    }
    // Few messages of the page are visible, so the next one is loaded at once.
    if (request && this.#first < first && hidden >= request.count / 3) this.loadOlder(request.keepScroll);
  }

  /** Drops the loaded messages, because the gap after them can't be filled. */
  #restartFromNewest(): void {
    this.#dropLoaded();
    if (this.#callbacks.isShown()) this.loadNewest();
    else this.#advance();
  }

  #dropLoaded(): void {
    const dropped = [...this.#loaded];
    this.#loaded.clear();
    this.#loadedChanges.clear();
    this.#first = noIndex;
    this.#last = -1;
    this.#isLoaded = false;
    this.#mustReload = true;
    if (dropped.length) this.#callbacks.remove(dropped, true);
  }
}

/** Returns the lowest and the highest index of a sorted page. */
function boundsOf(page: ChatMessageRecord[]): [lowest: number, highest: number] {
  return [page[0]?.Idx ?? 0, page.at(-1)?.Idx ?? 0];
}
