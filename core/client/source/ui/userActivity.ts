/** What the user's hands do at this window. What comes by itself makes way for them. */

/** Hears of an event before anybody can keep it to himself. */
export function onWindowEvent<Type extends keyof WindowEventMap>(
  type: Type,
  note: (event: WindowEventMap[Type]) => void,
): void {
  globalThis.addEventListener?.(type, note, { capture: true });
}

/** The key writes something. AltGr, which some letters need, may count as both. */
export function isTextKey({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  return key.length === 1 && !metaKey && ctrlKey === altKey;
}

/** The key pastes what was copied. */
export function isPasteKey({ key, code, ctrlKey, shiftKey, altKey, metaKey }: KeyboardEvent): boolean {
  return !altKey && !metaKey && ((code === "KeyV" && ctrlKey) || (key === "Insert" && shiftKey));
}

let lastPointerEvent = Number.NEGATIVE_INFINITY;
let lastInput = Number.NEGATIVE_INFINITY;
/** The main button is held down: it marks and drags. */
let isMainButtonDown = false;
for (const type of ["pointerdown", "pointermove", "pointerup", "pointercancel", "wheel", "dragover"] as const) {
  onWindowEvent(type, ({ buttons }) => {
    lastPointerEvent = performance.now();
    if (type === "pointerdown") lastInput = lastPointerEvent;
    // Should the page miss that it is let go, the next move tells.
    isMainButtonDown = buttons === 1;
  });
}
onWindowEvent("keydown", () => {
  lastInput = performance.now();
});

export const isMouseDown = (): boolean => isMainButtonDown;

/** A hand that has stopped for so long, in milliseconds, is not on its way to what it sees. */
const pointerIdleMs = 500;
export const isMouseMoving = (): boolean => isMainButtonDown || performance.now() - lastPointerEvent < pointerIdleMs;

/** Acts at once, or as soon as the mouse rests: nothing moves away from under a hand that is about to press. */
export function whenPointerIdle(act: () => void): void {
  if (isMouseMoving()) setTimeout(whenPointerIdle, 100, act);
  else act();
}

/** Between two words, or two messages, somebody who writes may think as long. */
const inputIdleMs = 10_000;

/** What the user has done so far is over, such as the login: it doesn't count as use of the page that opens now. */
export function resetUserActivity(): void {
  lastInput = Number.NEGATIVE_INFINITY;
}

/** He types or presses something. What he does in the pages of the server's modules and of plugins they keep to themselves. */
export const isUserActive = (): boolean =>
  performance.now() - lastInput < inputIdleMs || document.activeElement?.matches("iframe") === true;
