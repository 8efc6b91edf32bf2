/** What the user has before his eyes, and under his hands: only what he sees is read. Dialogs are named as `GetChatTypeID` names them. */
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import { isMouseDown, whenStill } from "../ui/drawSoon.ts";
import { isPageCovered } from "../ui/pageWindow.ts";
import { isPaste, isText } from "../ui/passTyping.ts";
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

/** Leads back to where the user was until a moment ago, when something else opened by itself. */
let goBack: (() => void) | undefined;

/** The user is at this window, and knows what is open: what opens now is seen. */
export const isPresent = (): boolean => hasFocus() && !isAbsent && !goBack;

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

/** Hears of an event before anybody can keep it to himself. */
function watch<Type extends keyof WindowEventMap>(type: Type, note: (event: WindowEventMap[Type]) => void): void {
  globalThis.addEventListener?.(type, note, { capture: true });
}

/** Between two words, or two messages, somebody who writes may think as long. */
const thinking = 10_000;
/** On a clock that nobody sets back: the computer's own may be by hours, soon after the start. */
let lastTyped = Number.NEGATIVE_INFINITY;
watch("input", () => {
  lastTyped = performance.now();
});
// To go through a list, a text or some buttons with the keys is as good as typing.
watch("keydown", ({ key }) => {
  if (/^(Arrow|Page|Home|End|Tab)/.test(key)) lastTyped = performance.now();
});
/** Whoever clicks on a dialog, a person or a field begins to write there so soon. */
const beginning = 2000;
let lastChosen = Number.NEGATIVE_INFINITY;
// Whoever takes the mouse has the keyboard back when he wants it. He may also send with it, and write on.
watch("pointerdown", ({ target }) => {
  const place = target as Partial<Element>;
  if (!place.closest?.("#inputWrapper")) lastTyped = Number.NEGATIVE_INFINITY;
  const isPlace = place.closest?.(".ov-item, [role=treeitem], input, textarea");
  lastChosen = isPlace ? performance.now() : Number.NEGATIVE_INFINITY;
});

/** The mouse drags something that came from elsewhere. */
let lastDragged = Number.NEGATIVE_INFINITY;
watch("dragover", () => {
  lastDragged = performance.now();
});

/** What a hand has begun, it ends where it began: a menu, the choices of a field, a drag. */
function isInHand(): boolean {
  const opened = "vaadin-context-menu[opened] :focus, vaadin-date-picker[opened], option:focus, #smilesWindow";
  return isMouseDown() || performance.now() - lastDragged < 1000 || document.querySelector(opened) !== null;
}

/** Whoever has marked a text is about to copy it. */
export const hasMarkedText = (): boolean => Boolean(getSelection()?.toString().trim());

/** The pages of the server's modules and of plugins keep to themselves what is typed there. */
const isInFrame = () => document.activeElement?.matches("iframe") === true;

/** A menu, or the emoji, may also have been left open. */
const longestHold = 10_000;

/** Whoever is in the middle of a word finishes it where he began: a window that came up now would get the next key. */
export async function pauseInTyping(): Promise<void> {
  const begin = performance.now();
  const isBusy = () =>
    performance.now() - lastTyped < 2000 ||
    (isInHand() && performance.now() - begin < longestHold) ||
    // The browser tells at least that a key was pressed in a frame, for some seconds.
    (isInFrame() && navigator.userActivation.isActive);
  while (isBusy()) await new Promise((later) => setTimeout(later, 500));
}

const isShown = (selector: string) =>
  [...document.querySelectorAll(selector)].some((element) => element.checkVisibility());

/**
 * Changes of the profile, and the people chosen for a broadcast, go with the page on which they still wait for their button.
 * A voice message goes to the dialog that is open when it is sent.
 */
const boundToPlace = "#saveProfile, #sendBroadcast:enabled, #voiceMessage";
export const isPlaceNeeded = (): boolean => isShown(boundToPlace);

/**
 * What has been entered still waits for its button, or a message or a question for its answer. The notice of a lost
 * connection needs none.
 */
const unfinished = `${boundToPlace}, #replyBlockWrapper, #crtConfCreate, #publishNotice, vaadin-confirm-dialog[opened]:not(:has(.ovFlyLoader)) vaadin-button`;

/** The user is writing, in whatever field, or about to. What opens by itself then must not take the keyboard from him. */
export function isWriting(): boolean {
  if (
    performance.now() - lastTyped < thinking ||
    performance.now() - lastChosen < beginning ||
    isInHand() ||
    isPageCovered()
  )
    return true;
  if (isInFrame() || hasMarkedText()) return true;
  if (isShown(unfinished)) return true;
  // Whoever looks something up goes on in the conversation, wherever the focus is meanwhile.
  const fields = [document.activeElement, document.getElementById("enterChatTextChatFrame")];
  return fields.some(
    (field) => field?.matches("input, textarea") && field.checkVisibility() && (field as HTMLInputElement).value !== "",
  );
}

let lastUnasked: (() => void) | undefined;

/**
 * Opens what nobody has asked for, unless the user writes. A hand that is on its way comes first: it is about to press what
 * it sees, or to write there. Of what comes meanwhile only the last is opened: nobody would see the others, and they would
 * count as read.
 */
export function openUnasked(root: RootScope, open: () => void, otherwise?: () => void): void {
  lastUnasked = open;
  const act = () => (lastUnasked !== open || isWriting() ? otherwise?.() : surprise(root, open, otherwise));
  // Whoever writes now may have sent it by then.
  if (isWriting()) otherwise?.();
  else whenStill(act);
}

/** Nobody notices so quickly that something else is open, in milliseconds: what he types is for what was there. */
const noticing = 1000;

function surprise(root: RootScope, open: () => void, otherwise?: () => void): void {
  const before = root.GetChatTypeID();
  // Pages with a row in the list, such as the one for a broadcast, have their name there.
  const isThere = () => isInView(root, before) || before.startsWith(`${root.visibleFrame()}-`);
  if (isPresent() && isThere()) {
    const focused = document.activeElement as HTMLElement | null;
    goBack = () => {
      root.$broadcast("selectDialog", [before]);
      focused?.focus({ preventScroll: true });
      otherwise?.();
    };
  }
  open();
  const notice = () => {
    goBack = undefined;
    seeAgain(root);
  };
  if (!goBack) return;
  if (isThere()) notice();
  // Of a page, such as the board, nobody wants anything with a letter before he has clicked there.
  else setTimeout(() => root.visibleFrame() === "ChatFrame" && notice(), noticing);
}

/** A capital, a sign with an accent or another language begins with such a key. */
const preparing = /^(Shift|Control|Alt|AltGraph|Meta|CapsLock|Dead|Process)$/;
watch("keydown", (event) => {
  const go = goBack;
  if (!go || preparing.test(event.key)) return;
  goBack = undefined;
  // No text begins with a blank, which scrolls a page.
  if ((isText(event) && event.key !== " ") || isPaste(event)) go();
});
/** With a click, be it on a notification, he chooses where he goes on. */
export function stayHere(): void {
  goBack = undefined;
}
watch("pointerdown", stayHere);
