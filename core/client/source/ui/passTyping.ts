/** After that long without a key, whoever was writing has seen what came up. */
const typingPause = 700;

/** What comes up so soon after a click, or after a picture was pasted, is its answer. */
const answerTime = 2000;
/** When that was, unless a key came after it. */
let lastClick = Number.NEGATIVE_INFINITY;
let lastLetter = Number.NEGATIVE_INFINITY;
/** Whoever goes to a button with these keys means it. */
const leading = /^(Tab|Arrow|Page|Home|End)/;
for (const type of ["pointerdown", "paste", "keydown"]) {
  const note = (event: Event) => {
    // Copied cells come with their picture, too, and may be meant as text.
    const hasText = event instanceof ClipboardEvent && event.clipboardData?.types.includes("text/plain");
    lastClick = type === "keydown" || hasText ? Number.NEGATIVE_INFINITY : performance.now();
    if (!(event instanceof KeyboardEvent)) return;
    if (isLetter(event)) lastLetter = performance.now();
    else if (leading.test(event.key)) lastLetter = Number.NEGATIVE_INFINITY;
  };
  globalThis.addEventListener?.(type, note, { capture: true });
}

function isLetter({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  return key.length === 1 && key !== " " && !ctrlKey && !altKey && !metaKey;
}

/** The key writes something. AltGr, which some letters need, may count as both. */
export function isText({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  return key.length === 1 && !metaKey && ctrlKey === altKey;
}

/** The key pastes what was copied. */
export function isPaste({ key, code, ctrlKey, shiftKey, altKey, metaKey }: KeyboardEvent): boolean {
  return !altKey && !metaKey && ((code === "KeyV" && ctrlKey) || (key === "Insert" && shiftKey));
}

/** Whoever types a sentence answers and presses nothing with its blanks and its end: one of them may have opened the window. */
export function refuseWords(event: KeyboardEvent): void {
  if (!["Enter", " "].includes(event.key) || performance.now() - lastLetter > typingPause) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/**
 * Nobody answers a window that has just come up with the key that he was about to press anyway. Where it comes up by
 * itself, what he types on goes where he was writing; the window has the keyboard when he pauses. One without fields has no
 * use for letters, so there the first one after a pause isn't lost either.
 */
export function passTyping(box: HTMLElement & { opened: boolean }, isUnasked = false): void {
  box.classList.toggle("ov-unasked", isUnasked);
  const before = document.activeElement;
  if (!(before instanceof HTMLElement)) return;
  const isField = before.matches("input, textarea");
  // Whoever has pressed a button for it may press the next one at once.
  if (!isField && !isUnasked) {
    box.addEventListener("keydown", refuseWords, { capture: true });
    return;
  }
  const interrupts = isUnasked && isField;
  // A password is begun anew.
  const goesOn = interrupts && !before.matches("[type=password]");
  let lastKey = Number.NEGATIVE_INFINITY;
  // Whoever has clicked may answer at once, unless he was about to write.
  if (performance.now() - lastClick > answerTime || interrupts) {
    lastKey = performance.now();
    box.addEventListener("focusin", ({ timeStamp }) => (lastKey = timeStamp), { once: true });
  }

  let inBox: HTMLElement;
  let pause: ReturnType<typeof setTimeout>;
  const giveBack = () => {
    before.removeEventListener("keydown", wait);
    const { activeElement } = document;
    if (!box.opened || (activeElement !== before && activeElement !== box)) return;
    // A field that was not focused yet when the key came is meant all the same.
    const field = inBox === box ? box.querySelector<HTMLElement>("input, textarea") : undefined;
    (field ?? inBox).focus();
  };
  const wait = () => {
    clearTimeout(pause);
    pause = setTimeout(giveBack, typingPause);
  };

  const passOn = (event: KeyboardEvent) => {
    const { key, timeStamp, target } = event;
    // It writes nothing yet. Only the sentence of somebody who was interrupted goes on with it.
    if (key === "Shift" && !interrupts) return;
    if (!isUnasked && leading.test(key)) {
      lastKey = Number.NEGATIVE_INFINITY;
      return;
    }
    const isWriting = key === "Backspace" || isText(event);
    const hasFields = box.querySelector("input:not([type=checkbox]), textarea") !== null;
    const isUseless = goesOn && isWriting && (target === box || key !== " ") && !hasFields;
    const pressesButton = key === " " && !(target as Element).matches("input, textarea");
    const isTyped = isUseless || timeStamp - lastKey < typingPause;
    lastKey = timeStamp;
    if (!isTyped) {
      // Whoever begins to write in a field of the window means that one.
      if (document.activeElement?.matches("input, textarea")) {
        box.removeEventListener("keydown", passOn, { capture: true });
      }
      return;
    }
    if (interrupts && isWriting) {
      inBox = document.activeElement as HTMLElement;
      before.focus({ preventScroll: true }); // where the browser enters it now
      before.addEventListener("keydown", wait);
      wait();
    } else if (key === "Enter" || pressesButton || (isUnasked && key === "Escape")) {
      event.preventDefault();
    } else return;
    event.stopImmediatePropagation();
  };
  box.addEventListener("keydown", passOn, { capture: true });
  // Whoever has clicked into a window with a text writes there.
  box.addEventListener("pointerdown", () => {
    if (box.querySelector("textarea")) box.removeEventListener("keydown", passOn, { capture: true });
  });
}
