/**
 * Inserts messages into their frames in batches. A batch is a single piece of markup, which is several times as fast as
 * inserting one by one, and the frame is scrolled only once.
 */
import { markup } from "../../ui/markup.ts";
import type { MessageFrame } from "../ovFramesList.ts";
import { hasHeader, lastPost, setPost, startsDay, updateHeaders } from "./grouping.ts";
import { drawDay, drawHeader, type Item } from "./items.ts";

/**
 * How long a batch is collected, in milliseconds; longer while many messages arrive, so that the page stays responsive.
 */
const batchDelayMs = 10;
const busyBatchDelayMs = 60;

interface Placement {
  /** Inserts the item above all others. For history, which arrives newest first. */
  atHead: boolean;
  /** Scrolls the frame to its end afterwards. */
  scroll: boolean;
}

interface PendingItems {
  /** Newest first. */
  older: Item[];
  newer: Item[];
  scroll: boolean;
}

export class RenderQueue {
  readonly #pending = new Map<MessageFrame, PendingItems>();
  readonly #done: (frame: MessageFrame, scroll: boolean) => void;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #lastTime = 0;

  constructor(done: (frame: MessageFrame, scroll: boolean) => void) {
    this.#done = done;
  }

  add(frame: MessageFrame, item: Item, { atHead, scroll }: Placement): void {
    const pending = this.#pending.get(frame) ?? { older: [], newer: [], scroll: false };
    this.#pending.set(frame, pending);
    pending[atHead ? "older" : "newer"].push(item);
    pending.scroll ||= scroll;
    if (this.#timer) return;
    const isBusy = performance.now() - this.#lastTime < 2 * busyBatchDelayMs;
    this.#timer = setTimeout(() => this.flush(), isBusy ? busyBatchDelayMs : batchDelayMs);
  }

  /** Inserts all pending messages now. */
  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const frames = [...this.#pending];
    this.#pending.clear();
    for (const [frame, { older, newer, scroll }] of frames) {
      if (older.length) insertAbove(frame, older.reverse());
      if (newer.length) insert(frame.container, newer);
      this.#done(frame, scroll);
    }
    if (frames.length) this.#lastTime = performance.now();
  }

  /** Drops the pending messages of a frame. */
  drop(frame: MessageFrame): void {
    this.#pending.delete(frame);
  }
}

function insertAbove({ element, container }: MessageFrame, items: Item[]): void {
  const below = container.firstElementChild;
  const fromEnd = element.scrollHeight - element.scrollTop;
  insert(container, items, below);
  // The first day's date may now stand above the inserted messages, if they are of the same day.
  if (below?.nextElementSibling) updateHeaders(below.nextElementSibling);
  element.scrollTop = element.scrollHeight - fromEnd;
}

function insert(container: HTMLElement, items: Item[], below: Element | null = null): void {
  let above = below ? undefined : lastPost(container);
  const drawn = items.map(({ post, draw }) => {
    const day = startsDay(above, post) && drawDay(post.date);
    const header = hasHeader(above, post) && drawHeader(post);
    above = post;
    return markup`${day}${draw(header)}`;
  });
  const template = document.createElement("template");
  template.innerHTML = markup`${drawn}`.text;
  // Behind hidden messages, new ones are hidden as well (see `collapseDistant`).
  if (!below && container.lastElementChild?.hasAttribute("data-fold"))
    for (const node of template.content.children) node.setAttribute("data-fold", "");
  const nodes = [...template.content.children].filter((node) => !node.classList.contains("daySeparator"));
  items.forEach(({ post }, i) => {
    setPost(nodes[i] as Element, post);
  });
  container.insertBefore(template.content, below);
  items.forEach(({ onInserted }, i) => {
    onInserted?.(nodes[i] as HTMLElement);
  });
}
