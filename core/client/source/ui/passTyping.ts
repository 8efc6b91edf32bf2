/** After that long without a key, whoever was writing has seen what came up. */
const typingPause = 700;

/**
 * Nobody answers a window that has just come up with the key that he was about to press anyway. Where it comes up by
 * itself, what he types on goes where he was writing; the window has the keyboard when he pauses.
 */
export function passTyping(box: HTMLElement & { opened: boolean }, isUnasked = false): void {
  const before = document.activeElement;
  if (!(before instanceof HTMLElement && before.matches("input, textarea"))) return;
  let lastKey = performance.now();
  box.addEventListener("focusin", ({ timeStamp }) => (lastKey = timeStamp), { once: true });

  let inBox: HTMLElement;
  let pause: ReturnType<typeof setTimeout>;
  const giveBack = () => {
    before.removeEventListener("keydown", wait);
    if (box.opened && document.activeElement === before) inBox.focus();
  };
  const wait = () => {
    clearTimeout(pause);
    pause = setTimeout(giveBack, typingPause);
  };

  const passOn = (event: KeyboardEvent) => {
    const { key, timeStamp } = event;
    const isTyped = timeStamp - lastKey < typingPause;
    lastKey = timeStamp;
    if (!isTyped) {
      // From here on he means the window.
      box.removeEventListener("keydown", passOn, { capture: true });
      return;
    }
    // AltGr, which some letters need, may count as both.
    const isText = key === "Backspace" || (key.length === 1 && !event.metaKey && event.ctrlKey === event.altKey);
    if (isUnasked && isText) {
      inBox = document.activeElement as HTMLElement;
      before.focus({ preventScroll: true }); // where the browser enters it now
      before.addEventListener("keydown", wait);
      wait();
    } else if (key === "Enter" || key === " " || (isUnasked && key === "Escape")) {
      event.preventDefault();
    } else return;
    event.stopImmediatePropagation();
  };
  box.addEventListener("keydown", passOn, { capture: true });
}
