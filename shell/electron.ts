/** Replaces the module "electron" when the client runs on Node.js and an installed Chromium. */
export { app } from "./app.ts";
export {
  clipboard,
  desktopCapturer,
  globalShortcut,
  Notification,
  nativeImage,
  powerMonitor,
  safeStorage,
  shell,
  systemPreferences,
  Tray,
} from "./desktop.ts";
export { dialog } from "./dialog.ts";
export { ipcMain } from "./ipcMain.ts";
export { Menu } from "./menus.ts";
export { nativeTheme } from "./nativeTheme.ts";
export { screen } from "./screen.ts";
export { session } from "./session.ts";
export { utilityProcess } from "./utilityProcess.ts";
export { BrowserWindow } from "./window.ts";
