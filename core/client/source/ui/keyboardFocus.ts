/**
 * Who has the keyboard: only its user moves it. What he has asked for takes the focus when it opens. What comes by itself
 * leaves it where it is, and the conversation takes no letter (`mayWrite`) before he has opened what is shown there, or has
 * gone into it.
 */
import { serverTimeoutMs } from "../../modules/cmd/serverTimeout.ts";
import { isTextKey, onWindowEvent } from "./userActivity.ts";

/** What opens so soon after a press, in milliseconds, is its answer. */
const userActionMs = 1000;
let lastAction: { time: number } | undefined;

/** The user has just chosen something, be it where the page doesn't hear of it, as in a notification. */
export function noteUserAction(): void {
  lastAction = { time: performance.now() };
}
for (const type of ["pointerdown", "click", "drop", "paste"] as const) onWindowEvent(type, noteUserAction);
onWindowEvent("keydown", (event) => {
  if (isTextKey(event)) {
    lastAction = undefined;
    return;
  }
  noteUserAction();
  // A sentence ends with such a key as well: it asks for what opens at once, and for nothing later.
  const thisAction = lastAction;
  setTimeout(() => {
    if (lastAction === thisAction) lastAction = undefined;
  });
});

/** Whether what opens now is the result of a user action; undefined if the last press decides. */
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

/** Runs `act` so that whatever it opens doesn't count as the result of a user action. */
export const runUnsolicited = <T>(act: () => T): T => runAs(false, act);

/** Runs `act` so that whatever it opens takes the focus: it answers the user, however long that took. */
export const runAsResult = <T>(act: () => T): T => runAs(true, act);

let resultTimer: ReturnType<typeof setTimeout> | undefined;

/** He waits for something that he has asked for. Until it is there, nobody gets what he types. */
export const isAwaiting = (): boolean => resultTimer !== undefined;

/** What opens now is the answer to its user: it takes the keyboard. */
export const isUserInitiated = (): boolean =>
  isAwaiting() || (isResult ?? (lastAction !== undefined && performance.now() - lastAction.time < userActionMs));

/** What he has asked for, if he has, takes its time. */
export function awaitResult(): void {
  if (!isUserInitiated()) return;
  clearTimeout(resultTimer);
  resultTimer = setTimeout(cancelResultWait, serverTimeoutMs);
  notifyListeners();
}

/** It is there, or he has gone on to something else. */
export function endResultWait(): void {
  if (!isAwaiting()) return;
  clearTimeout(resultTimer);
  resultTimer = undefined;
  notifyListeners();
}

/** It doesn't come. The rest of a sentence that was for it is not for the open dialog. */
export function cancelResultWait(): void {
  if (!isAwaiting()) return;
  isConversationEntered = false;
  endResultWait();
}

/** What is shown in the middle of the window is there because of its user. */
let isConversationEntered = true;
const listeners: (() => void)[] = [];

/** What has opened over the page without a user action, and whether the user has gone into a field of it. */
const covers = new Map<Element, boolean>();

export const isKeyboardCovered = (): boolean => covers.size > 0;

/** Keeps keystrokes from everything behind the element until `signal` aborts. */
export function coverKeyboard(element: Element, signal: AbortSignal): void {
  covers.set(element, false);
  notifyListeners();
  const enter = ({ target }: Event) => (target as Element).matches("input, textarea") && covers.set(element, true);
  element.addEventListener("focusin", enter, { signal });
  const uncover = () => {
    covers.delete(element);
    notifyListeners();
  };
  signal.addEventListener("abort", uncover, { once: true });
}

/** Whether the conversation takes keystrokes. */
export const isConversationInputEnabled = (): boolean => isConversationEntered && !isAwaiting() && !isKeyboardCovered();

/** Whether keystrokes without a target may go to the text in view. Not to that of a window the user hasn't entered. */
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

/** Calls back whenever `mayWrite` may have another answer. */
export function onConversationInputChange(changed: () => void): void {
  listeners.push(changed);
}

function notifyListeners(): void {
  for (const changed of listeners) changed();
}
