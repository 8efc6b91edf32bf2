import { setTimeout as wait } from "node:timers/promises";
import type { BrowserWindow } from "electron";
import { updateSwitches } from "../../client/modules/cmd/updateSwitches.ts";
import { hostState } from "../hostState.ts";
import { error, immediately, messageOf } from "../quorlConsole.ts";

/** The desktop shell as the host's entry imports it. */
export type Shell = typeof import("electron");

/** Showing, hiding and ending the program, whoever asks: the page, the tray or a menu. */
export interface Program {
  showProgram(): void;
  hideProgram(): void;
  closeProgram(): Promise<void>;
  /** Ends the program for a page that hangs, and so can do nothing for the user who wants to leave. */
  closeHungProgram(): Promise<void>;
  /** Restarts the program so that it installs the update that the page has fetched. */
  relaunch(): void;
  /** Maximises the window when asked to or when it isn't maximised; else gives it its size back. */
  maximizeMinimize(maximize?: boolean): void;
}

/** Busy pages take a second at most. */
const patience = 5000;

export function createProgram(shell: Shell, window: BrowserWindow, stopPlugins: () => Promise<void>): Program {
  let arePluginsStopped = false;
  const closeProgram = async (): Promise<void> => {
    hostState.isBrodcast = false;
    hostState.closeNow = true;
    // Whoever asks again while they take their time wants to leave at once.
    if (!arePluginsStopped) {
      arePluginsStopped = true;
      await stopPlugins().catch((failure) => error(`shutdownPlugins: ${messageOf(failure)}`));
    }
    if (!window.isDestroyed()) window.close();
  };

  return {
    closeProgram,
    async closeHungProgram() {
      if (!(await pageAnswers(window))) await closeProgram();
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

/** Waits until the page has time for what comes next; false when it hangs. */
export function pageAnswers({ webContents }: BrowserWindow): Promise<boolean> {
  const answer = webContents.executeJavaScript("true").catch(() => true);
  return Promise.race([answer, wait(patience, false)]);
}

/** Shows a window that is hidden, minimised or behind others. */
export function bringForward(window: BrowserWindow): void {
  if (window.isDestroyed()) return;
  // Wayland can't show a window that is still minimised.
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}

/** The arguments of this start without those that steer an update, and the one that steers the next start. */
export function nextStartArguments(args: string[], steering: string): string[] {
  const update: string[] = [...Object.values(updateSwitches), ""];
  return [...args.filter((argument) => !update.includes(argument.replace(/=.*/s, ""))), steering];
}

/** Under Wayland no program may bring itself to the front. */
export const isWayland = (): boolean =>
  process.platform === "linux" && (process.env.XDG_SESSION_TYPE === "wayland" || Boolean(process.env.WAYLAND_DISPLAY));
