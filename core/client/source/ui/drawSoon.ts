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

/** The same for what changes all the time among thousands of people, such as who is there: the keyboard comes first. */
export function drawCalmly(draw: () => void): () => void {
  let isWaiting = false;
  return () => {
    if (isWaiting) return;
    isWaiting = true;
    setTimeout(() => {
      isWaiting = false;
      draw();
    }, calm);
  };
}
