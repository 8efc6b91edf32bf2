import { html, render, type TemplateResult } from "lit";
import { repeat } from "./repeat.ts";

/** Rows drawn above and below the visible ones, so that quick scrolling shows no gaps. */
const overscanRows = 8;

/**
 * A virtual list: it draws only the visible rows, so tens of thousands cost as much as a screenful. All rows have the
 * same height in pixels.
 *
 * Scrolling can remove any row, so the list itself has the focus, or takes it over from a row that is removed. The
 * active row has `data-active` and an id.
 */
export class LongList<T> {
  /** The scrolling element. The owner puts it into the page and handles its keys. */
  readonly element = document.createElement("div");
  readonly #height: number;
  readonly #row: (item: T, index: number) => TemplateResult;
  readonly #keyOf: (item: T) => unknown;
  #items: readonly T[] = [];
  /**
   * The cached scroll position and height of the view. Reading them at each drawing would force a layout of the whole
   * page.
   */
  #scrollTop = 0;
  #viewHeight = 0;

  /**
   * `keyOf` returns what identifies an item, even after the item object was replaced. So an element never changes to
   * another item under a click.
   */
  constructor(height: number, row: (item: T, index: number) => TemplateResult, keyOf: (item: T) => unknown) {
    this.#height = height;
    this.#row = row;
    this.#keyOf = keyOf;
    this.element.classList.add("ov-long-list");
    this.element.tabIndex = 0;
    const measureAndDraw = () => {
      this.#measure();
      this.draw();
    };
    this.element.addEventListener("scroll", measureAndDraw);
    new ResizeObserver(measureAndDraw).observe(this.element);
  }

  get items(): readonly T[] {
    return this.#items;
  }

  set items(items: readonly T[]) {
    this.#items = items;
    this.draw();
  }

  /** Call it when something other than `items` has changed. */
  draw(): void {
    const { element } = this;
    const totalHeight = this.#items.length * this.#height;
    // The browser scrolls back a list that has become shorter, but only after this.
    const top = Math.min(this.#scrollTop, Math.max(totalHeight - this.#viewHeight, 0));
    const first = Math.max(Math.floor(top / this.#height) - overscanRows, 0);
    const last = Math.ceil((top + this.#viewHeight) / this.#height) + overscanRows;
    const focused = element.contains(document.activeElement) ? (document.activeElement as HTMLElement) : undefined;
    const rows = repeat(this.#items.slice(first, last), this.#keyOf, (item, at) => this.#row(item, first + at));
    render(
      html`<div role="presentation" style="box-sizing: border-box; height: ${totalHeight}px; padding-top: ${first * this.#height}px">
        ${rows}
      </div>`,
      element,
    );
    // Moving or removing a row takes the focus from it. Without a focused element, a window around the list gets no key
    // events.
    if (focused && document.activeElement !== focused) {
      (focused.isConnected ? focused : element).focus({ preventScroll: true });
    }
    const active = element.querySelector("[data-active]");
    if (active) element.setAttribute("aria-activedescendant", active.id);
    else element.removeAttribute("aria-activedescendant");
  }

  /** Whether at least a part of the row is visible. */
  isInView(index: number): boolean {
    const top = index * this.#height;
    return top + this.#height > this.#scrollTop && top < this.#scrollTop + this.#viewHeight;
  }

  toTop(): void {
    if (this.#scrollTop) this.reveal(0);
  }

  #measure(): void {
    this.#scrollTop = this.element.scrollTop;
    this.#viewHeight = this.element.clientHeight;
  }

  /** Scrolls as little as needed to make the row visible. */
  reveal(index: number): void {
    this.#measure();
    const top = index * this.#height;
    const highest = top + this.#height - this.#viewHeight;
    if (this.#scrollTop > top) this.#scrollTop = top;
    else if (this.#scrollTop < highest) this.#scrollTop = highest;
    // The list needs its new height before it can be scrolled there.
    this.draw();
    if (this.element.scrollTop !== this.#scrollTop) this.element.scrollTop = this.#scrollTop;
  }

  /** Returns the index to which an arrow, Home, End or page key leads from the given one; undefined for other keys. */
  step(key: string, from: number): number | undefined {
    const page = Math.max(Math.floor(this.#viewHeight / this.#height), 1);
    const end = this.#items.length - 1;
    const steps = { ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page, Home: -from, End: end - from };
    const by = key in steps ? steps[key as keyof typeof steps] : undefined;
    return by === undefined ? undefined : Math.max(Math.min(from + by, end), 0);
  }
}
