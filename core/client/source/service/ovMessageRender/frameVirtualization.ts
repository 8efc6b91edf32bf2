import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { isHistoryEnabled } from "../ovDialogsList/historySetting.ts";
import type { MessageFrame } from "../ovFramesList.ts";

/**
 * Limits for the number of messages and notices in a frame: above `max`, all but the newest `kept` are removed. A
 * dialog out of view keeps little more than a page; one that was never opened, of which there may be hundreds, just the
 * latest messages.
 */
const inView = { max: 400, kept: 200 };
const hidden = { max: 100, kept: 50 };
const neverOpened = { max: 20, kept: 10 };

/**
 * Removes the oldest messages of a long frame: those of a whole day would take hundreds of megabytes. Scrolling up
 * loads them again. Does nothing if the dialog couldn't reload them, or the user is reading further up.
 */
export function dropOldMessages(root: RootScope, frame: MessageFrame): void {
  const { max, kept } = frame.isShown ? inView : frame.element.dataset.away === "new" ? neverOpened : hidden;
  if (frame.container.childElementCount > max && frame.isAtEnd) removeOld(root, frame, kept);
}

function removeOld(root: RootScope, frame: MessageFrame, kept: number): void {
  if (frame.chatType === "UIN") {
    root.$broadcast("clearPrivHistory", [frame.chatID, kept]);
  } else if (frame.chatType === "UID" && isHistoryEnabled("UID")) {
    root.$broadcast("clearConfHistory", [frame.chatID, kept]);
  }
}

/**
 * Hides the messages far below the view while the user reads upwards, and shows them again when the user scrolls down.
 * With a whole day laid out below, scrolling would get slower with each step.
 */
export function collapseDistant(frame: MessageFrame): void {
  const { isFolded, container, element } = frame;
  const { clientHeight: screen, scrollHeight, scrollTop } = element;
  const { top = 0 } = container.children[inView.max]?.getClientRects()[0] ?? {};
  // The browser drops folded messages from a selection.
  if (top > 5 * screen && getSelection()?.isCollapsed !== false) frame.layOut(inView.max);
  else if (isFolded && scrollHeight - scrollTop < 3 * screen) {
    frame.layOut([...container.children].findIndex((item) => item.hasAttribute("data-fold")) + inView.kept);
  }
}

/** Called when the user returns to the end: shows the hidden messages, and removes the old ones above. */
export function expandEnd(root: RootScope, frame: MessageFrame): void {
  if (!frame.isFolded) return;
  removeOld(root, frame, inView.kept);
  frame.layOut();
}
