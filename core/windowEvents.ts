import { app, type BrowserWindow, globalShortcut } from "electron";
import type { WindowState } from "./client/modules/cmd/channelRecords.ts";
import { ECMD } from "./client/modules/cmd/ecmd.ts";
import { saveBounds } from "./savedBounds.ts";
import type { SendToPage } from "./service/host/handlers.ts";
import { hostState } from "./service/hostState.ts";
import { error, immediately, log, messageOf } from "./service/quorlConsole.ts";

const saveDelayMs = 300;
const reloadDelayMs = 1000;
const showWindowKey = "Super+F12";

/**
 * Reports window state changes to the page, saves the window's bounds, and decides whether closing hides the window.
 */
export function watchWindow(window: BrowserWindow, send: SendToPage): void {
  const report = (notify?: true): void => {
    if (window.isDestroyed()) return;
    const state: WindowState = {
      visible: window.isVisible(),
      minimize: window.isMinimized(),
      focus: window.isFocused(),
    };
    send(ECMD.ec_main_window_state, notify ? { state, notify } : { state });
  };

  const hide = (): void => {
    window.blur();
    window.hide();
    report();
  };
  window.on("close", (event) => {
    if (!hostState.isBrodcast && hostState.closeNow) return;
    event.preventDefault();
    if (hostState.isBrodcast) return;
    // On macOS, hiding a full-screen window would leave a black screen.
    const isFullScreenOnMac = process.platform === "darwin" && window.isFullScreen();
    if (isFullScreenOnMac) window.once("leave-full-screen", hide).setFullScreen(false);
    else hide();
  });
  window.on("minimize", () => {
    if (hostState.isBrodcast) window.show();
    else report();
  });
  window.on("restore", () => report());
  window.on("show", () => report());
  window.on("focus", () => report(true));
  window.on("blur", () => report(true));
  window.webContents.on("did-finish-load", () => {
    // The broadcast that kept the window in front has gone with the earlier page, for example at a logout.
    if (hostState.isBrodcast) window.setAlwaysOnTop(false);
    hostState.isBrodcast = false;
    // A newly loaded page assumes that its window is visible and focused.
    report();
  });

  const hasNormalBounds = (): boolean =>
    !window.isDestroyed() && !window.isMinimized() && !window.isMaximized() && !window.isFullScreen();
  const saveWhenSettled = (save: () => void): (() => void) => {
    let timer: NodeJS.Timeout | undefined;
    return () => {
      if (!hasNormalBounds()) return;
      clearTimeout(timer);
      timer = setTimeout(() => {
        if (hasNormalBounds()) save();
      }, saveDelayMs);
    };
  };
  const saveMove = saveWhenSettled(() => saveBounds("WindowPosition", window.getPosition()));
  const saveResize = saveWhenSettled(() => saveBounds("WindowSizes", window.getSize()));
  window.on("move", saveMove);
  window.on("resize", saveResize);
}

/**
 * Reloads the page if its process ends, for example when memory runs out. Without the page the user couldn't even quit.
 */
export function restorePage(window: BrowserWindow, endSession: () => void): void {
  window.webContents.on("render-process-gone", (_event, { reason }) => {
    if (reason === "clean-exit" || window.isDestroyed()) return;
    error(`The page has ended (${reason}) and is loaded anew`);
    endSession();
    setTimeout(() => window.isDestroyed() || window.webContents.reload(), reloadDelayMs);
  });
}

/** Registers a global shortcut that shows the window. */
export function registerShowKey(show: () => void): void {
  try {
    log(`${showWindowKey} is ${globalShortcut.register(showWindowKey, show) ? "passed!" : "busy"}`);
  } catch (failure) {
    error(messageOf(failure));
  }
}

/**
 * Quits the program once its window has closed. Doesn't check again whether closing should only hide the window: a page
 * that is logging in may have changed that since the `close` event, which would leave the program running without a
 * window.
 */
export function quitWhenClosed(window: BrowserWindow, cleanUp: () => Promise<void>): void {
  window.on("closed", () => {
    globalShortcut.unregisterAll();
    immediately("Close app");
    void cleanUp().finally(() => setTimeout(() => app.quit(), 200));
  });
}
