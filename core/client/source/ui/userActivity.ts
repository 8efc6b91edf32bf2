/**
 * What the user does at this window, for everything that opens or moves by itself and has to wait until they are idle.
 */

/** Listens in the capture phase, before any other handler can stop the event. */
export function onWindowEvent<Type extends keyof WindowEventMap>(
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
): void {
  globalThis.addEventListener?.(type, listener, { capture: true });
}

/** Whether the key writes a character. With AltGr, which some letters need, both Ctrl and Alt may be set. */
export function isTextKey({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  return key.length === 1 && !metaKey && ctrlKey === altKey;
}

/** Whether the key pastes text, or undoes or repeats a change of it. */
export function isEditKey({ key, code, ctrlKey, shiftKey, altKey, metaKey }: KeyboardEvent): boolean {
  return !altKey && !metaKey && ((/^Key[VYZ]$/.test(code) && ctrlKey) || (key === "Insert" && shiftKey));
}

let lastPointerEvent = Number.NEGATIVE_INFINITY;
let lastInput = Number.NEGATIVE_INFINITY;
/** Whether the main button is held down, to select or drag. */
let isMainButtonDown = false;
for (const type of ["pointerdown", "pointermove", "pointerup", "pointercancel", "wheel", "dragover"] as const) {
  onWindowEvent(type, ({ buttons }) => {
    lastPointerEvent = performance.now();
    // Moving the mouse isn't input, unless a button is held down to select or drag.
    if (type !== "pointermove" || buttons) lastInput = lastPointerEvent;
    // If the page misses the release of the button, the next move corrects this.
    isMainButtonDown = buttons === 1;
  });
}
onWindowEvent("keydown", () => {
  lastInput = performance.now();
});

export const isMouseDown = (): boolean => isMainButtonDown;

/** After this time without a move, the pointer isn't about to click something. */
const pointerIdleMs = 500;
export const isMouseMoving = (): boolean => isMainButtonDown || performance.now() - lastPointerEvent < pointerIdleMs;

/** Calls `act` as soon as the pointer rests, so that nothing moves away before a click. */
export function whenPointerIdle(act: () => void): void {
  if (isMouseMoving()) setTimeout(whenPointerIdle, 100, act);
  else act();
}

/** As long as a user may think between two words or messages. */
const inputIdleMs = 10_000;

/** Call it after a step such as the login: input until then doesn't count as use of the page that opens now. */
export function resetUserActivity(): void {
  lastInput = Number.NEGATIVE_INFINITY;
}

/**
 * Whether the user has typed, clicked, scrolled or dragged recently. Input in frames (pages of server modules and
 * plugins) can't be observed, so a focused frame counts as activity.
 */
export const isUserActive = (): boolean =>
  performance.now() - lastInput < inputIdleMs || document.activeElement?.matches("iframe") === true;
