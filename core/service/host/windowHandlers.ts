import type { BrowserWindow } from "electron";
import type { WindowState } from "../../client/modules/cmd/channelRecords.ts";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { hostState } from "../hostState.ts";
import { important, log, warn } from "../quorlConsole.ts";
import type { HostHandlers } from "./handlers.ts";
import type { Notifications } from "./notifications.ts";
import { isWayland, type Program, type Shell } from "./program.ts";
import type { Tray } from "./Tray.ts";

/** Commands for the window and the desktop. */
export function windowHandlers(
  shell: Shell,
  window: BrowserWindow,
  program: Program,
  tray: Tray,
  notifications: Notifications,
) {
  const setState = ({ visible, minimize, focus }: WindowState): void => {
    if (!visible) program.hideProgram();
    else if (minimize) window.minimize();
    else if (!focus) window.blur();
  };

  const raise = (stay?: boolean, isBroadcast?: boolean, byUser?: boolean): void => {
    if (window.isDestroyed()) return;
    if (isWayland()) {
      window.flashFrame(true);
    } else {
      window.setAlwaysOnTop(true);
      // The user may be typing in another program, so the window must not take the focus unless they asked for it.
      if (byUser) window.show();
      else window.showInactive();
      if (!stay && !hostState.isBrodcast) window.setAlwaysOnTop(false);
      if (process.platform === "win32") window.flashFrame(true);
    }
    if (isBroadcast) hostState.isBrodcast = true;
  };

  return {
    [CMD.ce_restart_client]: () => program.relaunch(),
    [CMD.ce_quit_from_program]: () => program.closeProgram(),
    [CMD.ce_hide_program]: () => program.hideProgram(),
    [CMD.ce_hide_or_close_by_x]: (closeQuits) => {
      hostState.closeNow = Boolean(closeQuits);
    },
    [CMD.ce_hide_window]: () => {
      window.setAlwaysOnTop(false);
      window.hide();
      tray.hide();
    },

    [CMD.ce_set_title]: (title) => notifications.setTitle(String(title)),
    [CMD.ce_toggle_min_max]: (maximize) => program.maximizeMinimize(maximize),
    [CMD.ce_toggle_kiosk]: (on) => window.setKiosk(Boolean(on)),
    [CMD.ce_set_window_state]: setState,
    [CMD.ce_get_window_state]: setState,
    // Waits until the window's own state has settled.
    [CMD.ce_show_on_top]: (...flags) => void setTimeout(raise, 20, ...flags),
    [CMD.ce_disable_always_on_top]: () => {
      window.setAlwaysOnTop(false);
      hostState.isBrodcast = false;
    },
    [CMD.ce_content_protection]: (screenshotsAllowed) => window.setContentProtection(!screenshotsAllowed),
    [CMD.ce_open_dev_tool]: () => window.webContents.openDevTools(),

    [CMD.ce_show_notify]: (title, text, itemID, noBlink) => notifications.show(title, text, itemID, Boolean(noBlink)),
    [CMD.ce_hide_notify]: (itemID) => notifications.hide(itemID),
    [CMD.ce_break_blink]: () => notifications.breakBlink(),
    [CMD.ce_set_badge_count]: (count) => notifications.setBadge(Number(count)),

    [CMD.ce_grant_access_media]: async (device) => {
      // Only macOS asks for permission, and only for these devices. The system protects others, such as the screen,
      // separately.
      if (process.platform !== "darwin" || (device !== "microphone" && device !== "camera")) return true;
      const isGranted = await shell.systemPreferences.askForMediaAccess(device);
      log(`ce_grant_access_media: ${device}, ${isGranted}`);
      return isGranted;
    },
    [CMD.ce_console_log]: (kind, text) => important(`[console.${kind}]: ${text}`),
    [CMD.ce_get_clipboard_files_list]: () => warn("GetFileFromClipboard not loaded!"),
    // Sent by some pages after a click on a link. The host doesn't need it.
    [CMD.ce_special_link_user_info]: () => {},
  } satisfies HostHandlers;
}
