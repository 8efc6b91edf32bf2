/** What the user has before his eyes, and under his hands: only what he sees is read. Dialogs are named as `GetChatTypeID` names them. */
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import type { Card } from "../ui/cards.ts";
import { watch } from "../ui/hands.ts";
import { byItself } from "../ui/keyboard.ts";
import { isPageCovered, openUnlessBusy } from "../ui/unasked.ts";
import { ovConst } from "./ovConst.ts";

/** The middle of the window shows the dialog, and no page lies over the conversation. */
export function isInView(root: RootScope, dialog: string): boolean {
  return root.GetChatTypeID() === dialog && root.visibleFrame() === "ChatFrame";
}

/** The user has left this computer, maybe for another one. */
let isAbsent = false;

export function leaveComputer(): void {
  isAbsent = true;
}

/** True when he had left. */
export function returnToComputer(): boolean {
  const wasAbsent = isAbsent;
  isAbsent = false;
  return wasAbsent;
}

/** The pictures of a call, or a film, fill the window: nothing behind them is seen, and nobody writes there. */
export function isFilledByPictures(): boolean {
  const { document } = globalThis;
  if (document?.fullscreenElement) return true;
  // Each key and each message asks, so only their places are searched: a long day fills the rest of the page.
  const isFull = (window: Element) => window.matches('.ov-media-window[data-mode="full"]');
  if ([...(document?.body.children ?? [])].some(isFull)) return true;
  return Boolean(document?.querySelector("#webinarMediaWrapper .webinar-media-maximized"));
}

/** What kept him from seeing the dialog is gone. */
export function seeAgain(root: RootScope): void {
  if (ovConst.isWindowFocused) root.$broadcast("on_mainWindowFocused");
}

/** The host tells a moment late that somebody has left the window: what comes meanwhile would count as read. */
const hasFocus = (): boolean => ovConst.isWindowFocused && globalThis.document?.hasFocus() !== false;

/** Something has come up by itself, and its user has given no sign since: nothing in it counts as read. */
let unseen: RootScope | undefined;
const scrolling = /^(Tab|Arrow|Page|Home|End)/;
for (const sign of ["pointermove", "pointerdown", "wheel", "keydown", "focus"] as const) {
  watch(sign, (event) => {
    const root = unseen;
    if (!root || (event instanceof KeyboardEvent && !scrolling.test(event.key))) return;
    unseen = undefined;
    seeAgain(root);
  });
}

/** The user is at this window, and knows what is open: what opens now is seen. */
export const isPresent = (): boolean => hasFocus() && !isAbsent && !unseen;

/** The user has the dialog open before him: what is said there now needs no notice. */
export function isInFront(root: RootScope, dialog: string): boolean {
  return hasFocus() && !isAbsent && isInView(root, dialog) && !isFilledByPictures() && !isPageCovered();
}

/** Dialogs in which he has gone back to what was said before: their end is out of view. */
const leftEnds = new Set<string>();

/** Whoever is back there has what came meanwhile before his eyes. */
export function seeEnd(root: RootScope, dialog: string, isSeen: boolean): void {
  if (!isSeen) leftEnds.add(dialog);
  else if (leftEnds.delete(dialog)) seeAgain(root);
}

/** The user is looking at the end of the dialog: what is said there now is read. */
export function isLookingAt(root: RootScope, dialog: string): boolean {
  return isPresent() && isInFront(root, dialog) && !leftEnds.has(dialog);
}

let offers = new AbortController();

/** Opens something in the page without a user action, or offers it on a card while the user is active. */
export function openUnasked(root: RootScope, open: () => void, text: string, kind: Card["kind"]): void {
  const card = {
    ...{ kind, text, open, expire() {} },
    /** Read when the card is shown: it may have waited for the mouse to rest. */
    get signal() {
      return offers.signal;
    },
  };
  openUnlessBusy(card, () => openByItself(root, open));
}

/** Called when the user opens something else in the page, or what was offered. */
export function withdrawOffers(): void {
  offers.abort();
  offers = new AbortController();
}

/** Opens it without the keyboard. It counts as seen with the first sign of the user. */
export function openByItself(root: RootScope, open: () => void): void {
  const place = () => `${root.visibleFrame()} ${root.GetChatTypeID()}`;
  const before = { place: place(), unseen };
  unseen = root;
  byItself(open);
  if (place() === before.place) unseen = before.unseen;
}
