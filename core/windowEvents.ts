import { app, type BrowserWindow, globalShortcut } from "electron";
import type { WindowState } from "./client/modules/cmd/channelRecords.ts";
import { ECMD } from "./client/modules/cmd/ecmd.ts";
import { saveBounds } from "./savedBounds.ts";
import type { SendToPage } from "./service/host/handlers.ts";
import { hostState } from "./service/hostState.ts";
import { error, immediately, log, messageOf } from "./service/quorlConsole.ts";

const settleTime = 300;
const restTime = 1000;
const showWindowKey = "Super+F12";

/** Tells the page each change of its window, keeps place and size, and decides what closing the window means. */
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
    // On macOS a hidden window would leave the screen that it has filled black.
    const isAlone = process.platform === "darwin" && window.isFullScreen();
    if (isAlone) window.once("leave-full-screen", hide).setFullScreen(false);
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
  // A new page takes itself for the one that the user looks at, also in a window that is hidden or behind others.
  window.webContents.on("did-finish-load", () => report());

  const isPlaced = (): boolean =>
    !window.isDestroyed() && !window.isMinimized() && !window.isMaximized() && !window.isFullScreen();
  const saveWhenSettled = (save: () => void): (() => void) => {
    let timer: NodeJS.Timeout | undefined;
    return () => {
      if (!isPlaced()) return;
      clearTimeout(timer);
      timer = setTimeout(() => {
        if (isPlaced()) save();
      }, settleTime);
    };
  };
  const saveMove = saveWhenSettled(() => saveBounds("WindowPosition", window.getPosition()));
  const saveResize = saveWhenSettled(() => saveBounds("WindowSizes", window.getSize()));
  window.on("move", saveMove);
  window.on("resize", saveResize);
}

/**
 * A page can end without its window, when memory runs out or a picture breaks its decoder. Then nobody would be left to
 * answer the user, not even when he wants to quit, so it is loaded anew.
 */
export function restorePage(window: BrowserWindow, endSession: () => void): void {
  window.webContents.on("render-process-gone", (_event, { reason }) => {
    if (reason === "clean-exit" || window.isDestroyed()) return;
    error(`The page has ended (${reason}) and is loaded anew`);
    endSession();
    setTimeout(() => window.isDestroyed() || window.webContents.reload(), restTime);
  });
}

/** Brings the window forward from anywhere on the desktop. */
export function registerShowKey(show: () => void): void {
  try {
    log(`${showWindowKey} is ${globalShortcut.register(showWindowKey, show) ? "passed!" : "busy"}`);
  } catch (failure) {
    error(messageOf(failure));
  }
}

/**
 * Ends the program once its window has closed. Whether closing should only hide it is asked before that: a page that is
 * just logging in may change the answer meanwhile, and must not leave a program without a window behind.
 */
export function quitWhenClosed(window: BrowserWindow, cleanUp: () => Promise<void>): void {
  window.on("closed", () => {
    globalShortcut.unregisterAll();
    immediately("Close app");
    void cleanUp().finally(() => setTimeout(() => app.quit(), 200));
  });
}
