import { whenPointerIdle } from "./userActivity.ts";

/**
 * Returns a function that draws once after the current task, however often it is called. Widgets raise events while
 * they are being drawn, and drawing a view again at that moment would break off the first drawing.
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

/**
 * Like `scheduleDraw`, for content that changes all the time, such as presence. Throttled, and draws only while the
 * pointer rests, so that no row moves away before a click.
 */
export function scheduleIdleDraw(draw: () => void, intervalMs = 500): () => void {
  let isWaiting = false;
  const drawNow = () => {
    isWaiting = false;
    draw();
  };
  return () => {
    if (isWaiting) return;
    isWaiting = true;
    setTimeout(whenPointerIdle, intervalMs, drawNow);
  };
}
