import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { isHistoryWanted } from "../ovDialogsList/wantedHistory.ts";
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
export function shorten(root: RootScope, frame: MessageFrame): void {
  const { most, kept } = frame.isShown ? inView : frame.element.dataset.away === "new" ? unseen : away;
  if (frame.container.childElementCount <= most || !frame.isAtEnd) return;
  if (frame.chatType === "UIN") {
    root.$broadcast("clearPrivHistory", [frame.chatID, kept]);
  } else if (frame.chatType === "UID" && isHistoryWanted("UID")) {
    root.$broadcast("clearConfHistory", [frame.chatID, kept]);
  }
}
