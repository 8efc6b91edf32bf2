import { html, nothing, render, type TemplateResult } from "lit";
import { limitCombiningMarks, shorten, toSingleLine } from "./markup.ts";
import { scheduleDraw, scheduleIdleDraw } from "./scheduleDraw.ts";
import { raiseAboveWindows } from "./topLayer.ts";
import { isUserActive, whenPointerIdle } from "./userActivity.ts";

/** How long a notification stays, in milliseconds: the user may be too busy to see it at once. */
export const notificationDurationMs = 20_000;

export interface Card {
  /** Cards of the same kind share one element, which shows the newest and how many others there are. */
  kind: "board" | "dialog" | "error" | "files" | "message" | "notice" | "page" | "question" | "signal" | "window";
  /** Cards with equal keys are merged, and their counts added up. Defaults to the text. */
  key?: unknown;
  title?: string | undefined;
  text: string | TemplateResult;
  /** How many events the card stands for. Defaults to the number of `showCard` calls with its key. */
  count?: number;
  /** Called when the user clicks it. */
  open: () => void;
  /** Whether what the card is about is open now. See `withdrawOpenedCards`. */
  isOpen?: () => boolean;
  /**
   * Called when the card disappears unopened after `notificationDurationMs`. Without it, the card stays until the user
   * opens it or it is withdrawn.
   */
  expire?: (() => void) | undefined;
  /** Withdraws the card when it aborts. */
  signal?: AbortSignal | undefined;
}

/** Returns the content ready to be drawn. Strings may come from other people, so their combining marks are limited. */
export const renderText = (content: string | TemplateResult): string | TemplateResult =>
  typeof content === "string" ? limitCombiningMarks(content) : content;

const stacks = new Map<Card["kind"], CardStack>();
let list: HTMLElement | undefined;

/**
 * Returns the element with all cards, the newest first. The chat window places it at the end of the left column. There
 * the lists end above it, but only after half a second, and once the pointer rests. For that half second, clicks pass
 * through new cards to the rows behind them. Before the login, the cards stand over the page.
 */
export function cardList(): HTMLElement {
  if (list) return list;
  const [room, cards] = [document.createElement("div"), document.createElement("div")];
  room.className = "ov-news-cards";
  room.append(cards);
  const makeRoom = scheduleIdleDraw(() => {
    room.style.height = `${cards.offsetHeight}px`;
  });
  new ResizeObserver(makeRoom).observe(cards);
  document.body.append(room);
  list = room;
  return list;
}

export function showCard(card: Card): void {
  const stack = stacks.get(card.kind) ?? new CardStack(card.kind);
  stacks.set(card.kind, stack);
  stack.add(card);
}

/** Call it when something has opened in the page: withdraws the cards about it. */
export function withdrawOpenedCards(): void {
  for (const stack of stacks.values()) stack.withdrawOpened();
}

/**
 * Makes a text one line of limited length. Another user may have chosen a name in it, which must not look like a text of
 * the client: such texts begin with the client's own words, because the end may not fit.
 */
export const toShortLine = (text: string): string => shorten(toSingleLine(text), 200);

/** All cards of one kind. They share a single element, however many there are. */
class CardStack {
  readonly #kind: Card["kind"];
  /** By key, the newest last. */
  readonly #cards = new Map<unknown, Card & { count: number }>();
  readonly #element = document.createElement("div");
  readonly #draw = scheduleDraw(() => this.#drawNow());
  #expiry: ReturnType<typeof setTimeout> | undefined;
  /** Aborted when the last card is gone. */
  readonly #closing = new AbortController();

  constructor(kind: Card["kind"]) {
    this.#kind = kind;
    this.#element.className = "ov-news-card";
    // Only errors interrupt a screen reader.
    this.#element.role = kind === "error" ? "alert" : "status";
    // A click on the card doesn't take the focus from the field in which the user writes.
    this.#element.addEventListener("mousedown", (event) => event.preventDefault());
    cardList().firstElementChild?.prepend(this.#element);
    if (kind !== "error") return;
    this.#element.dataset.kind = kind;
    // It may be about what the user does in a window over the page. Other cards wait until the window is closed.
    raiseAboveWindows(this.#element, this.#closing.signal);
  }

  add(card: Card): void {
    const { key = card.text, signal } = card;
    const before = this.#cards.get(key);
    this.#cards.delete(key);
    this.#cards.set(key, { ...card, count: card.count ?? (before?.count ?? 0) + 1 });
    before?.expire?.();
    if (signal !== before?.signal) signal?.addEventListener("abort", () => this.#remove(key), { once: true });
    this.#scheduleExpiry();
    this.#draw();
  }

  withdrawOpened(): void {
    for (const [key, { isOpen }] of this.#cards) if (isOpen?.()) this.#remove(key);
  }

  /** Whether the user is there, and nothing hides the card. */
  #isSeen(): boolean {
    const { left, top, width, height } = this.#element.getBoundingClientRect();
    return isUserActive() && this.#element.contains(document.elementFromPoint(left + width / 2, top + height / 2));
  }

  /** The time only runs while the user sees the card. */
  #scheduleExpiry(): void {
    clearTimeout(this.#expiry);
    const expire = () => {
      // The user may have left since the card appeared.
      if (!this.#isSeen()) return this.#scheduleExpiry();
      for (const [key, card] of this.#cards) {
        if (!card.expire) continue;
        this.#remove(key);
        card.expire();
      }
    };
    this.#expiry = this.#isSeen()
      ? setTimeout(expire, notificationDurationMs)
      : setTimeout(() => this.#scheduleExpiry(), 1000);
  }

  #remove(key: unknown): void {
    if (!this.#cards.delete(key)) return;
    this.#draw();
    if (this.#cards.size) return;
    clearTimeout(this.#expiry);
    stacks.delete(this.#kind);
    this.#closing.abort();
    // It fades out, and takes the second click of a double click. Otherwise that would open what is behind the card. No
    // other card moves into its place before a click.
    this.#element.classList.add("ov-leaving");
    setTimeout(whenPointerIdle, 400, () => this.#element.remove());
  }

  #drawNow(): void {
    const newest = [...this.#cards].at(-1);
    if (!newest) return;
    const [key, { title, text, count, open }] = newest;
    const others = this.#cards.size - 1;
    const numbers = `${count > 1 ? ` (${count})` : ""}${others ? ` +${others}` : ""}`;
    const choose = ({ detail }: MouseEvent) => {
      // The second click of a double click isn't for the next card.
      if (detail > 1) return;
      this.#remove(key);
      open();
    };
    const line = typeof text === "string" ? toShortLine(text) : text;
    // The text may be too long for the card.
    const hint = typeof line === "string" ? line + numbers : nothing;
    render(
      html`<button type="button" class="ov-question" title=${hint} @click=${choose}>${title ? html`<b>${toShortLine(title)}</b><br />` : nothing}${line}${numbers}</button>`,
      this.#element,
    );
    this.#element.scrollIntoView({ block: "nearest" });
  }
}
