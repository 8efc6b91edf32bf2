import type { MessageFrame } from "../../service/ovFramesList.ts";
import { collapseDistant, expandEnd } from "../../service/ovMessageRender/frameVirtualization.ts";
import { setEndVisible } from "../../service/userAttention.ts";
import { isMouseDown } from "../../ui/userActivity.ts";
import type { Conversation } from "./openDialog.ts";

/** In pixels. This close to the end, new messages are scrolled into view. */
const nearEndPx = 150;
/**
 * In pixels. Less than this is left at the very end: scaled screens have fractional positions, and some are rounded.
 */
const atEndPx = 2;
const nearTopPx = 40;
const snapDelayMs = 1000;
/** The next page of history isn't requested before the last one is drawn, or this time has passed. */
const pageTimeoutMs = 650;
/** How long one turn of the wheel scrolls the messages. */
const wheelScrollMs = 300;

interface FrameScroll {
  /** Whether the end of the open dialog stays in view when messages arrive. */
  readonly isFollowing: boolean;
  /** Called when the dialog has become visible. */
  start(frame: MessageFrame): void;
  toEnd(smooth?: boolean): void;
  /** Loads older messages if the first one is in view. For keys, which cause no wheel event. */
  requestOlder(): void;
  /** Scrolls by almost a whole view: up (-1) or down (1). */
  turnPage(direction: -1 | 1): void;
}

