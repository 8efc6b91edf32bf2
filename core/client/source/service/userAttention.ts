/** What the user has before his eyes, and under his hands: only what he sees is read. Dialogs are named as `GetChatTypeID` names them. */
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import type { Card } from "../ui/cards.ts";
import { runUnsolicited } from "../ui/keyboardFocus.ts";
import { isPageCovered, openOrShowCard } from "../ui/unsolicited.ts";
import { onWindowEvent } from "../ui/userActivity.ts";
import { ovConst } from "./ovConst.ts";

/** The middle of the window shows the dialog, and no page lies over the conversation. */
export function isDialogShown(root: RootScope, dialog: string): boolean {
  return root.GetChatTypeID() === dialog && root.visibleFrame() === "ChatFrame";
}

/** The user has left this computer, maybe for another one. */
let isAway = false;

export function markUserAway(): void {
  isAway = true;
}

/** True when he had left. */
export function markUserBack(): boolean {
  const wasAway = isAway;
  isAway = false;
  return wasAway;
}

/** The pictures of a call, or a film, fill the window: nothing behind them is seen, and nobody writes there. */
export function isMediaFullscreen(): boolean {
  const { document } = globalThis;
  if (document?.fullscreenElement) return true;
  // Each key and each message asks, so only their places are searched: a long day fills the rest of the page.
  const isFull = (window: Element) => window.matches('.ov-media-window[data-mode="full"]');
  if ([...(document?.body.children ?? [])].some(isFull)) return true;
  return Boolean(document?.querySelector("#webinarMediaWrapper .webinar-media-maximized"));
}

/** What kept him from seeing the dialog is gone. */
export function recheckReadState(root: RootScope): void {
  if (ovConst.isWindowFocused) root.$broadcast("on_mainWindowFocused");
}

/** The host tells a moment late that somebody has left the window: what comes meanwhile would count as read. */
const isWindowFocused = (): boolean => ovConst.isWindowFocused && globalThis.document?.hasFocus() !== false;

/** Something has come up by itself, and its user has given no sign since: nothing in it counts as read. */
let unnoticedIn: RootScope | undefined;
const navigationKeys = /^(Tab|Arrow|Page|Home|End)/;
for (const sign of ["pointermove", "pointerdown", "wheel", "keydown", "focus"] as const) {
  onWindowEvent(sign, (event) => {
    const root = unnoticedIn;
    if (!root || (event instanceof KeyboardEvent && !navigationKeys.test(event.key))) return;
    unnoticedIn = undefined;
    recheckReadState(root);
  });
}

/** The user is at this window, and knows what is open: what opens now is seen. */
export const isUserPresent = (): boolean => isWindowFocused() && !isAway && !unnoticedIn;

/** The user has the dialog open before him: what is said there now needs no notice. */
export function isDialogInForeground(root: RootScope, dialog: string): boolean {
  return isWindowFocused() && !isAway && isDialogShown(root, dialog) && !isMediaFullscreen() && !isPageCovered();
}

/** Dialogs in which he has gone back to what was said before: their end is out of view. */
const scrolledUpDialogs = new Set<string>();

/** Whoever is back there has what came meanwhile before his eyes. */
export function setEndVisible(root: RootScope, dialog: string, isSeen: boolean): void {
  if (!isSeen) scrolledUpDialogs.add(dialog);
  else if (scrolledUpDialogs.delete(dialog)) recheckReadState(root);
}

/** The user is looking at the end of the dialog: what is said there now is read. */
export function isReadingNewest(root: RootScope, dialog: string): boolean {
  return isUserPresent() && isDialogInForeground(root, dialog) && !scrolledUpDialogs.has(dialog);
}

let cardSignal = new AbortController();

/** Opens something in the page without a user action, or offers it on a card while the user is active. */
export function openOrOffer(root: RootScope, open: () => void, text: string, kind: Card["kind"]): void {
  const card = {
    ...{ kind, text, open, expire() {} },
    /** Read when the card is shown: it may have waited for the mouse to rest. */
    get signal() {
      return cardSignal.signal;
    },
  };
  openOrShowCard(card, () => openUnsolicited(root, open));
}

/** Called when the user opens something else in the page, or what was offered. */
export function withdrawCards(): void {
  cardSignal.abort();
  cardSignal = new AbortController();
}

/** Opens it without the keyboard. It counts as seen with the first sign of the user. */
export function openUnsolicited(root: RootScope, open: () => void): void {
  const place = () => `${root.visibleFrame()} ${root.GetChatTypeID()}`;
  const before = { place: place(), unseen: unnoticedIn };
  unnoticedIn = root;
  runUnsolicited(open);
  if (place() === before.place) unnoticedIn = before.unseen;
}
