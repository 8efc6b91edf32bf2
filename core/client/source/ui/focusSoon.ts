/**
 * Focuses a field that is still being added to the page, unless the user has focused another one meanwhile: what they
 * type must stay in the field that they have chosen.
 */
export function focusSoon(find: () => HTMLElement | null | undefined, delay: number): void {
  const before = document.activeElement;
  const focus = () => {
    const now = document.activeElement;
    if (now === before || !now?.matches("input, textarea")) find()?.focus();
  };
  // Keystrokes that queued up while the page was busy are handled before any timer, but not before a microtask.
  queueMicrotask(focus);
  setTimeout(focus, delay);
}
