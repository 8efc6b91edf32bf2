/** In forms, Tab leads to the next field, and what is typed then is meant for that. */
const formSelector = ".ov-page, input";

/**
 * Lets the next Tab lead to an element that has opened over the page without taking the focus: to its text field or the
 * element itself, never to a button, which could be pressed by mistake. When `signal` aborts, the focus returns to
 * where it was.
 */
export function focusOnNextTab(element: HTMLElement, signal: AbortSignal): void {
  let before: HTMLElement | undefined;
  let isDone = false;
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Tab" || event.ctrlKey || event.shiftKey || isDone) return;
    // For a moment after it opens the element is inert, and it is hidden while the user answers a question. Then only a
    // later Tab leads to it.
    const isReady = element.checkVisibility() && !element.closest("[inert]");
    if (!isReady || document.activeElement?.closest(formSelector)) return;
    isDone = true;
    if (element.contains(document.activeElement)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    (element.querySelector("textarea") ?? element).focus();
  };
  element.tabIndex = -1;
  addEventListener("keydown", onKeyDown, { signal, capture: true });
  // Also covers a focus that came with a click.
  const rememberFocus = ({ relatedTarget }: FocusEvent) => {
    if (relatedTarget instanceof HTMLElement && !element.contains(relatedTarget)) before = relatedTarget;
  };
  element.addEventListener("focusin", rememberFocus, { signal });
  const restoreFocus = () => {
    if (element.contains(document.activeElement)) before?.focus();
  };
  signal.addEventListener("abort", restoreFocus, { once: true });
}
