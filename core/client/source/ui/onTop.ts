type OpenEvent = CustomEvent<{ overlay: Element }>;

/** Calls back when a window or a question has come up over the page. The menus of a panel lie over it, and don't count. */
function whenCovered(raise: () => void, signal: AbortSignal): void {
  const hear = ({ detail }: OpenEvent) => detail.overlay.localName.endsWith("dialog-overlay") && raise();
  document.body.addEventListener("vaadin-overlay-open", hear as unknown as EventListener, { signal });
}

/** Keeps what belongs to a call within reach of whoever has a window over the page, also one that comes up later. */
export function keepOnTop(element: HTMLElement, signal: AbortSignal): void {
  element.popover = "manual";
  element.showPopover();
  const raise = () => {
    element.hidePopover();
    element.showPopover();
  };
  whenCovered(raise, signal);
}

const windowsOverPage = "vaadin-dialog:not(.ov-free-window), vaadin-confirm-dialog";

/** Lifts a part of the page over the windows that cover it, for as long as there are any. */
export function liftOverWindows(element: HTMLElement, signal: AbortSignal): void {
  const place = () => {
    const windows = [...document.querySelectorAll<HTMLElement & { opened: boolean }>(windowsOverPage)];
    const open = windows.filter(({ opened }) => opened);
    element.popover = null;
    if (!open.length) return;
    element.popover = "manual";
    element.showPopover();
    for (const window of open) window.addEventListener("opened-changed", place, { signal, once: true });
  };
  whenCovered(place, signal);
  place();
}
