/**
 * Ignores keystrokes that are meant for another program: when the window comes forward by itself, the user may still be
 * typing there.
 */

/** How long a busy computer may take to bring the window forward. */
const maxActivationMs = 5000;
let lastActivation = Number.NEGATIVE_INFINITY;
/**
 * Set while the window is in front without a user action. The browser gives it the focus, but it ignores all keys and
 * counts as unfocused until the user turns to it.
 */
let isInactive = false;
export const isWindowInactive = (): boolean => isInactive;

/** The message with which a page passes this on to the embedded page that has the focus. */
const comesForward = "orvane: the window comes forward";
/** How long to wait for the embedded page. The window can't wait longer, for example during an incoming call. */
const maxWaitMs = 2000;

export async function ignoreKeysIfUnfocused(): Promise<void> {
  // If an embedded page has the focus, the user is already typing in this window. The host doesn't know that.
  if (!document.hasFocus()) await ignoreKeys();
}

/** Called when the user turns to the window. Returns true if it had come forward by itself. */
export function acceptKeys(): boolean {
  const wasInactive = isInactive;
  isInactive = false;
  lastActivation = Number.NEGATIVE_INFINITY;
  return wasInactive;
}

async function ignoreKeys(): Promise<void> {
  isInactive = true;
  lastActivation = performance.now();
  const { activeElement } = document;
  if (!(activeElement instanceof HTMLIFrameElement)) return;
  const { port1, port2 } = new MessageChannel();
  activeElement.contentWindow?.postMessage(comesForward, "*", [port2]);
  await new Promise((resolve) => {
    port1.onmessage = resolve;
    setTimeout(resolve, maxWaitMs);
  });
  port1.close();
}

/** Lets an embedded page learn from the page around it that the window comes forward. */
export function followParentWindow(): void {
  addEventListener("message", (event) => {
    if (event.source !== parent || event.data !== comesForward) return;
    event.stopImmediatePropagation();
    void ignoreKeys().then(() => event.ports[0]?.postMessage("learnt"));
  });
}

/** After a pause of this length, the user may be looking at this window and expect their keystrokes to arrive. */
const typingPauseMs = 1000;

/**
 * Installs the listeners that ignore keystrokes while the window is inactive. Calls `onActivated` when the user clicks
 * into such a window.
 */
export function ignoreKeysUntilActive(onActivated?: () => void): void {
  let lastKey = performance.now();
  const ignoreEvent = (event: Event): void => {
    if (!isInactive) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    // The client then explains why the keys are ignored.
    if (event.timeStamp - lastKey > typingPauseMs) dispatchEvent(new Event("keysheld"));
    lastKey = event.timeStamp;
  };
  for (const event of ["keydown", "beforeinput"]) addEventListener(event, ignoreEvent, { capture: true });
  addEventListener("focus", ({ timeStamp }) => {
    // Only the first focus event after an activation is automatic. The next one is a user action.
    if (timeStamp - lastActivation < maxActivationMs) lastActivation = Number.NEGATIVE_INFINITY;
    else acceptKeys();
  });
  addEventListener("pointerdown", () => acceptKeys() && onActivated?.(), { capture: true });
}
