/**
 * Controls what opens without a user action: while the user is active, it neither covers the page nor takes the focus.
 */
import { type Card, showCard } from "./cards.ts";
import { coverKeyboard, isAwaiting, isKeyboardCovered, isUserInitiated } from "./keyboardFocus.ts";
import { focusOnNextTab } from "./nextTab.ts";
import { isUserActive, whenPointerIdle } from "./userActivity.ts";

/** Returns the window over the page, if any: the top one, which was opened last. */
export function coveringWindow(): Element | undefined {
  // Runs for each keystroke and each message, so it doesn't search the whole page.
  return [...(globalThis.document?.body.children ?? [])].findLast(
    (window) => window.matches(".ov-window:not(.ov-free-window)") && (window as Element & { opened: boolean }).opened,
  );
}

/** Whether a window over the page is open: the next keystroke is for its fields, and may belong to a password. */
export const isPageCovered = (): boolean => coveringWindow() !== undefined;

/** Whether the window over the page with this ID is open. */
export const isWindowOpen = (id: string): boolean => document.getElementById(id)?.matches("body > .ov-window") ?? false;

/** Whether a visible view holds input that closing it would lose. Views mark that with `data-unsaved`. */
export const hasUnsavedInput = (): boolean =>
  [...document.querySelectorAll("[data-unsaved]")].some((element) => element.checkVisibility());

/**
 * Without a visible chat, the user is logging in or waits for the start. Everything that opens then is part of that.
 */
export const isChatShown = (): boolean => document.querySelector("#ChatWrapper:not([hidden])") !== null;

/** Whether what opens now takes the focus. */
export const takesFocus = (): boolean => isUserInitiated() || !isChatShown();

/** Whether a confirmation box is open, which has the focus. */
export const isConfirmationOpen = (): boolean => document.querySelector("body > vaadin-confirm-dialog") !== null;

/** Whether the user is active, or has something open that another dialog or window would disturb. */
export const isUserBusy = (): boolean =>
  isUserActive() || isAwaiting() || hasUnsavedInput() || isPageCovered() || isKeyboardCovered() || isConfirmationOpen();

/**
 * The gate for everything that opens without a user action. Calls `openWhole` once the pointer rests, or shows the card
 * if the user is active or has something open.
 */
export function openOrShowCard(card: Card, openWhole: () => void): void {
  // A card about something that is open already still tells the user something, such as that their partner signals.
  const wasOpen = card.isOpen?.();
  whenPointerIdle(() => {
    if (card.signal?.aborted || (!wasOpen && card.isOpen?.())) return;
    if (isUserBusy()) showCard(card);
    else openWhole();
  });
}

/**
 * For what has opened over the page without a user action. Until `signal` aborts, keystrokes reach nothing behind the
 * element, and Tab or a click leads into it; then the focus returns to where it was. Esc calls `leave`.
 */
export function coverPage(element: HTMLElement, signal: AbortSignal, leave: (isInside: boolean) => void): void {
  const before = document.activeElement as HTMLElement | null;
  coverKeyboard(element, signal);
  before?.blur();
  focusOnNextTab(element, signal);
  const onEscape = (event: KeyboardEvent) => {
    const isInside = element.contains(document.activeElement);
    // The focus may be in a question or a menu above the element.
    if (event.key !== "Escape" || (!isInside && document.activeElement !== document.body)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    leave(isInside);
  };
  addEventListener("keydown", onEscape, { signal, capture: true });
  signal.addEventListener("abort", () => before?.focus({ preventScroll: true }), { once: true });
}
