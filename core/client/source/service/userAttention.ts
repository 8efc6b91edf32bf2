/**
 * What the user can see at the moment. Only messages that the user sees count as read. Dialogs have the IDs of
 * `GetChatTypeID`.
 */
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import { type Card, showCard } from "../ui/cards.ts";
import { runUnsolicited } from "../ui/keyboardFocus.ts";
import { isChatShown, isPageCovered, isWindowOpen, openOrShowCard } from "../ui/unsolicited.ts";
import { onWindowEvent } from "../ui/userActivity.ts";
import { ovConst } from "./ovConst.ts";
import { session } from "./session.ts";

/** Whether the dialog is open and no page covers the conversation. */
export function isDialogShown(root: RootScope, dialog: string): boolean {
  return root.GetChatTypeID() === dialog && root.visibleFrame() === "ChatFrame";
}

/** Whether the session has ended behind the chat, where the user may still be writing. */
export const isSessionOver = (): boolean => session.phase === "out" && isChatShown();

/** Whether the user is idle, and may be using another computer. */
let isAway = false;

export function markUserAway(): void {
  isAway = true;
}

/** Returns whether the user was away. */
export function markUserBack(): boolean {
  const wasAway = isAway;
  isAway = false;
  return wasAway;
}

/** Whether the pictures of a call or a video fill the window and hide everything else. */
export function isMediaFullscreen(): boolean {
  const { document } = globalThis;
  if (document?.fullscreenElement) return true;
  // Called for every keystroke and message, so only the possible parents are searched. The rest of the page may be
  // large.
  const isFull = (window: Element) => window.matches('.ov-media-window[data-mode="full"]');
  if ([...(document?.body.children ?? [])].some(isFull)) return true;
  return Boolean(document?.querySelector("#webinarMediaWrapper .webinar-media-maximized"));
}

/** Called when something that hid the dialog is gone. Messages in it count as read from now on. */
export function recheckReadState(root: RootScope, hasScrolled = false): void {
  if (ovConst.isWindowFocused) root.$broadcast("on_mainWindowFocused", [hasScrolled]);
}

/**
 * `hasFocus` as well, because the host reports a lost focus with a delay, in which new messages would count as read.
 */
const isWindowFocused = (): boolean => ovConst.isWindowFocused && globalThis.document?.hasFocus() !== false;

/**
 * Set when something has opened without a user action. Until the next sign of the user, nothing in it counts as read.
 */
let unseenIn: RootScope | undefined;
const navigationKeys = /^(Tab|Arrow|Page|Home|End)/;
for (const sign of ["pointermove", "pointerdown", "wheel", "keydown", "focus"] as const) {
  onWindowEvent(sign, (event) => {
    const root = unseenIn;
    if (!root || (event instanceof KeyboardEvent && !navigationKeys.test(event.key))) return;
    unseenIn = undefined;
    recheckReadState(root);
  });
}

/** Whether the user is active in this window and has noticed what is open. */
export const isUserPresent = (): boolean => isWindowFocused() && !isAway && !unseenIn;

/** Whether the user has the dialog in view, so that new messages in it need no notification. */
export function isDialogInForeground(root: RootScope, dialog: string): boolean {
  return isWindowFocused() && !isAway && isDialogShown(root, dialog) && !isMediaFullscreen() && !isPageCovered();
}

/** Dialogs in which the user has scrolled up, so that the end isn't visible. */
const scrolledUpDialogs = new Set<string>();

/** Called when the user scrolls to the end of a dialog or away from it. */
export function setEndVisible(root: RootScope, dialog: string, isSeen: boolean): void {
  if (!isSeen) scrolledUpDialogs.add(dialog);
  else if (scrolledUpDialogs.delete(dialog)) recheckReadState(root, true);
}

/** Whether the user sees the end of the dialog, so that new messages count as read. */
export function isReadingNewest(root: RootScope, dialog: string): boolean {
  return isUserPresent() && isDialogInForeground(root, dialog) && !scrolledUpDialogs.has(dialog);
}

interface Offer {
  kind: Card["kind"];
  /** What `open` shows: the ID of a dialog or window, or the name of a page or tool. */
  target: string;
  text: string;
  open: () => void;
  /** Aborted when there is nothing to open any more. */
  signal?: AbortSignal;
}

/**
 * Opens something in the page without a user action, or offers it on a card while the user is active. What has opened
 * before and wasn't seen yet stays open, because it may have left no other trace.
 */
export function openOrOffer(root: RootScope, { kind, target, text, open, signal }: Offer): void {
  const isOpen = () =>
    isDialogShown(root, target) ||
    root.visibleFrame() === target ||
    root.visibleTool() === target ||
    isWindowOpen(target);
  // People may have the same name, so the text alone doesn't identify the card.
  // A notice of the administrators leaves no other trace.
  const expire = kind === "notice" ? undefined : () => {};
  const card = { kind, key: `${target} ${text}`, text, open, isOpen, signal, expire };
  openOrShowCard(card, () => (unseenIn ? showCard(card) : openUnsolicited(root, open)));
}

/** Opens something without giving it the focus. It counts as seen with the user's next action. */
export function openUnsolicited(root: RootScope, open: () => void): void {
  const location = () => `${root.visibleFrame()} ${root.GetChatTypeID()}`;
  const before = { location: location(), unseen: unseenIn };
  unseenIn = root;
  runUnsolicited(open);
  if (location() === before.location) unseenIn = before.unseen;
}
