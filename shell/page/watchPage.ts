import type { FromPage, MenuTarget } from "./contract.ts";
import { hearOfWindow, ignoreKeysUntilActive, isWindowInactive } from "./inactiveWindow.ts";

type Tell = <K extends keyof FromPage>(kind: K, ...data: FromPage[K]) => void;

/** Tells the host what a desktop window would tell it: focus, place, links that lead away, the context menu. */
export function watchPage(tell: Tell): void {
  ignoreKeysUntilActive(() => tell("focus", true));
  watchWindow(tell);
  watchLinks(tell);
  watchContextMenu(tell);
  silenceBrowserKeys();
  silenceHistory();
}

/** A page within the page finds its own way, but it has no more of the browser's windows and keys. */
export function watchFrame(tell: Tell): void {
  // As a browser has it: a page opens one other for each click or key there, and soon after it.
  let isPressed = false;
  for (const event of ["pointerdown", "keydown"]) {
    addEventListener(event, ({ isTrusted }) => (isPressed ||= isTrusted), { capture: true });
  }
  const isAsked = (): boolean => {
    const wasPressed = isPressed;
    isPressed = false;
    return wasPressed && navigator.userActivation.isActive;
  };
  watchNewWindows((kind, ...data) => {
    if (isAsked()) tell(kind, ...data);
  });
  // Pages of other hosts have no place in here: a link to them would leave the user without the page and without them.
  navigation.addEventListener("navigate", (event) => {
    const { url } = event.destination;
    if (!event.cancelable || event.downloadRequest !== null || /^(?:blob|data|about):/.test(url)) return;
    if (URL.parse(url)?.hostname === location.hostname || !isAsked()) return;
    event.preventDefault();
    tell("open", url, "");
  });
  ignoreKeysUntilActive();
  hearOfWindow();
  silenceBrowserKeys();
  addEventListener("contextmenu", (event) => {
    const { isEditable, selectionText, linkURL, srcURL } = describeTarget(event);
    // The browser's menu for all the rest would load the whole client anew, or show its source.
    if (!isEditable && !selectionText && !linkURL && !srcURL) event.preventDefault();
  });
  // A file that the page has no use for would open in a window of the browser.
  for (const event of ["dragenter", "dragover"] as const) {
    addEventListener(event, (event) => {
      const { defaultPrevented, target, dataTransfer } = event;
      if (defaultPrevented || target instanceof HTMLInputElement || !dataTransfer?.types.includes("Files")) return;
      event.preventDefault();
      dataTransfer.dropEffect = "none";
    });
  }
}

function watchWindow(tell: Tell): void {
  addEventListener("focus", () => isWindowInactive() || tell("focus", true));
  addEventListener("blur", () => tell("focus", false));
  if (document.hasFocus()) tell("focus", true);
  // No event tells that a window was moved, but the pointer comes back into it afterwards.
  for (const event of ["resize", "focus", "blur"]) addEventListener(event, () => tell("look"));
  addEventListener("visibilitychange", () => tell("look"), true);
  addEventListener("DOMContentLoaded", () => {
    document.documentElement.addEventListener("pointerenter", () => tell("look"));
    document.documentElement.addEventListener("pointerleave", () => tell("look"));
  });
  // Later, since the start has no use for it. Without it, only the hands in this window count.
  setTimeout(() => void watchComputer(tell).catch(() => {}), 10_000);
  let lastInput = 0;
  for (const event of ["pointermove", "pointerdown", "keydown", "wheel"]) {
    addEventListener(
      event,
      () => {
        if (performance.now() - lastInput < 1000) return;
        lastInput = performance.now();
        tell("input");
      },
      { capture: true, passive: true },
    );
  }
}

/** Of the browser; no library of types has it yet. */
declare class IdleDetector extends EventTarget {
  readonly userState: "active" | "idle" | null;
  readonly screenState: "locked" | "unlocked" | null;
  start(options: { threshold: number }): Promise<void>;
}

/** Whoever works in another program is at the computer, too, but nobody is at a locked one. */
async function watchComputer(tell: Tell): Promise<void> {
  const detector = new IdleDetector();
  const look = (): void => {
    if (detector.screenState) tell("screenLock", detector.screenState === "locked");
    if (detector.userState === "active") tell("input");
  };
  detector.addEventListener("change", look);
  setInterval(look, 30_000);
  await detector.start({ threshold: 60_000 });
  look();
}

