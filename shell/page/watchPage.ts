import type { FromPage, MenuTarget } from "./contract.ts";
import { followParentWindow, ignoreKeysUntilActive, isWindowInactive } from "./inactiveWindow.ts";

type Tell = <K extends keyof FromPage>(kind: K, ...data: FromPage[K]) => void;

/**
 * Reports to the host what a desktop window would: focus, position, links that leave the page, and the context menu.
 */
export function watchPage(tell: Tell): void {
  ignoreKeysUntilActive(() => tell("focus", true));
  watchWindow(tell);
  watchLinks(tell);
  watchContextMenu(tell);
  disableBrowserKeys();
  disableHistoryKeys();
}

/**
 * For embedded pages. They navigate on their own, but new windows, links to other hosts and browser shortcuts are
 * handled as in the main page.
 */
export function watchFrame(tell: Tell): void {
  // Follows the browsers' rule for popups: each click or keystroke allows one new window, for a short time.
  let isPressed = false;
  for (const event of ["pointerdown", "keydown"]) {
    addEventListener(event, ({ isTrusted }) => (isPressed ||= isTrusted), { capture: true });
  }
  const hasUserGesture = (): boolean => {
    const wasPressed = isPressed;
    isPressed = false;
    return wasPressed && navigator.userActivation.isActive;
  };
  watchNewWindows((kind, ...data) => {
    if (hasUserGesture()) tell(kind, ...data);
  });
  // Pages from other hosts are blocked, so a link to one would only leave an empty frame. It opens outside instead.
  navigation.addEventListener("navigate", (event) => {
    const { url } = event.destination;
    if (!event.cancelable || event.downloadRequest !== null || /^(?:blob|data|about):/.test(url)) return;
    if (URL.parse(url)?.hostname === location.hostname || !hasUserGesture()) return;
    event.preventDefault();
    tell("open", url, "");
  });
  ignoreKeysUntilActive();
  followParentWindow();
  disableBrowserKeys();
  addEventListener("contextmenu", (event) => {
    const { isEditable, selectionText, linkURL, srcURL } = describeTarget(event);
    // In other places, the browser's menu would offer to reload the client or show its source.
    if (!isEditable && !selectionText && !linkURL && !srcURL) event.preventDefault();
  });
  // If the page doesn't accept a dropped file, the browser would open it in a window of its own.
  for (const event of ["dragenter", "dragover"] as const) {
    addEventListener(event, (event) => {
      const { defaultPrevented, dataTransfer } = event;
      const [target] = event.composedPath();
      const isFileField = target instanceof HTMLInputElement && target.type === "file";
      if (defaultPrevented || isFileField || !dataTransfer?.types.includes("Files")) return;
      event.preventDefault();
      dataTransfer.dropEffect = "none";
    });
  }
}

function watchWindow(tell: Tell): void {
  addEventListener("focus", () => isWindowInactive() || tell("focus", true));
  addEventListener("blur", () => tell("focus", false));
  if (document.hasFocus()) tell("focus", true);
  // There is no event for a moved window, but the pointer usually enters it again afterwards.
  for (const event of ["resize", "focus", "blur"]) addEventListener(event, () => tell("look"));
  addEventListener("visibilitychange", () => tell("look"), true);
  addEventListener("DOMContentLoaded", () => {
    document.documentElement.addEventListener("pointerenter", () => tell("look"));
    document.documentElement.addEventListener("pointerleave", () => tell("look"));
  });
  // Delayed, because it isn't needed at the start. If it fails, only activity in this window counts.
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

/** A browser API that TypeScript's libraries don't declare yet. */
declare class IdleDetector extends EventTarget {
  readonly userState: "active" | "idle" | null;
  readonly screenState: "locked" | "unlocked" | null;
  start(options: { threshold: number }): Promise<void>;
}

/** Reports the lock screen, and activity in other programs. */
async function watchComputer(tell: Tell): Promise<void> {
  const detector = new IdleDetector();
  const report = (): void => {
    if (detector.screenState) tell("screenLock", detector.screenState === "locked");
    if (detector.userState === "active") tell("input");
  };
  detector.addEventListener("change", report);
  setInterval(report, 30_000);
  await detector.start({ threshold: 60_000 });
  report();
}

/** Passes navigation to the host, except for reloads and steps within the page. */
function watchLinks(tell: Tell): void {
  let isReloading = false;
  navigation.addEventListener("navigate", (event) => {
    if (event.navigationType === "reload") isReloading = true;
    if (event.navigationType === "reload" || event.hashChange || event.downloadRequest !== null) return;
    if (event.destination.sameDocument || !event.cancelable) return;
    event.preventDefault();
    tell("navigate", event.destination.url);
  });
  // Without this prompt, which the host answers, the browser would close the window at once.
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
    const target = link?.target || document.querySelector<HTMLBaseElement>("base[target]")?.target || "";
    // The browser downloads only from the page's own origin or from the link itself, and then ignores the target.
    const isOwn = link?.origin === location.origin || link?.protocol === "data:";
    const isDownload = isOwn && link?.hasAttribute("download");
    const opensWindow =
      link && !isDownload && (event.button === 1 || event.ctrlKey || event.shiftKey || isNewWindow(target));
    if (event.defaultPrevented || !opensWindow || !link.href || event.button === 2) return;
    event.preventDefault();
    // A double click opens it once.
    if (event.detail < 2) tell("open", link.href, target);
  };
  addEventListener("click", openLink);
  addEventListener("auxclick", openLink);
}

