import { html, render, type TemplateResult } from "lit";

/** Rows drawn above and below those in view, for a quick turn of the wheel. */
const spare = 8;

/**
 * A list that draws only the rows in view: tens of thousands cost as much as a screenful. All rows have the same height,
 * given in pixels.
 */
export class LongList<T> {
  /** Scrolls; whoever made the list gives it its place and its keys. */
  readonly element = document.createElement("div");
  readonly #height: number;
  readonly #row: (item: T, index: number) => TemplateResult;
  #items: readonly T[] = [];

  constructor(height: number, row: (item: T, index: number) => TemplateResult) {
    this.#height = height;
    this.#row = row;
    this.element.addEventListener("scroll", () => this.draw());
    new ResizeObserver(() => this.draw()).observe(this.element);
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
    const { scrollTop, clientHeight } = this.element;
    const all = this.#items.length * this.#height;
    // A list that has become shorter scrolls back by itself, but only after this.
    const top = Math.min(scrollTop, Math.max(all - clientHeight, 0));
    const first = Math.max(Math.floor(top / this.#height) - spare, 0);
    const last = Math.ceil((top + clientHeight) / this.#height) + spare;
    const rows = this.#items.slice(first, last).map((item, at) => this.#row(item, first + at));
    render(
      html`<div role="presentation" style="box-sizing: border-box; height: ${all}px; padding-top: ${first * this.#height}px">
        ${rows}
      </div>`,
      this.element,
    );
  }

  /** Brings a row into view, moving as little as needed. */
  reveal(index: number): void {
    const { element } = this;
    const top = index * this.#height;
    const highest = top + this.#height - element.clientHeight;
    if (element.scrollTop > top) element.scrollTop = top;
    else if (element.scrollTop < highest) element.scrollTop = highest;
    this.draw();
  }

  /** How many rows are in view. */
  get page(): number {
    return Math.max(Math.floor(this.element.clientHeight / this.#height), 1);
  }
}
