import { CMD } from "../../../modules/cmd/cmd.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { ovConst } from "../ovConst.ts";

const { msgMods, msgType } = CMD;

/** Stands for the lowest index of a dialog that holds none. */
export const noIndex = 999_999_999;

/** Whoever missed more than this reads on from the newest page. */
const mostMissed = 200;
/** Later than this an answer is not waited for; what waits for missed messages waits less. */
const patience = 15_000;
const shortPatience = 5000;

/** What a timeline needs of its dialog. */
export interface TimelineDoor {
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
  /** An answer has come, or none is to be expected. */
  answered(): void;
}

interface Page {
  kind: "newest" | "older" | "missed";
  from: number;
  to: number;
  keepScroll: boolean;
  generation: number;
  timer?: ReturnType<typeof setTimeout>;
}

/**
 * The messages of one dialog that its frame shows: a stretch without a gap, which history continues in front and new
 * messages continue behind. When something is missing before a new message, because the connection was lost in between,
 * the message waits until the missing ones have been fetched. Answers tell neither their request nor come for certain:
 * what becomes of a message depends on its own index alone.
 */
export class Timeline {
  readonly #door: TimelineDoor;
  readonly #held = new Set<number>();
  #first = noIndex;
  /** Nothing up to here is missing; 0 before the first message. */
  #reach = 0;
  /** Raised when the user empties the frame: answers to earlier requests don't fill it again. */
  #generation = 0;
  #pages: Page[] = [];
  #waiting: ChatMessageRecord[] = [];
  #onIdle: (() => void)[] = [];
  /** The newest page has come. */
  #isLoaded = false;
  /** Too much was missed: the newest page is due even where no history is wanted. */
  #isTorn = false;

  constructor(door: TimelineDoor) {
    this.#door = door;
  }

  has(index: number): boolean {
    return this.#held.has(index);
  }

  /** The lowest index held, or the point below which older messages begin. */
  get first(): number {
    return this.#first;
  }

  /** No message was ever seen: there is nothing that another could follow. */
  get isFresh(): boolean {
    return this.#reach === 0;
  }

  add(index: number): void {
    this.#held.add(index);
    this.#first = Math.min(this.#first, index);
    this.#reach = Math.max(this.#reach, index);
  }

