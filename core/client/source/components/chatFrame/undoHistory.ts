/**
 * Keeps the undo history of each dialog apart. The browser undoes changes even if the field holds another text by now:
 * text deleted in one dialog would come back in the next one, for other people to read. Returns the function that
 * starts a new history.
 */
export function isolateUndoHistory(input: HTMLTextAreaElement): () => void {
  /** Hashes of all texts since the history was started. Undo may only lead to one of them. */
  const knownTexts = new Set<number>();
  let before = "";

  // When everything in a field is undone, the browser goes on with the one before, even if that is hidden.
  document.addEventListener("beforeinput", (event) => {
    const { activeElement } = document;
    const field = event.target as Element;
    // A click on a message takes the focus from the input.
    const isMeant = activeElement === field || (activeElement === document.body && field.checkVisibility());
    if (/^history/.test(event.inputType) && !isMeant) event.preventDefault();
  });
  input.addEventListener("beforeinput", () => {
    before = input.value;
    knownTexts.add(hashOf(before));
  });
  input.addEventListener("input", (event) => {
    const hash = hashOf(input.value);
    if (!(event instanceof InputEvent && /^history/.test(event.inputType))) {
      knownTexts.add(hash);
      return;
    }
    if (!knownTexts.has(hash)) input.value = before;
    // The browser selects what comes back. If that is the whole text, the next key would delete it.
    if (input.selectionEnd - input.selectionStart === input.value.length) input.selectionStart = input.selectionEnd;
  });
  return () => knownTexts.clear();
}

/** Returns a hash. Long texts change with every key, and storing each version would take too much memory. */
function hashOf(text: string): number {
  let hash = text.length;
  for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 31) + text.charCodeAt(i)) | 0;
  return hash;
}
