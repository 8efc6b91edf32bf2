import { shorten, toSingleLine } from "./markup.ts";

/** While the pointer is on a text that is cut off, shows it in a tooltip. */
export function explainCutTexts(): void {
  let explained: Element | undefined;
  const explain = ({ target }: Event) => {
    explained?.removeAttribute("title");
    explained = undefined;
    const cut = (target as Element).closest?.<HTMLElement>(".ov-cut");
    if (!cut || cut.closest("[title]") || cut.scrollWidth <= cut.clientWidth) return;
    // Enough for any file name. A whole message could cover the window.
    cut.title = shorten(toSingleLine(cut.textContent), 300);
    explained = cut;
  };
  // Scrolling brings other texts under a resting pointer, and a text can change while the pointer is on it.
  for (const name of ["mouseover", "mousemove"]) addEventListener(name, explain);
}
