/**
 * A function that draws once after everything that is going on, however often it is called meanwhile. Widgets raise
 * events while they are drawn; a view that drew itself anew right then would cut its own drawing short.
 */
export function drawSoon(draw: () => void): () => void {
  let waiting = false;
  return () => {
    if (waiting) return;
    waiting = true;
    queueMicrotask(() => {
      waiting = false;
      draw();
    });
  };
}

const calm = 500;
/** When the mouse or its wheel was last moved or pressed, and whether it is held down: the main button marks and drags. */
let lastAim = Number.NEGATIVE_INFINITY;
let isHeld = false;
let lastPress = Number.NEGATIVE_INFINITY;
for (const type of ["pointerdown", "pointermove", "pointerup", "pointercancel", "wheel"] as const) {
  const note = ({ buttons }: MouseEvent) => {
    lastAim = performance.now();
    if (type === "pointerdown") lastPress = lastAim;
    // Should the page miss that it is let go, the next move tells.
    isHeld = buttons === 1;
  };
  globalThis.addEventListener?.(type, note, { capture: true });
}

// Whoever goes through a list with the keys is about to press Enter. In a field they move through its text.
const goThrough = ({ key, target }: KeyboardEvent) => {
  const isInField = (target as Partial<Element>).matches?.("input, textarea");
  if (!isInField && /^(Arrow|Page|Home|End)/.test(key)) lastAim = performance.now();
};
globalThis.addEventListener?.("keydown", goThrough, { capture: true });

export const isMouseDown = (): boolean => isHeld;

/** Nobody takes longer to get to a row. Whoever moves the mouse all the time elsewhere wants to see what is new, too. */
const longestWay = 2000;
const rowUnderMouse = ":is(.ov-item, [role=option], [role=treeitem]):hover";

/** Somebody is about to press, or hasn't let go yet. What is new waits for him, but not for long: `since` tells when it came. */
export function isAiming(since = Number.POSITIVE_INFINITY): boolean {
  const now = performance.now();
  if (isHeld || now - lastAim >= calm) return isHeld;
  // After each press the hand is on its way to the next one.
  return now - Math.max(since, lastPress) < longestWay || document.querySelector(rowUnderMouse) !== null;
}

/**
 * Acts at once, or as soon as the mouse rests: nobody moves away from under a hand that is about to press. What is written
 * next would go to somebody else.
 */
export function whenStill(act: () => void, since = performance.now()): void {
  if (isAiming(since)) setTimeout(whenStill, 100, act, since);
  else act();
}

/** Draws soon what changes all the time among thousands of people, such as who is there: keyboard and mouse come first. */
export function drawCalmly(draw: () => void, pause = calm): () => void {
  let isWaiting = false;
  const drawNow = () => {
    isWaiting = false;
    draw();
  };
  return () => {
    if (isWaiting) return;
    isWaiting = true;
    setTimeout(() => whenStill(drawNow), pause);
  };
}
