type OpenEvent = CustomEvent<{ overlay: Element }>;

/**
 * Calls back when a window or question has opened over the page. Menus of the element itself open above it as well, and
 * don't count.
 */
function whenCovered(raise: () => void, signal: AbortSignal): void {
  const onOpen = ({ detail }: OpenEvent) => detail.overlay.localName.endsWith("dialog-overlay") && raise();
  document.body.addEventListener("vaadin-overlay-open", onOpen as unknown as EventListener, { signal });
}

/**
 * Clicks within this time after the element appears are meant for what was there before, since users can't react so
 * quickly.
 */
const unclickableMs = 400;

/** Keeps the controls of a call, or an urgent question, above every window over the page, even one that opens later. */
export function keepOnTop(element: HTMLElement, signal: AbortSignal): void {
  element.inert = true;
  setTimeout(() => {
    element.inert = false;
  }, unclickableMs);
  element.popover = "manual";
  element.showPopover();
  const raise = () => {
    element.hidePopover();
    element.showPopover();
  };
  whenCovered(raise, signal);
  // Otherwise the focus trap of a window behind the element would move the focus back into the window.
  const skipFocusTrap = (event: KeyboardEvent) => event.key === "Tab" && !event.ctrlKey && event.stopPropagation();
  element.addEventListener("keydown", skipFocusTrap, { signal });
}

const windowsOverPage = "vaadin-dialog:not(.ov-free-window), vaadin-confirm-dialog";

/** Calls back with whether a window or question covers the page: now, and whenever one opens or closes. */
export function onCoverChange(callback: (isCovered: boolean) => void, signal: AbortSignal): void {
  const check = () => {
    const windows = [...document.querySelectorAll<HTMLElement & { opened: boolean }>(windowsOverPage)];
    const open = windows.filter(({ opened }) => opened);
    for (const window of open) window.addEventListener("opened-changed", check, { signal, once: true });
    callback(open.length > 0);
  };
  whenCovered(check, signal);
  check();
}

/** Lifts a part of the page above the windows that cover it, while there are any. */
export function raiseAboveWindows(element: HTMLElement, signal: AbortSignal): void {
  const update = (isCovered: boolean) => {
    element.popover = null;
    if (!isCovered) return;
    element.popover = "manual";
    element.showPopover();
  };
  onCoverChange(update, signal);
}