/** Keeps the end of the open dialog in view until the user scrolls up, and loads older messages at the top. */
export function frameScroll(conversation: Conversation, loadOlder: () => void): FrameScroll {
  const { renderer } = conversation;
  const frames = renderer.framesList;
  let isFollowing = true;
  let lastTop = 0;
  let lastHeight = 0;
  let firstItem: Element | null = null;
  let size = "";
  let snapTimer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Runs while the user scrolls up or presses the mouse on a message. New messages don't scroll to the end meanwhile.
   */
  let pauseTimer: ReturnType<typeof setTimeout> | undefined;
  /** Whether the end was to be scrolled into view while `pauseTimer` ran, as for new messages. */
  let hasNewMessages = false;
  /** Whether the last mouse press was on the scroll bar. */
  let isOnScrollBar = false;
  /** The element that is scrolling smoothly to its end. */
  let scrollingElement: HTMLElement | undefined;

  const restOf = ({ element, isFolded }: MessageFrame) =>
    isFolded ? Number.POSITIVE_INFINITY : element.scrollHeight - element.scrollTop - element.clientHeight;

  function setFollowing(now: boolean): void {
    const { root, dialog, frame } = conversation;
    // The messages below the view count as read once the end has been scrolled into view.
    if (dialog && frame && (!now || restOf(frame) < atEndPx)) setEndVisible(root, dialog.id, now);
    if (now === isFollowing) return;
    isFollowing = now;
    conversation.draw();
  }

  /**
   * Removed messages or a larger window can bring the end into view without a scroll event. While the user scrolls up,
   * it may only be in view because the scroll has just begun.
   */
  function checkEnd(): void {
    const { frame, isVisible } = conversation;
    if (frame && isVisible && !pauseTimer && restOf(frame) < atEndPx) setFollowing(true);
  }

  function saveAnchor(frame: MessageFrame): void {
    lastTop = frame.element.scrollTop;
    lastHeight = frame.element.scrollHeight;
    firstItem = frame.container.firstElementChild;
    size = sizeOf(frame);
    frame.anchor = isFollowing ? undefined : firstLineInView(frame);
  }

  function moveToEnd(frame: MessageFrame, smooth = false): void {
    const { element } = frame;
    expandEnd(conversation.root, frame);
    // Messages that arrive faster than they can be read are shown without animation.
    const behavior = smooth && restOf(frame) < element.clientHeight ? "smooth" : "instant";
    scrollingElement = behavior === "smooth" ? element : undefined;
    element.scrollTo({ top: element.scrollHeight, behavior });
  }

  function pauseFollowing(): void {
    // The wheel doesn't stop a smooth scroll, which would carry the user on to the end.
    scrollingElement?.scrollTo({ top: scrollingElement.scrollTop, behavior: "instant" });
    scrollingElement = undefined;
    clearTimeout(pauseTimer);
    pauseTimer = setTimeout(() => {
      if (isMouseDown()) return pauseFollowing();
      pauseTimer = undefined;
      checkEnd();
      if (hasNewMessages && isFollowing) toEnd(true);
      hasNewMessages = false;
    }, wheelScrollMs);
  }

  /** Keeps a message in place while the user clicks or selects it. The end is scrolled into view afterwards. */
  function onMouseDown({ target, offsetX }: MouseEvent): void {
    isOnScrollBar = (target as Element).matches(".ov-frame") && offsetX >= (target as Element).clientWidth;
    const wasScrolling = scrollingElement !== undefined;
    pauseFollowing();
    hasNewMessages ||= wasScrolling;
  }

  /** Called when the frame was scrolled, or the user has tried to scroll it. */
  function onScroll(frame: MessageFrame, wantsOlder = false): void {
    if (wantsOlder) pauseFollowing();
    // A resize also moves the messages. `onResize` runs next and handles that.
    if (frame !== conversation.frame || !frame.isShown || size !== sizeOf(frame)) return;
    const { scrollTop, scrollHeight, clientHeight } = frame.element;
    const isDragged = isOnScrollBar && isMouseDown();
    // The scroll bar ends at the last message that is laid out. A user who drags it there wants the newest message.
    if (isDragged && frame.isFolded && scrollHeight - scrollTop - clientHeight < atEndPx) {
      toEnd();
      return;
    }
    // During a drag, a new layout would move the end of the scroll bar away from the mouse.
    if (!isDragged) collapseDistant(frame);
    const distance = restOf(frame);
    if (distance < atEndPx) scrollingElement = undefined;
    // When messages are removed, the frame scrolls up without the user, and is at its end.
    const isShortened = scrollHeight < lastHeight && distance < atEndPx;
    const isUp = scrollTop < lastTop && !isShortened;
    // Older messages that are inserted above move the others down without the user.
    const isShifted = scrollTop > lastTop && frame.container.firstElementChild !== firstItem;
    // The scroll event after a wheel event may report the same position, and so no direction.
    const isDown = scrollTop !== lastTop && !isUp && !isShifted;
    if (isUp && distance > nearEndPx) setFollowing(false);
    // On the way up nothing changes near the end: after a key, the frame no longer follows (see `turnPage`).
    if (isDown && distance <= nearEndPx) setFollowing(true);
    saveAnchor(frame);
    if (wantsOlder || isUp || isDown) clearTimeout(snapTimer);
    if (isDown && distance >= atEndPx && distance <= nearEndPx) {
      snapTimer = setTimeout(() => {
        if (pauseTimer) hasNewMessages = true;
        else if (isFollowing) toEnd(true);
      }, snapDelayMs);
    }
    if (scrollTop < nearTopPx && (wantsOlder || isUp) && !frame.uploadHistoryTimer) {
      frame.uploadHistoryTimer = setTimeout(() => {
        frame.uploadHistoryTimer = null;
      }, pageTimeoutMs);
      loadOlder();
    }
  }

  function toEnd(smooth = false): void {
    const frame = conversation.frame;
    if (!frame) return;
    moveToEnd(frame, smooth);
    setFollowing(true);
  }

  // If all messages fit into the view, nothing scrolls, and only the wheel event shows that the user wants older ones.
  frames.onScroll = (frame, event) => onScroll(frame, event instanceof WheelEvent && event.deltaY < 0);
  frames.onResize = (frame) => {
    if (frame !== conversation.frame || !frame.isShown) return;
    size = sizeOf(frame);
    if (isFollowing) moveToEnd(frame);
    // Rewrapped lines would push the message that is being read out of view. While the user scrolls up, setting the
    // position would stop that.
    else if (!pauseTimer) frame.restoreAnchor();
    // The user hasn't scrolled: the next event must not take this for a direction.
    lastTop = frame.element.scrollTop;
    checkEnd();
  };
  renderer.scrollDown = (id, { smooth = false } = {}) => {
    const frame = frames.get(id, true);
    if (!frame) return;
    if (conversation.isVisible && frame === conversation.frame) {
      checkEnd();
      if (!pauseTimer && isMouseDown()) pauseFollowing();
      if (pauseTimer) hasNewMessages = true;
      else if (isFollowing) moveToEnd(frame, smooth);
    } else if (frame !== conversation.frame || isFollowing) {
      // Shows the new messages when the dialog is opened.
      frame.scrollOnShow = () => {
        frame.scrollOnShow = undefined;
        moveToEnd(frame);
      };
    }
  };

  function turnPage(direction: -1 | 1): void {
    const frame = conversation.frame;
    if (!frame) return;
    const { element } = frame;
    if (direction < 0) {
      // First, because it stops a running smooth scroll.
      onScroll(frame, true);
      // Not only once the end is out of view: a resize before that would return to it.
      if (element.scrollTop > atEndPx) setFollowing(false);
    }
    element.scrollBy({ top: direction * element.clientHeight * 0.85, behavior: "smooth" });
  }

  return {
    get isFollowing() {
      return isFollowing;
    },
    start(frame) {
      for (const timer of [snapTimer, pauseTimer]) clearTimeout(timer);
      pauseTimer = undefined;
      hasNewMessages = false;
      const isNearEnd = restOf(frame) <= nearEndPx;
      // The dialog may have been hidden during a smooth scroll to its end.
      if (isNearEnd) moveToEnd(frame);
      setFollowing(isNearEnd);
      saveAnchor(frame);
      // Wheel and mouse events alone would miss scrolling by keys and by the browser.
      frame.element.onscroll ??= () => onScroll(frame);
      frame.element.onmousedown = onMouseDown;
      frame.element.onclick = ({ target }) => {
        // This button draws the next part of a long text. The user reads on there, not at the new end.
        if (!(target as Element).matches(".ov-more")) return;
        setFollowing(false);
        // Once the part is drawn, because the anchor is relative to the height of the message.
        setTimeout(saveAnchor, 0, frame);
      };
    },
    toEnd,
    requestOlder: () => conversation.frame && onScroll(conversation.frame, true),
    turnPage,
  };
}

function sizeOf({ element }: MessageFrame): string {
  return `${element.clientWidth} ${element.clientHeight}`;
}

/** Returns the first visible line. Finds its message by binary search. */
function firstLineInView({ element, container }: MessageFrame): MessageFrame["anchor"] {
  const viewTop = element.getBoundingClientRect().top;
  let from = 0;
  let to = container.children.length - 1;
  while (from < to) {
    const middle = (from + to) >> 1;
    const item = container.children[middle] as Element;
    // Folded messages have no position.
    if (item.getBoundingClientRect().bottom > viewTop || !item.getClientRects().length) to = middle;
    else from = middle + 1;
  }
  const message = container.children[from];
  if (!message) return undefined;
  const { top, height } = message.getBoundingClientRect();
  const lineTop = Math.max(top, viewTop);
  return { message, share: (lineTop - top) / (height || 1), top: lineTop };
}
