/** There Tab leads on to the next field, and what is typed then is meant for that. */
const forms = ".ov-page, input";

/**
 * What comes up by itself over the page takes no focus, but the next Tab leads to it, rather than through the whole page: to
 * its text, but not to one of its buttons, which nobody presses by mistake. When it goes, the focus is where it was before.
 */
export function focusOnNextTab(element: HTMLElement, signal: AbortSignal): void {
  let before: HTMLElement | undefined;
  let hasLed = false;
  const lead = (event: KeyboardEvent) => {
    if (event.key !== "Tab" || event.ctrlKey || event.shiftKey || hasLed) return;
    // What has come up this very moment is still inert: the Tab after this one leads to it.
    if (document.activeElement?.closest(forms) || element.closest("[inert]")) return;
    hasLed = true;
    if (element.contains(document.activeElement)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    (element.querySelector("textarea") ?? element).focus();
  };
  element.tabIndex = -1;
  addEventListener("keydown", lead, { signal, capture: true });
  // A click brings it there, too.
  const noteWhence = ({ relatedTarget }: FocusEvent) => {
    if (relatedTarget instanceof HTMLElement && !element.contains(relatedTarget)) before = relatedTarget;
  };
  element.addEventListener("focusin", noteWhence, { signal });
  const goBack = () => {
    if (element.contains(document.activeElement)) before?.focus();
  };
  signal.addEventListener("abort", goBack, { once: true });
}
