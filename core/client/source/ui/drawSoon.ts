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
/** When the mouse was last moved or pressed. */
let lastAim = Number.NEGATIVE_INFINITY;
for (const type of ["pointermove", "pointerdown"]) {
  globalThis.addEventListener?.(type, () => (lastAim = performance.now()), { capture: true });
}

/** So many milliseconds are left until the mouse counts as resting. */
const restless = (): number => lastAim + calm - performance.now();

/** Somebody may be about to press. */
export const isAiming = (): boolean => restless() > 0;

/**
 * Acts at once, or as soon as the mouse rests: nobody moves away from under a hand that is about to press. What is written
 * next would go to somebody else.
 */
export function whenStill(act: () => void): void {
  if (isAiming()) setTimeout(() => whenStill(act), restless());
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
