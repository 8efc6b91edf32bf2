/**
 * Brings messages into their frames. Those that arrive together are put in as one piece of markup, which is several times
 * as fast as one by one, and the frame is scrolled once.
 */
import { markup } from "../../ui/markup.ts";
import type { MessageFrame } from "../ovFramesList.ts";
import { hasHeader, lastPost, remember, startsDay, updateHeaders } from "./grouping.ts";
import { drawDay, drawHeader, type Item } from "./items.ts";

/** Milliseconds that messages wait for others; longer when many come, so that the window has time for who is typing. */
const gatherTime = 10;
const busyGatherTime = 60;

interface Placement {
  /** Above what is there: an older page, which arrives newest message first. */
  atHead: boolean;
  /** The frame is brought to its end. */
  scroll: boolean;
}

interface Waiting {
  /** Newest first. */
  older: Item[];
  newer: Item[];
  scroll: boolean;
}

export class RenderQueue {
  readonly #waiting = new Map<MessageFrame, Waiting>();
  readonly #done: (frame: MessageFrame, scroll: boolean) => void;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #lastTime = 0;

  constructor(done: (frame: MessageFrame, scroll: boolean) => void) {
    this.#done = done;
  }

  add(frame: MessageFrame, item: Item, { atHead, scroll }: Placement): void {
    const waiting = this.#waiting.get(frame) ?? { older: [], newer: [], scroll: false };
    this.#waiting.set(frame, waiting);
    waiting[atHead ? "older" : "newer"].push(item);
    waiting.scroll ||= scroll;
    if (this.#timer) return;
    const isBusy = performance.now() - this.#lastTime < 2 * busyGatherTime;
    this.#timer = setTimeout(() => this.flush(), isBusy ? busyGatherTime : gatherTime);
  }

  /** Places everything that waits. */
  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const frames = [...this.#waiting];
    this.#waiting.clear();
    for (const [frame, { older, newer, scroll }] of frames) {
      if (older.length) placeAbove(frame, older.reverse());
      if (newer.length) place(frame.container, newer);
      this.#done(frame, scroll);
    }
    if (frames.length) this.#lastTime = performance.now();
  }

  /** Forgets what waits for a frame. */
  drop(frame: MessageFrame): void {
    this.#waiting.delete(frame);
  }
}

function placeAbove({ element, container }: MessageFrame, items: Item[]): void {
  const below = container.firstElementChild;
  const fromEnd = element.scrollHeight - element.scrollTop;
  place(container, items, below);
  // The first day's date is above its messages already, when these are of the same day.
  if (below?.nextElementSibling) updateHeaders(below.nextElementSibling);
  element.scrollTop = element.scrollHeight - fromEnd;
}

function place(container: HTMLElement, items: Item[], below: Element | null = null): void {
  let above = below ? undefined : lastPost(container);
  const drawn = items.map(({ post, draw }) => {
    const day = startsDay(above, post) && drawDay(post.date);
    const header = hasHeader(above, post) && drawHeader(post);
    above = post;
    return markup`${day}${draw(header)}`;
  });
  const template = document.createElement("template");
  template.innerHTML = markup`${drawn}`.text;
  // What comes behind folded messages is as far away.
  if (!below && container.lastElementChild?.hasAttribute("data-fold"))
    for (const node of template.content.children) node.setAttribute("data-fold", "");
  const nodes = [...template.content.children].filter((node) => !node.classList.contains("daySeparator"));
  items.forEach(({ post }, i) => {
    remember(nodes[i] as Element, post);
  });
  container.insertBefore(template.content, below);
  items.forEach(({ placed }, i) => {
    placed?.(nodes[i] as HTMLElement);
  });
}