/**
 * Whether a link with this target opens a new window. The browser only lets an embedded page load links in itself and in
 * the frames inside it. Nothing may replace the client's page.
 */
function isNewWindow(target: string): boolean {
  if (!target || /^_self$/i.test(target)) return false;
  // The attribute also tells the names of frames from other hosts.
  if (document.querySelector(`:is(iframe, frame)[name="${CSS.escape(target)}"]`)) return false;
  const hasFrame = (page: Window): boolean => {
    try {
      if (page.name === target) return true;
    } catch {
      // Pages from other hosts hide their names, but not their frames.
    }
    return Array.from({ length: page.length }, (_, index) => page[index] as Window).some(hasFrame);
  };
  return !hasFrame(window);
}

/**
 * Browser shortcuts that search in the page, print or save it, or open browser windows such as help, tabs, history and
 * developer tools.
 */
const browserKeys = new Set([
  ...["F1", "F3", "F7", "F12", "Shift+Escape", "Ctrl+Shift+KeyC", "Ctrl+Shift+Delete"],
  ...[..."GHIJNOPSTU"].map((letter) => `Ctrl+Key${letter}`),
]);
const reloadKeys = new Set(["F5", "Ctrl+F5", "Ctrl+KeyR"]);

/** Disables the browser's shortcuts, which a desktop window doesn't have. The page still receives the events. */
function disableBrowserKeys(): void {
  addEventListener(
    "keydown",
    (event) => {
      // With Alt, the key may type a character.
      const ctrl = (event.ctrlKey || event.metaKey) && !event.altKey ? "Ctrl+" : "";
      const name = nameOf(event);
      const key = ctrl + name;
      const isReload = reloadKeys.has(key);
      const isBrowserKey = browserKeys.has(key) || (event.shiftKey && browserKeys.has(`${ctrl}Shift+${name}`));
      if (isReload || isBrowserKey) event.preventDefault();
      // The browser's own reload would first ask the host, as when closing the window. Reloading with Shift is for
      // developers.
      if (isReload && event.shiftKey) location.reload();
    },
    // Menus and dialogs over the page stop the propagation of their key events.
    { capture: true },
  );
}

/**
 * Disables the keys and mouse buttons for back and forward. They would navigate embedded server pages, even hidden ones
 * with unsaved text.
 */
function disableHistoryKeys(): void {
  // On macOS, these keys move the cursor by a word.
  const arrows = navigator.platform.startsWith("Mac") ? [] : ["ArrowLeft", "ArrowRight"];
  const preventIf = (event: Event, isHistory: boolean) => isHistory && event.preventDefault();
  const options = { capture: true };
  addEventListener("keydown", (event) => preventIf(event, event.altKey && arrows.includes(event.key)), options);
  addEventListener("mouseup", (event) => preventIf(event, event.button > 2), options);
}

/**
 * Returns the typed letter, because keyboard layouts differ, or the key's position for other characters and alphabets.
 */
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