  /** A message has arrived: it is taken once, and after all before it. */
  receive(message: ChatMessageRecord): void {
    const index = message.Idx;
    if (this.has(index) || this.#waiting.some(({ Idx }) => Idx === index)) return;
    const follows = this.isFresh || index <= this.#reach + 1;
    if (follows && !this.#isCatchingUp()) {
      this.#door.receive(message);
      return;
    }
    this.#waiting.push(message);
    this.catchUp(index - 1);
  }

  /** Fetches what was missed up to the index. */
  catchUp(last: number, from = this.isFresh ? last + 1 : this.#reach + 1): void {
    if (last < from || this.#isCatchingUp()) return;
    if (last - from >= mostMissed) this.#startOver();
    else this.#ask("missed", from, last);
  }

  /** The dialog comes into view: the first time with its newest page, when history is wanted. */
  show(withHistory: boolean): void {
    if (!this.#isLoaded && (withHistory || this.#isTorn)) this.loadNewest();
  }

  loadNewest(count: number = ovConst.countHistoryMessagesLoad): void {
    if (this.#isUnderWay("newest")) return;
    this.#ask("newest", 0, noIndex, false, () => this.#door.askNewest(count));
  }

  loadOlder(keepScroll: boolean, withHistory = true): void {
    if (this.#first <= 1) {
      this.#door.answered();
    } else if (this.isFresh && (withHistory || this.#isTorn)) {
      this.loadNewest();
    } else if (!this.#isUnderWay("older")) {
      const from = Math.max(this.#first - ovConst.countHistoryMessagesLoad, 1);
      this.#ask("older", from, this.#door.overlaps ? this.#first : this.#first - 1, keepScroll);
    }
  }

  /** Takes a page of history, asked for or not. */
  take(messages: ChatMessageRecord[]): void {
    const sorted = messages.toSorted((a, b) => a.Idx - b.Idx);
    const page = this.#settle(sorted);
    this.#door.answered();
    const isWanted = page ? page.generation === this.#generation : this.#connects(sorted);
    const [firstBefore, reachBefore] = [this.#first, this.#reach];
    const hidden = isWanted ? this.#place(sorted, page) : 0;
    if (page?.kind === "missed") {
      // A long range may come in parts; where nothing more comes, nothing more is missing.
      if (this.#reach > reachBefore && this.#reach < page.to) this.catchUp(page.to);
      else this.#reach = Math.max(this.#reach, page.to);
      this.#release();
    } else if (page && isWanted) {
      if (page.kind === "newest") this.#isLoaded = true;
      const expected = page.kind === "newest" ? ovConst.countHistoryMessagesLoad : page.to - page.from;
      // A page that shows next to nothing leaves the reader where he was.
      if (this.#first < firstBefore && hidden >= expected / 3) this.loadOlder(page.keepScroll);
    }
  }

  /** Resolves when no answer is waited for any more. */
  async idle(): Promise<void> {
    if (this.#pages.length) await new Promise<void>((resolve) => this.#onIdle.push(resolve));
  }

  /** Forgets all messages but the newest `keep`. With `forGood` they come back only when the user goes back to them. */
  clear(newest: number, keep = 0, forGood = false): void {
    const dropped = [...this.#held].sort((a, b) => b - a);
    this.#first = dropped.splice(0, keep).at(-1) ?? newest + 1;
    this.#reach = Math.max(this.#reach, newest);
    for (const index of dropped) this.#held.delete(index);
    if (forGood) {
      this.#generation++;
      this.#isLoaded = true;
      this.#isTorn = false;
    }
    this.#door.remove(dropped, forGood);
    if (forGood) this.#release();
  }

  /** The requests of an earlier session stay without an answer. What waited for them is fetched with the missed ones. */
  forgetRequests(): void {
    this.#waiting = [];
    if (!this.#pages.length) return;
    for (const page of this.#pages) this.#drop(page);
    this.#door.answered();
  }

  #isUnderWay(kind: Page["kind"]): boolean {
    return this.#pages.some((page) => page.kind === kind && page.generation === this.#generation);
  }

  #isCatchingUp(): boolean {
    return this.#isUnderWay("missed");
  }

  #ask(kind: Page["kind"], from: number, to: number, keepScroll = false, send?: () => void): void {
    const page: Page = { kind, from, to, keepScroll, generation: this.#generation };
    const session = ovConst.SessionID;
    page.timer = setTimeout(
      () => {
        // Without a connection nothing can come; the next session asks again.
        if (ovConst.SessionID === session) this.#giveUp(page);
      },
      kind === "missed" ? shortPatience : patience,
    );
    this.#pages.push(page);
    if (send) send();
    else this.#door.askRange(`${from}-${to}`);
  }

  #giveUp(page: Page): void {
    this.#drop(page);
    this.#door.answered();
    if (page.kind === "missed") this.#startOver();
  }

  /** The oldest request that the messages can answer. */
  #settle(messages: ChatMessageRecord[]): Page | undefined {
    const lowest = messages[0]?.Idx ?? noIndex;
    const highest = messages.at(-1)?.Idx ?? 0;
    const page = this.#pages.find(({ from, to }) => lowest >= from && highest <= to);
    if (page) this.#drop(page);
    return page;
  }

  #drop(page: Page): void {
    clearTimeout(page.timer);
    this.#pages = this.#pages.filter((other) => other !== page);
    if (!this.#pages.length) for (const resolve of this.#onIdle.splice(0)) resolve();
  }

  /** Whether the messages continue what is held. */
  #connects(messages: ChatMessageRecord[]): boolean {
    const [lowest] = messages;
    if (!lowest) return false;
    if (!this.#held.size) return this.isFresh;
    return lowest.Idx <= this.#reach + 1 && (messages.at(-1)?.Idx ?? 0) >= this.#first - 1;
  }

  /** Puts each message where its index belongs; the number of those that show nothing. */
  #place(messages: ChatMessageRecord[], page: Page | undefined): number {
    // The newest page may lie beyond what is held, when more was missed than it has.
    const isApart = !this.isFresh && (messages[0]?.Idx ?? 0) > this.#reach + 1;
    if (page?.kind === "newest" && isApart) this.#empty();
    const reach = this.isFresh ? noIndex : this.#reach;
    const keepScroll = page?.keepScroll ?? false;
    const history: ChatMessageRecord[] = [];
    let hidden = 0;
    for (const message of messages) {
      const { Idx, Mod, MsgType } = message;
      if (this.has(Idx)) continue;
      const missed = Idx > reach;
      const changesOthers = MsgType === msgType.ADM_DELETE_MESSAGE || MsgType === msgType.REACTION;
      // History comes with its changes made; what stands in the frame since before still needs them.
      if (Mod === msgMods.DELETED || (changesOthers && !missed)) {
        hidden++;
        this.#door.hide(Idx);
      } else if (missed) {
        this.#door.place(message, true, keepScroll);
      } else {
        history.push(message);
      }
    }
    for (const message of history.reverse()) this.#door.place(message, false, keepScroll);
    return hidden;
  }

  /** Those that waited take their turn. */
  #release(): void {
    const waiting = this.#waiting.sort((a, b) => a.Idx - b.Idx);
    this.#waiting = [];
    for (const message of waiting) this.receive(message);
  }

  /** Gives up what is held, since what follows it can't be had. */
  #startOver(): void {
    this.#empty();
    this.#release();
    if (this.#door.isShown()) this.loadNewest();
  }

  #empty(): void {
    const dropped = [...this.#held];
    this.#held.clear();
    this.#first = noIndex;
    this.#reach = 0;
    this.#isLoaded = false;
    this.#isTorn = true;
    if (dropped.length) this.#door.remove(dropped, true);
  }
}
