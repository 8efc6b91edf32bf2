/** Whoever opens a page with a key may type on before its script is here: what he types waits in a field of its own. */
const field = document.createElement("textarea");
field.className = "ov-hidden";

/** The keyboard waits for what is to come into this place, unless it is in use elsewhere. */
export function typeAhead(place: HTMLElement): void {
  const { activeElement, body } = document;
  if (activeElement !== body && activeElement?.checkVisibility()) return;
  field.value = "";
  place.append(field);
  field.focus();
}

/** Shows what has come. What was typed goes into the field that has the focus there. */
export function showWithTyped(place: HTMLElement, show: () => void): void {
  const isWaiting = field.parentElement === place;
  if (isWaiting) field.remove();
  show();
  // To insert nothing would delete what is selected there.
  if (isWaiting && field.value && place.contains(document.activeElement)) {
    document.execCommand("insertText", false, field.value);
  }
}
