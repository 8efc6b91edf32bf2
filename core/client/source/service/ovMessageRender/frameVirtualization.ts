import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { isHistoryEnabled } from "../ovDialogsList/historySetting.ts";
import type { MessageFrame } from "../ovFramesList.ts";

/**
 * So many messages and notices a frame holds at most, and so many messages are left when it has more. Of the dialogs out of
 * view each has little more than a page, and of the hundreds that nobody has opened yet just the last words.
 */
const inView = { most: 400, kept: 200 };
const away = { most: 100, kept: 50 };
const unseen = { most: 20, kept: 10 };

/**
 * Lets the oldest messages of a long frame go: those of a whole day would take hundreds of megabytes. Their dialog brings
 * them back to whoever scrolls up to them. Where it would not, or where somebody is reading further up, all stay.
 */
export function dropOldMessages(root: RootScope, frame: MessageFrame): void {
  const { most, kept } = frame.isShown ? inView : frame.element.dataset.away === "new" ? unseen : away;
  if (frame.container.childElementCount > most && frame.isAtEnd) letGo(root, frame, kept);
}

function letGo(root: RootScope, frame: MessageFrame, kept: number): void {
  if (frame.chatType === "UIN") {
    root.$broadcast("clearPrivHistory", [frame.chatID, kept]);
  } else if (frame.chatType === "UID" && isHistoryEnabled("UID")) {
    root.$broadcast("clearConfHistory", [frame.chatID, kept]);
  }
}

/**
 * Folds up what stands far below somebody who reads on upwards, until he comes down again. With a whole day laid out below
 * him, each turn of the wheel would take longer than the one before.
 */
export function collapseDistant(frame: MessageFrame): void {
  const { isFolded, container, element } = frame;
  const { clientHeight: screen, scrollHeight, scrollTop } = element;
  const { top = 0 } = container.children[inView.most]?.getClientRects()[0] ?? {};
  if (top > 5 * screen) frame.fold(inView.most);
  else if (isFolded && scrollHeight - scrollTop < 3 * screen) {
    frame.fold([...container.children].findIndex((item) => item.hasAttribute("data-fold")) + inView.kept);
  }
}

/** He goes back to the end, and needs no more what he has read above. */
export function expandEnd(root: RootScope, frame: MessageFrame): void {
  if (!frame.isFolded) return;
  letGo(root, frame, inView.kept);
  frame.fold();
}
