/**
 * Decides which element gets keystrokes. What opens as the result of a user action takes the focus; what opens by
 * itself doesn't. The input of the conversation accepts text only after the user has opened what is shown there, or has
 * focused it (`isConversationInputEnabled`).
 */
import { serverTimeoutMs } from "../../modules/cmd/serverTimeout.ts";
import { isTextKey, onWindowEvent } from "./userActivity.ts";

/** What opens within this time after a user action counts as its result. */
const userActionMs = 1000;
let lastAction: { time: number } | undefined;

/** Call it for user actions that the page gets no event for, such as a click on a system notification. */
export function noteUserAction(): void {
  lastAction = { time: performance.now() };
}
for (const type of ["pointerdown", "click", "drop", "paste"] as const) onWindowEvent(type, noteUserAction);
// Choosing a file usually takes longer than `userActionMs` after the click that opened the chooser.
onWindowEvent("change", ({ target }) => {
  if ((target as Element).matches("[type=file]")) noteUserAction();
});
onWindowEvent("keydown", (event) => {
  if (isTextKey(event)) {
    lastAction = undefined;
    return;
  }
  noteUserAction();
  // Keys such as Enter also end a sentence, so they only cover what opens synchronously.
  const thisAction = lastAction;
  setTimeout(() => {
    if (lastAction === thisAction) lastAction = undefined;
  });
});

/** Whether what opens now is the result of a user action; undefined if the time since the last action decides. */
let isResult: boolean | undefined;

function runAs<T>(isResultNow: boolean, act: () => T): T {
  const before = isResult;
  isResult = isResultNow;
  try {
    return act();
  } finally {
    isResult = before;
  }
}

/** Runs `act`. What it opens doesn't count as the result of a user action. */
export const runUnsolicited = <T>(act: () => T): T => runAs(false, act);

/** Runs `act`. What it opens takes the focus, even if the user asked for it long ago. */
export const runAsResult = <T>(act: () => T): T => runAs(true, act);

let resultTimer: ReturnType<typeof setTimeout> | undefined;

/**
 * Whether the user waits for a result that they have asked for. Until then, the input of the conversation is disabled.
 */
export const isAwaiting = (): boolean => resultTimer !== undefined;

/** Whether what opens now is the result of a user action, and so takes the focus. */
export const isUserInitiated = (): boolean =>
  isAwaiting() || (isResult ?? (lastAction !== undefined && performance.now() - lastAction.time < userActionMs));

/** Keeps the claim to the focus for a result that takes a while to load. Does nothing without a user action. */
export function awaitResult(): void {
  if (!isUserInitiated()) return;
  clearTimeout(resultTimer);
  resultTimer = setTimeout(cancelResultWait, serverTimeoutMs);
  notifyListeners();
}

/** Call it when the result is shown, or the user has gone on to something else. */
export function endResultWait(): void {
  if (!isAwaiting()) return;
  clearTimeout(resultTimer);
  resultTimer = undefined;
  notifyListeners();
}

/**
 * Call it when the result doesn't come. What the user is typing was meant for it, so the open dialog doesn't get the
 * rest.
 */
export function cancelResultWait(): void {
  if (!isAwaiting()) return;
  isConversationEntered = false;
  endResultWait();
}

/** Whether the user has opened what is shown in the middle of the window, or has focused its input. */
let isConversationEntered = true;
const listeners: (() => void)[] = [];

/** What has opened over the page without a user action, and whether the user has focused a field in it. */
const covers = new Map<Element, boolean>();

export const isKeyboardCovered = (): boolean => covers.size > 0;

/** Keeps keystrokes from everything behind the element until `signal` aborts. */
export function coverKeyboard(element: Element, signal: AbortSignal): void {
  covers.set(element, false);
  notifyListeners();
  const enter = ({ target }: Event) => {
    if (covers.get(element) || !(target as Element).matches("input, textarea")) return;
    covers.set(element, true);
    notifyListeners();
  };
  element.addEventListener("focusin", enter, { signal });
  const uncover = () => {
    covers.delete(element);
    notifyListeners();
  };
  signal.addEventListener("abort", uncover, { once: true });
}

/** Whether the input of the conversation accepts keystrokes. */
export const isConversationInputEnabled = (): boolean => isConversationEntered && !isAwaiting() && !isKeyboardCovered();

/**
 * Whether keystrokes without a focused field may go to the text input in view. Not while a window is open that the user
 * hasn't entered: they may be meant for that.
 */
export const isTypingRedirectAllowed = (): boolean => ![...covers.values()].includes(false);

export function enableConversationInput(): void {
  isConversationEntered = true;
  endResultWait();
  notifyListeners();
}

export function disableConversationInput(): void {
  isConversationEntered = false;
  notifyListeners();
}

/** `changed` is called whenever `isConversationInputEnabled` or `isTypingRedirectAllowed` may have changed. */
export function onConversationInputChange(changed: () => void): void {
  listeners.push(changed);
}

function notifyListeners(): void {
  for (const changed of listeners) changed();
}
