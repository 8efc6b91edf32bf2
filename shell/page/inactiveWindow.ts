/** Keys that are meant for another program: the window has come forward by itself while its user writes there. */

/** A busy computer takes so long to bring the window forward. */
const longestWay = 5000;
let lastCall = Number.NEGATIVE_INFINITY;
/**
 * The window has come forward by itself. The browser gives it the keyboard with that, but its user still writes in another
 * program: until he turns to this one it takes no key, and counts as one without the keyboard.
 */
let isInactive = false;
export const isWindowInactive = (): boolean => isInactive;

/** What a page tells the one within it that has the keyboard. */
const comesForward = "orvane: the window comes forward";
/** A page that takes longer to answer, in milliseconds, is not waited for: somebody may be calling. */
const longestWait = 2000;

export async function waitForTypingPause(): Promise<void> {
  // Whoever writes in a page within this one is here already. The host doesn't know.
  if (!document.hasFocus()) await expectForeignKeys();
}

/** Its user has turned to the window: true when it had come forward by itself. */
export function acceptKeys(): boolean {
  const wasInactive = isInactive;
  isInactive = false;
  lastCall = Number.NEGATIVE_INFINITY;
  return wasInactive;
}

async function expectForeignKeys(): Promise<void> {
  isInactive = true;
  lastCall = performance.now();
  const { activeElement } = document;
  if (!(activeElement instanceof HTMLIFrameElement)) return;
  const { port1, port2 } = new MessageChannel();
  activeElement.contentWindow?.postMessage(comesForward, "*", [port2]);
  await new Promise((resolve) => {
    port1.onmessage = resolve;
    setTimeout(resolve, longestWait);
  });
  port1.close();
}

/** A page within this one learns it from that. */
export function hearOfWindow(): void {
  addEventListener("message", (event) => {
    if (event.source !== parent || event.data !== comesForward) return;
    event.stopImmediatePropagation();
    void expectForeignKeys().then(() => event.ports[0]?.postMessage("learnt"));
  });
}

/** Whoever pauses for so long, in milliseconds, may be looking at this window by then. */
const pause = 1000;

export function ignoreKeysUntilActive(turned?: () => void): void {
  let lastKey = performance.now();
  const passOver = (event: Event): void => {
    if (!isInactive) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    // The client tells why.
    if (event.timeStamp - lastKey > pause) dispatchEvent(new Event("keysheld"));
    lastKey = event.timeStamp;
  };
  for (const event of ["keydown", "beforeinput"]) addEventListener(event, passOver, { capture: true });
  addEventListener("focus", ({ timeStamp }) => {
    // The next time, its user has chosen it.
    if (timeStamp - lastCall < longestWay) lastCall = Number.NEGATIVE_INFINITY;
    else acceptKeys();
  });
  addEventListener("pointerdown", () => acceptKeys() && turned?.(), { capture: true });
}
