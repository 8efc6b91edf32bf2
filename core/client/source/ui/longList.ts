import { html, render, type TemplateResult } from "lit";
import { repeat } from "./repeat.ts";

/** Rows drawn above and below those in view, for a quick turn of the wheel. */
const spare = 8;

/**
 * A list that draws only the rows in view: tens of thousands cost as much as a screenful. All rows have the same height,
 * given in pixels.
 *
 * A row can leave the page at any time, so the focus is on the list itself, or goes there with the row that has it. The row
 * where the keys of the list stand has `data-active` and an id.
 */
export class LongList<T> {
  /** Scrolls; whoever made the list gives it its place and its keys. */
  readonly element = document.createElement("div");
  readonly #height: number;
  readonly #row: (item: T, index: number) => TemplateResult;
  readonly #keyOf: (item: T) => unknown;
  #items: readonly T[] = [];
  /** Where the view begins and how high it is. To ask for it at each drawing would have the whole page laid out. */
  #top = 0;
  #room = 0;

  /** `keyOf` tells an item from all others, also where it has been replaced: a click never meets the row that takes its place. */
  constructor(height: number, row: (item: T, index: number) => TemplateResult, keyOf: (item: T) => unknown) {
    this.#height = height;
    this.#row = row;
    this.#keyOf = keyOf;
    this.element.classList.add("ov-long-list");
    this.element.tabIndex = 0;
    const drawAnew = () => {
      this.#measure();
      this.draw();
    };
    this.element.addEventListener("scroll", drawAnew);
    new ResizeObserver(drawAnew).observe(this.element);
  }

  get items(): readonly T[] {
    return this.#items;
  }

  set items(items: readonly T[]) {
    this.#items = items;
    this.draw();
  }

  /** Needed where something else than the items has changed. */
  draw(): void {
    const { element } = this;
    const all = this.#items.length * this.#height;
    // A list that has become shorter scrolls back by itself, but only after this.
    const top = Math.min(this.#top, Math.max(all - this.#room, 0));
    const first = Math.max(Math.floor(top / this.#height) - spare, 0);
    const last = Math.ceil((top + this.#room) / this.#height) + spare;
    const focused = element.contains(document.activeElement) ? (document.activeElement as HTMLElement) : undefined;
    const rows = repeat(this.#items.slice(first, last), this.#keyOf, (item, at) => this.#row(item, first + at));
    render(
      html`<div role="presentation" style="box-sizing: border-box; height: ${all}px; padding-top: ${first * this.#height}px">
        ${rows}
      </div>`,
      element,
    );
    // A row that was moved or taken out has lost it, and with it a window would no longer hear its keys.
    if (focused && document.activeElement !== focused) {
      (focused.isConnected ? focused : element).focus({ preventScroll: true });
    }
    const active = element.querySelector("[data-active]");
    if (active) element.setAttribute("aria-activedescendant", active.id);
    else element.removeAttribute("aria-activedescendant");
  }

  /** Whether some of the row can be seen. */
  isInView(index: number): boolean {
    const top = index * this.#height;
    return top + this.#height > this.#top && top < this.#top + this.#room;
  }

  toTop(): void {
    if (this.#top) this.reveal(0);
  }

  #measure(): void {
    this.#top = this.element.scrollTop;
    this.#room = this.element.clientHeight;
  }

  /** Brings a row into view, moving as little as needed. */
  reveal(index: number): void {
    this.#measure();
    const top = index * this.#height;
    const highest = top + this.#height - this.#room;
    if (this.#top > top) this.#top = top;
    else if (this.#top < highest) this.#top = highest;
    // The list must be as long as that before it can be scrolled there.
    this.draw();
    if (this.element.scrollTop !== this.#top) this.element.scrollTop = this.#top;
  }

  /** The row to which an arrow, Home, End or a page key leads from the given one; nothing for any other key. */
  step(key: string, from: number): number | undefined {
    const page = Math.max(Math.floor(this.#room / this.#height), 1);
    const end = this.#items.length - 1;
    const steps = { ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page, Home: -from, End: end - from };
    const by = key in steps ? steps[key as keyof typeof steps] : undefined;
    return by === undefined ? undefined : Math.max(Math.min(from + by, end), 0);
  }
}
