import { whenPointerIdle } from "./userActivity.ts";

/**
 * A function that draws once after everything that is going on, however often it is called meanwhile. Widgets raise
 * events while they are drawn; a view that drew itself anew right then would cut its own drawing short.
 */
export function scheduleDraw(draw: () => void): () => void {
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

/** Draws soon what others change all the time, such as who is there: no row moves away from under a hand. */
export function scheduleIdleDraw(draw: () => void, pause = 500): () => void {
  let isWaiting = false;
  const drawNow = () => {
    isWaiting = false;
    draw();
  };
  return () => {
    if (isWaiting) return;
    isWaiting = true;
    setTimeout(whenPointerIdle, pause, drawNow);
  };
}
