import { shorten, toSingleLine } from "./markup.ts";

/** While the pointer is on a text that is cut off, shows it in a tooltip. */
export function explainCutTexts(): void {
  addEventListener("mouseover", ({ target }) => {
    const cut = (target as Element).closest?.<HTMLElement>(".ov-cut");
    if (!cut || cut.closest("[title]") || cut.scrollWidth <= cut.clientWidth) return;
    // Enough for any file name. A whole message could cover the window.
    cut.title = shorten(toSingleLine(cut.textContent), 300);
    cut.addEventListener("mouseleave", () => cut.removeAttribute("title"), { once: true });
  });
}
