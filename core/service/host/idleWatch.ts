import type { PowerMonitor } from "electron";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import type { SendToPage } from "./handlers.ts";

const pollTime = 2000;
const usualMinutes = 15;

/**
 * Tells the page when the user has left the computer and when they are back. The page takes either message at any time
 * and more than once in a row. Returns the start of the watch, which each login gives its own time.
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
    const threshold = (autoAwayMinutes || usualMinutes) * 60;
    let isIdle = false;
    // The login has just told everybody that the user is there.
    if (isLocked) send(CMD.ec_enter_to_idle);
    clearInterval(poll);
    poll = setInterval(() => {
      if (isLocked) return;
      const wasIdle = isIdle;
      isIdle = monitor.getSystemIdleTime() >= threshold;
      if (isIdle !== wasIdle) send(isIdle ? CMD.ec_enter_to_idle : CMD.ec_quit_from_idle);
    }, pollTime);
  };
}
