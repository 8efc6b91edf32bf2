import { setTimeout as wait } from "node:timers/promises";
import type { BrowserWindow } from "electron";
import { updateSwitches } from "../../client/modules/cmd/updateSwitches.ts";
import { hostState } from "../hostState.ts";
import { error, immediately, messageOf } from "../quorlConsole.ts";

/** The desktop shell's module. */
export type Shell = typeof import("electron");

/** Shows, hides and ends the program, for the page, the tray and menus. */
export interface Program {
  showProgram(): void;
  hideProgram(): void;
  closeProgram(): Promise<void>;
  /** Ends the program if the page hangs and therefore can't do it. */
  closeHungProgram(): Promise<void>;
  /** Restarts the program to install a downloaded update. */
  relaunch(): void;
  /** Maximizes the window. If it is already maximized and `maximize` isn't set, restores its size. */
  maximizeMinimize(maximize?: boolean): void;
}

/** Even a busy page responds within a second. */
const responseTimeoutMs = 5000;

export function createProgram(shell: Shell, window: BrowserWindow, stopPlugins: () => Promise<void>): Program {
  let arePluginsStopped = false;
  const closeProgram = async (): Promise<void> => {
    hostState.isBrodcast = false;
    hostState.closeNow = true;
    // If the user quits again while plugins are stopping, the window closes at once.
    if (!arePluginsStopped) {
      arePluginsStopped = true;
      await stopPlugins().catch((failure) => error(`shutdownPlugins: ${messageOf(failure)}`));
    }
    if (!window.isDestroyed()) window.close();
  };

  return {
    closeProgram,
    async closeHungProgram() {
      if (!(await waitForPage(window))) await closeProgram();
    },
    showProgram: () => bringForward(window),
    hideProgram() {
      hostState.closeNow = false;
      window.close();
    },
    relaunch() {
      immediately("=============== RESTART FOR UPDATE ===================");
      shell.app.relaunch({ args: nextStartArguments(process.argv.slice(1), updateSwitches.updateConsoleCMD) });
      setTimeout(closeProgram, 500);
    },
    maximizeMinimize(maximize) {
      if (maximize || !window.isMaximized()) window.maximize();
      else window.unmaximize();
    },
  };
}

/** Waits until the page can handle events. Resolves to false if it hangs. */
export function waitForPage({ webContents }: BrowserWindow): Promise<boolean> {
  const answer = webContents.executeJavaScript("true").catch(() => true);
  return Promise.race([answer, wait(responseTimeoutMs, false)]);
}

/** Shows a window that is hidden, minimized or behind others. */
export function bringForward(window: BrowserWindow): void {
  if (window.isDestroyed()) return;
  // On Wayland, `show` has no effect on a minimized window.
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}

/** Returns the arguments for the next start: the given ones without the updater's switches, plus `nextSwitch`. */
export function nextStartArguments(args: string[], nextSwitch: string): string[] {
  const update: string[] = [...Object.values(updateSwitches), ""];
  return [...args.filter((argument) => !update.includes(argument.replace(/=.*/s, ""))), nextSwitch];
}

/** Wayland doesn't allow programs to bring themselves to the front. */
export const isWayland = (): boolean =>
  process.platform === "linux" && (process.env.XDG_SESSION_TYPE === "wayland" || Boolean(process.env.WAYLAND_DISPLAY));