/** Leaving the page is for the host to decide; a reload, and a step within the page, go on by themselves. */
function watchLinks(tell: Tell): void {
  let isReloading = false;
  navigation.addEventListener("navigate", (event) => {
    if (event.navigationType === "reload") isReloading = true;
    if (event.navigationType === "reload" || event.hashChange || event.downloadRequest !== null) return;
    if (event.destination.sameDocument || !event.cancelable) return;
    event.preventDefault();
    tell("navigate", event.destination.url);
  });
  // Without this question the browser closes the window at once; the host answers it.
  addEventListener("beforeunload", (event) => {
    if (!isReloading) event.preventDefault();
  });
  watchNewWindows(tell);
}

function watchNewWindows(tell: Tell): void {
  window.open = (address = "", frameName = "") => {
    tell("open", new URL(address, location.href).href, frameName);
    return null;
  };
  const openLink = (event: MouseEvent): void => {
    const link = event.composedPath().find((part) => part instanceof HTMLAnchorElement);
    const opensWindow = link && (event.button === 1 || event.ctrlKey || event.shiftKey || link.target === "_blank");
    if (event.defaultPrevented || !opensWindow || !link.href || event.button === 2) return;
    event.preventDefault();
    tell("open", link.href, link.target);
  };
  addEventListener("click", openLink);
  addEventListener("auxclick", openLink);
}

/** They search in the page, print or save it, or open windows of the browser: help, tabs, history, developer tools. */
const browserKeys = new Set([
  ...["F1", "F3", "F7", "F12", "Shift+Escape", "Ctrl+Shift+KeyC", "Ctrl+Shift+Delete"],
  ...[..."GHIJNOPSTU"].map((letter) => `Ctrl+Key${letter}`),
]);
const reloadKeys = new Set(["F5", "Ctrl+F5", "Ctrl+KeyR"]);

/** A desktop window has none of the browser's own keys. The page still hears them. */
function silenceBrowserKeys(): void {
  addEventListener(
    "keydown",
    (event) => {
      // With Alt it may be a letter.
      const ctrl = (event.ctrlKey || event.metaKey) && !event.altKey ? "Ctrl+" : "";
      const name = nameOf(event);
      const key = ctrl + name;
      const isReload = reloadKeys.has(key);
      const isBrowsers = browserKeys.has(key) || (event.shiftKey && browserKeys.has(`${ctrl}Shift+${name}`));
      if (isReload || isBrowsers) event.preventDefault();
      // The browser's way to reload would ask the host first, as closing the window does. One is left for developers.
      if (isReload && event.shiftKey) location.reload();
    },
    // A menu or a question over the page keeps its keys to itself.
    { capture: true },
  );
}

/** Back and forward would move the server's pages within this one, also a hidden one where somebody has begun to write. */
function silenceHistory(): void {
  // On a Mac these keys go from word to word.
  const arrows = navigator.platform.startsWith("Mac") ? [] : ["ArrowLeft", "ArrowRight"];
  const silence = (event: Event, isHistory: boolean) => isHistory && event.preventDefault();
  const options = { capture: true };
  addEventListener("keydown", (event) => silence(event, event.altKey && arrows.includes(event.key)), options);
  addEventListener("mouseup", (event) => silence(event, event.button > 2), options);
}

/** Latin letters may lie elsewhere on a keyboard. Where there are others, the place of the key counts. */
const nameOf = ({ key, code }: KeyboardEvent) => (/^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : code);

function watchContextMenu(tell: Tell): void {
  addEventListener("contextmenu", (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    tell("contextMenu", describeTarget(event));
  });
}

function describeTarget(event: MouseEvent): MenuTarget {
  const path = event.composedPath().filter((part) => part instanceof HTMLElement);
  const link = path.find((part) => part instanceof HTMLAnchorElement);
  const media = path.find((part) => part instanceof HTMLImageElement || part instanceof HTMLMediaElement);
  const field = path.find((part) => part instanceof HTMLInputElement || part instanceof HTMLTextAreaElement);
  const fieldSelection = field?.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
  return {
    x: event.clientX,
    y: event.clientY,
    linkURL: link?.href ?? "",
    srcURL: media?.currentSrc ?? "",
    mediaType: mediaTypeOf(media),
    selectionText: fieldSelection ?? getSelection()?.toString() ?? "",
    isEditable: field ? !field.readOnly && !field.disabled : path.some((part) => part.isContentEditable),
  };
}

function mediaTypeOf(media: HTMLElement | undefined): MenuTarget["mediaType"] {
  if (media instanceof HTMLImageElement) return "image";
  if (media instanceof HTMLVideoElement) return "video";
  return media ? "audio" : "none";
}
