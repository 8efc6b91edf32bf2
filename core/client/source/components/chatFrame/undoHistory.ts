/**
 * The browser undoes what was done in a field also when the field holds another text since: what was deleted in one dialog
 * would come back in the next, before other people. Answers the way to begin anew.
 */
export function isolateUndoHistory(input: HTMLTextAreaElement): () => void {
  /** Each text that has stood there since then: undoing leads to one of them. */
  const known = new Set<number>();
  let before = "";

  input.addEventListener("beforeinput", () => {
    before = input.value;
    known.add(sumOf(before));
  });
  input.addEventListener("input", (event) => {
    const sum = sumOf(input.value);
    if (!(event instanceof InputEvent && /^history/.test(event.inputType))) known.add(sum);
    else if (!known.has(sum)) input.value = before;
  });
  return () => known.clear();
}

/** Long texts are changed with each key: to keep them all would take too much memory. */
function sumOf(text: string): number {
  let sum = text.length;
  for (let i = 0; i < text.length; i++) sum = (Math.imul(sum, 31) + text.charCodeAt(i)) | 0;
  return sum;
}
