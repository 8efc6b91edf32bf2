/**
 * What comes up by itself over the page takes no focus, but the next Tab leads to it, rather than through the whole page. Not
 * to one of its buttons: nobody presses that by mistake. When it goes, the focus is where it was before.
 */
export function nextTabLeadsTo(element: HTMLElement, signal: AbortSignal): void {
  let before: Element | null | undefined;
  const lead = (event: KeyboardEvent) => {
    if (event.key !== "Tab" || event.ctrlKey || event.shiftKey || before !== undefined) return;
    before = document.activeElement;
    if (element.contains(before)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    element.focus();
  };
  element.tabIndex = -1;
  addEventListener("keydown", lead, { signal, capture: true });
  const goBack = () => {
    if (element.contains(document.activeElement) && before instanceof HTMLElement) before.focus();
  };
  signal.addEventListener("abort", goBack, { once: true });
}
