import { html, nothing, render, type TemplateResult } from "lit";
import { lazyLoad } from "../../modules/ovtools/other/lazy.ts";
import { limitCombiningMarks, shorten, toSingleLine } from "./markup.ts";
import { scheduleDraw } from "./scheduleDraw.ts";
import { whenCovered } from "./topLayer.ts";
import { isUserActive } from "./userActivity.ts";

/** How long a notification stays, in milliseconds: the user may be too busy to see it at once. */
export const notificationDurationMs = 20_000;

/** Calls back with the notification class. Loads the widget kit the first time; earlier calls run in their order. */
export const withNotifications = lazyLoad(async () => (await import("./widgetKit.ts")).Notification);

export interface Card {
  /** All cards of a kind share one notification, which shows the newest and how many others there are. */
  kind: "board" | "dialog" | "error" | "files" | "message" | "notice" | "page" | "question" | "signal" | "window";
  /** Cards with equal keys are merged, and their counts added up. Defaults to the text. */
  key?: unknown;
  title?: string | TemplateResult | undefined;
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
const toCardText = (content: string | TemplateResult): string | TemplateResult =>
  typeof content === "string" ? shorten(toSingleLine(content), 200) : content;

/** All cards of one kind. They share a single element, however many there are. */
class CardStack {
  readonly #kind: Card["kind"];
  /** By key, the newest last. */
  readonly #cards = new Map<unknown, Card & { count: number }>();
  readonly #content = document.createElement("div");
  readonly #draw = scheduleDraw(() => this.#drawNow());
  #notification: HTMLElementTagNameMap["vaadin-notification"] | undefined;
  #expiry: ReturnType<typeof setTimeout> | undefined;
  /** Aborted when the last card is gone. */
  readonly #closing = new AbortController();

  constructor(kind: Card["kind"]) {
    this.#kind = kind;
    this.#content.className = "ov-news-card";
    // A click on the card doesn't take the focus from the field in which the user writes.
    this.#content.addEventListener("mousedown", (event) => event.preventDefault());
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

  /** The time only runs while the user is active, so a card can't expire unseen. */
  #scheduleExpiry(): void {
    clearTimeout(this.#expiry);
    const expire = () => {
      // The user may have left since the card appeared.
      if (!isUserActive()) return this.#scheduleExpiry();
      for (const [key, card] of this.#cards) {
        if (!card.expire) continue;
        this.#remove(key);
        card.expire();
      }
    };
    this.#expiry = isUserActive()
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
    this.#notification?.close();
  }

  #show(): void {
    const isError = this.#kind === "error";
    withNotifications((Notification) => {
      if (this.#notification || !this.#cards.size) return;
      this.#notification = Notification.show(html`${this.#content}`, {
        position: "top-end",
        duration: 0,
        assertive: isError,
        ...(isError && { theme: "error" }),
      });
      // Otherwise the cards would expire behind a window that opens later.
      const raise = () => {
        const container = this.#content.closest("vaadin-notification-container");
        container?.hidePopover();
        container?.showPopover();
      };
      whenCovered(raise, this.#closing.signal);
    });
  }

  #drawNow(): void {
    const newest = [...this.#cards].at(-1);
    // The last card keeps its text while it fades out.
    if (!newest) return;
    this.#show();
    const [key, { title, text, count, open }] = newest;
    const others = this.#cards.size - 1;
    const numbers = `${count > 1 ? ` (${count})` : ""}${others ? ` +${others}` : ""}`;
    const choose = () => {
      this.#remove(key);
      open();
    };
    const line = toCardText(text);
    // The text may be too long for the card.
    const hint = typeof line === "string" ? line + numbers : nothing;
    render(
      html`${title ? html`<b>${toCardText(title)}</b>` : nothing}
        <button type="button" class=${this.#kind === "error" ? "ov-question" : "ov-link ov-question"} title=${hint} @click=${choose}>${line}${numbers}</button>`,
      this.#content,
    );
  }
}
