import type { PowerMonitor } from "electron";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import type { SendToPage } from "./handlers.ts";

const pollIntervalMs = 2000;
const defaultMinutes = 15;

/**
 * Notifies the page when the user becomes idle or active again. It may get the same message several times in a row.
 * Returns a function that starts watching; it is called at each login with the user's own timeout.
 */
export function watchIdleTime(monitor: PowerMonitor, send: SendToPage): (autoAwayMinutes: number) => void {
  let poll: NodeJS.Timeout | undefined;
  let isLocked = false;

  monitor.on("lock-screen", () => {
    isLocked = true;
    send(CMD.ec_enter_to_idle);
  });
  monitor.on("unlock-screen", () => {
    isLocked = false;
    send(CMD.ec_quit_from_idle);
  });

  return (autoAwayMinutes) => {
    const threshold = (autoAwayMinutes || defaultMinutes) * 60;
    let isIdle = false;
    // The login has set the user's status to online, so it must be corrected.
    if (isLocked) send(CMD.ec_enter_to_idle);
    clearInterval(poll);
    poll = setInterval(() => {
      if (isLocked) return;
      const wasIdle = isIdle;
      isIdle = monitor.getSystemIdleTime() >= threshold;
      if (isIdle !== wasIdle) send(isIdle ? CMD.ec_enter_to_idle : CMD.ec_quit_from_idle);
    }, pollIntervalMs);
  };
}
