/**
 * Gives the focus to a field that is still on its way into the page, unless the user was quicker: what he types must not
 * go to another field than the one he has chosen.
 */
export function focusSoon(find: () => HTMLElement | null | undefined, delay: number): void {
  const before = document.activeElement;
  const give = () => {
    const now = document.activeElement;
    if (now === before || !now?.matches("input, textarea")) find()?.focus();
  };
  // Keys that were pressed while the page was busy come before any timer.
  queueMicrotask(give);
  setTimeout(give, delay);
}
