/** Keeps what belongs to a call within reach of whoever has a window over the page, also one that comes up later. */
export function keepOnTop(element: HTMLElement, signal: AbortSignal): void {
  element.popover = "manual";
  element.showPopover();
  const raise = ({ detail }: CustomEvent<{ overlay: Element }>) => {
    // The panel's own menus lie over it.
    if (!detail.overlay.localName.endsWith("dialog-overlay")) return;
    element.hidePopover();
    element.showPopover();
  };
  document.body.addEventListener("vaadin-overlay-open", raise as EventListener, { signal });
}
