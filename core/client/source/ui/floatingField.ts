/**
 * Remembers where the user writes in floating windows, such as those of plugins. A click on their buttons takes the focus
 * from the text, and a plugin may replace the focused field.
 */
import { onWindowEvent } from "./userActivity.ts";

/** The text field that had the focus last, in a floating window or elsewhere. */
let lastField: HTMLElement | null = null;
/** The floating window that was clicked or focused last, until the user does so with something else. */
let lastWindow: Element | null = null;

for (const type of ["focusin", "click", "contextmenu"] as const) {
  onWindowEvent(type, ({ target }) => {
    const element = target as HTMLElement;
    lastWindow = element.closest(".ov-free-window");
    if (type === "focusin" && element.matches(":read-write")) lastField = element;
  });
}

/**
 * Returns the text field of the floating window that the user is using. Returns nothing if they wrote in the page last:
 * then they go on there, even after a click in such a window.
 */
export function floatingField(): HTMLElement | null {
  if (!lastWindow?.matches("[opened]") || lastField?.closest("#ChatWrapper")) return null;
  return lastWindow.contains(lastField) ? lastField : lastWindow.querySelector<HTMLElement>(":read-write");
}
