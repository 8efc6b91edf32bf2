type OpenEvent = CustomEvent<{ overlay: Element }>;

/** Calls back when a window or a question has come up over the page. The menus of a panel lie over it, and don't count. */
function whenCovered(raise: () => void, signal: AbortSignal): void {
  const hear = ({ detail }: OpenEvent) => detail.overlay.localName.endsWith("dialog-overlay") && raise();
  document.body.addEventListener("vaadin-overlay-open", hear as unknown as EventListener, { signal });
}

/** Nobody answers so quickly, in milliseconds: a click that comes so soon is meant for what lies below. */
const surprise = 400;

/** Keeps what belongs to a call within reach of whoever has a window over the page, also one that comes up later. */
export function keepOnTop(element: HTMLElement, signal: AbortSignal): void {
  element.inert = true;
  setTimeout(() => {
    element.inert = false;
  }, surprise);
  element.popover = "manual";
  element.showPopover();
  const raise = () => {
    element.hidePopover();
    element.showPopover();
  };
  whenCovered(raise, signal);
}

const windowsOverPage = "vaadin-dialog:not(.ov-free-window), vaadin-confirm-dialog";

/** Tells whether a window or a question lies over the page, now and whenever one comes or goes. */
export function onCoverChange(told: (isCovered: boolean) => void, signal: AbortSignal): void {
  const look = () => {
    const windows = [...document.querySelectorAll<HTMLElement & { opened: boolean }>(windowsOverPage)];
    const open = windows.filter(({ opened }) => opened);
    for (const window of open) window.addEventListener("opened-changed", look, { signal, once: true });
    told(open.length > 0);
  };
  whenCovered(look, signal);
  look();
}

/** Lifts a part of the page over the windows that cover it, for as long as there are any. */
export function raiseAboveWindows(element: HTMLElement, signal: AbortSignal): void {
  const place = (isCovered: boolean) => {
    element.popover = null;
    if (!isCovered) return;
    element.popover = "manual";
    element.showPopover();
  };
  onCoverChange(place, signal);
}
