/**
 * Groups the messages of a frame: those that an author wrote within a few minutes share a header, and each day begins
 * with its date. Both depend only on a message and the one above it, so a change only affects its neighbours.
 */
import { ovConst } from "../ovConst.ts";
import { drawDay, drawHeader, type Post } from "./items.ts";

const posts = new WeakMap<Element, Post>();

export function setPost(node: Element, post: Post): void {
  posts.set(node, post);
}

export function lastPost(container: Element): Post | undefined {
  return container.lastElementChild ? posts.get(container.lastElementChild) : undefined;
}

/** Minutes after which the author's next message gets a header of its own. */
export function groupingMinutes(): number {
  return Math.trunc(Number(ovConst.ClientSettings.GeneralMessageGlueMinutes)) || 5;
}

export function startsDay(above: Post | undefined, post: Post): boolean {
  return above?.date !== post.date;
}

export function hasHeader(above: Post | undefined, post: Post): boolean {
  if (post.noHeader) return false;
  const follows = post.joins && above?.joins && above.uin === post.uin && above.date === post.date;
  return !follows || Math.abs(minuteOf(post) - minuteOf(above)) > groupingMinutes();
}

function minuteOf({ time }: Post): number {
  const [hour = 0, minute = 0] = time.split(":").map(Number);
  return hour * 60 + minute;
}

/** Adds or removes the date and header of a message after something above it has changed. */
export function updateHeaders(node: Element): void {
  const post = posts.get(node);
  if (!post) return;
  const day = node.previousElementSibling;
  const isDay = day?.classList.contains("daySeparator");
  const above = isDay ? day?.previousElementSibling : day;
  const abovePost = above ? posts.get(above) : undefined;
  if (startsDay(abovePost, post) !== Boolean(isDay)) {
    if (isDay) day?.remove();
    else node.insertAdjacentHTML("beforebegin", drawDay(post.date).text);
  }
  const header = node.querySelector(":scope > .grayBorderTop");
  const isHead = hasHeader(abovePost, post);
  if (isHead === Boolean(header)) return;
  if (header) header.remove();
  else node.insertAdjacentHTML("afterbegin", drawHeader({ ...post, badge: false }).text);
  node.classList.toggle("msgGroupHead", isHead);
  node.classList.toggle("msgGroupBody", !isHead);
}

/**
 * Runs `change`, and groups the whole frame again. If the user is at the end, the frame stays scrolled there; otherwise
 * the topmost visible message keeps its position.
 */
export function regroup(frame: HTMLElement, container: HTMLElement, change: () => void): void {
  const isAtEnd = frame.scrollHeight - frame.scrollTop - frame.clientHeight < 2;
  const top = frame.getBoundingClientRect().top;
  const nodes = [...container.children];
  const anchor = nodes.find((node) => node.getBoundingClientRect().bottom > top && posts.has(node));
  const before = anchor?.getBoundingClientRect().top ?? 0;
  change();
  for (const node of nodes) updateHeaders(node);
  frame.scrollTop += isAtEnd ? frame.scrollHeight : (anchor?.getBoundingClientRect().top ?? 0) - before;
}

/** Removes a message. The one below it gets the date or header that disappears with it. */
export function removeNode(node: Element): void {
  const below = node.nextElementSibling;
  const day = node.previousElementSibling;
  if (day?.classList.contains("daySeparator")) day.remove();
  node.remove();
  if (below?.classList.contains("daySeparator")) return;
  if (below) updateHeaders(below);
}
