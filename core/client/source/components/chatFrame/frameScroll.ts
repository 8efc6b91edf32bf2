import type { MessageFrame } from "../../service/ovFramesList.ts";
import { collapseDistant, expandEnd } from "../../service/ovMessageRender/frameVirtualization.ts";
import { setEndVisible } from "../../service/userAttention.ts";
import { isMouseDown } from "../../ui/userActivity.ts";
import type { Conversation } from "./openDialog.ts";

/** Whoever is so near to the end, in pixels, reads what comes in. */
const nearEnd = 150;
/** Less than this is left at the very end: on a scaled screen its parts have fractions of a pixel, and some are rounded. */
const atEnd = 2;
const nearHead = 40;
const snapDelay = 1000;
/** No second page is asked for before the first one is drawn, or so many milliseconds have passed. */
const pageTime = 650;
/** So long does a turn of the wheel move the messages. */
const turnTime = 300;

interface FrameScroll {
  /** The open dialog shows its end, and new messages move it on. */
  readonly isFollowing: boolean;
  /** The dialog has come into view. */
  start(frame: MessageFrame): void;
  toEnd(smooth?: boolean): void;
  /** Its reader wants to see more than is there, and has no wheel to tell so. */
  wantOlder(): void;
}

/** Follows the end of the open dialog until its reader goes back, who then finds what was written before. */
export function frameScroll(conversation: Conversation, loadOlder: () => void): FrameScroll {
  const { renderer } = conversation;
  const frames = renderer.framesList;
  let isFollowing = true;
  let lastTop = 0;
  let size = "";
  /** What is read while the end is out of view: the first message that is seen, and its place. */
  let anchor: { message: Element; top: number } | undefined;
  let snap: ReturnType<typeof setTimeout> | undefined;
  /** Runs while the reader turns back or has a message in his hands: what comes in then would carry him to the end. */
  let turning: ReturnType<typeof setTimeout> | undefined;
  /** Something new waits below for that. */
  let hasNews = false;
  /** The last press was on the scroll bar. */
  let isOnScrollBar = false;
  /** Moves to its end, smoothly. */
  let riding: HTMLElement | undefined;

  const restOf = ({ element, isFolded }: MessageFrame) =>
    isFolded ? Number.POSITIVE_INFINITY : element.scrollHeight - element.scrollTop - element.clientHeight;

  function follow(now: boolean): void {
    if (conversation.dialog) setEndVisible(conversation.root, conversation.dialog.id, now);
    if (now === isFollowing) return;
    isFollowing = now;
    conversation.draw();
  }

  /** Where messages went, or the window has grown, the end may be there without a scroll. */
  function findEnd(frame: MessageFrame): void {
    if (!isFollowing && restOf(frame) < atEnd) follow(true);
  }

  function rememberPlace(frame: MessageFrame): void {
    lastTop = frame.element.scrollTop;
    size = sizeOf(frame);
    const message = isFollowing ? undefined : firstInView(frame);
    anchor = message && { message, top: topOf(message) };
  }

  function moveToEnd(frame: MessageFrame, smooth = false): void {
    const { element } = frame;
    expandEnd(conversation.root, frame);
    // What comes faster than it can be read is not worth a ride.
    const behavior = smooth && restOf(frame) < element.clientHeight ? "smooth" : "instant";
    riding = behavior === "smooth" ? element : undefined;
    element.scrollTo({ top: element.scrollHeight, behavior });
  }

  function turnBack(): void {
    // The wheel alone doesn't end such a ride: it would carry the reader on to the end.
    riding?.scrollTo({ top: riding.scrollTop, behavior: "instant" });
    riding = undefined;
    clearTimeout(turning);
    turning = setTimeout(() => {
      if (isMouseDown()) return turnBack();
      turning = undefined;
      if (hasNews && isFollowing) toEnd(true);
      hasNews = false;
    }, turnTime);
  }

  /** What is being clicked or marked stays under the mouse. The end comes into view after that. */
  function holdStill({ target, offsetX }: MouseEvent): void {
    isOnScrollBar = (target as Element).matches(".ov-frame") && offsetX >= (target as Element).clientWidth;
    const wasRiding = riding !== undefined;
    turnBack();
    hasNews ||= wasRiding;
  }

  /** The frame was scrolled, or its reader has tried to. */
  function look(frame: MessageFrame, wantsOlder = false): void {
    // A new size moves the messages without anybody's doing: `onResize`, which comes next, sees to that.
    if (frame !== conversation.frame || !frame.isShown || size !== sizeOf(frame)) return;
    if (wantsOlder) turnBack();
    const { scrollTop, scrollHeight, clientHeight } = frame.element;
    const isDragged = isOnScrollBar && isMouseDown();
    // The scroll bar ends at the last message that is laid out. A user who drags it there wants the newest one.
    if (isDragged && frame.isFolded && scrollHeight - scrollTop - clientHeight < atEnd) {
      toEnd();
      return;
    }
    // More messages would move the end of the scroll bar away from the mouse.
    if (!isDragged) collapseDistant(frame);
    const isUp = scrollTop < lastTop;
    const rest = restOf(frame);
    if (rest <= nearEnd) follow(true);
    else if (isUp) follow(false);
    rememberPlace(frame);
    clearTimeout(snap);
    if (!isUp && rest > 0 && rest <= nearEnd) snap = setTimeout(() => isFollowing && toEnd(true), snapDelay);
    // Where messages were taken away, the frame moves up by itself, and stands at its end.
    const isAsked = wantsOlder || (isUp && rest >= atEnd);
    if (scrollTop < nearHead && isAsked && !frame.uploadHistoryTimer) {
      frame.uploadHistoryTimer = setTimeout(() => {
        frame.uploadHistoryTimer = null;
      }, pageTime);
      loadOlder();
    }
  }

  function toEnd(smooth = false): void {
    const frame = conversation.frame;
    if (!frame) return;
    follow(true);
    moveToEnd(frame, smooth);
  }

  // Where everything fits in, the wheel is all that tells of the wish to see more.
  frames.onScroll = (frame, event) => look(frame, event instanceof WheelEvent && event.deltaY < 0);
  frames.onResize = (frame) => {
    if (frame !== conversation.frame || !frame.isShown) return;
    size = sizeOf(frame);
    // Lines that wrap anew would push away what is being read.
    if (isFollowing) moveToEnd(frame);
    else if (anchor?.message.isConnected) frame.element.scrollTop += topOf(anchor.message) - anchor.top;
    findEnd(frame);
  };
  renderer.scrollDown = (id, { smooth = false } = {}) => {
    const frame = frames.get(id, true);
    if (!frame) return;
    if (conversation.isVisible && frame === conversation.frame) {
      findEnd(frame);
      if (!turning && isMouseDown()) turnBack();
      if (turning) hasNews = true;
      else if (isFollowing) moveToEnd(frame, smooth);
    } else {
      // What has come meanwhile is at the end.
      frame.scrollOnShow = () => {
        frame.scrollOnShow = undefined;
        moveToEnd(frame);
      };
    }
  };

  return {
    get isFollowing() {
      return isFollowing;
    },
    start(frame) {
      for (const timer of [snap, turning]) clearTimeout(timer);
      turning = undefined;
      hasNews = false;
      follow(restOf(frame) <= nearEnd);
      // It may have been left on the way there.
      if (isFollowing) moveToEnd(frame);
      rememberPlace(frame);
      // The wheel and the mouse button don't tell of keys, nor of what the browser scrolls by itself.
      frame.element.onscroll ??= () => look(frame);
      frame.element.onmousedown = holdStill;
    },
    toEnd,
    wantOlder: () => conversation.frame && look(conversation.frame, true),
  };
}

function sizeOf({ element }: MessageFrame): string {
  return `${element.clientWidth} ${element.clientHeight}`;
}

function topOf(element: Element): number {
  return element.getBoundingClientRect().top;
}

/** The first message that begins in view. */
function firstInView({ element, container }: MessageFrame): Element | undefined {
  const top = topOf(element);
  let from = 0;
  let to = container.children.length - 1;
  while (from < to) {
    const middle = (from + to) >> 1;
    const item = container.children[middle] as Element;
    // What is folded up has no place.
    if (topOf(item) >= top || !item.getClientRects().length) to = middle;
    else from = middle + 1;
  }
  return container.children[from];
}
