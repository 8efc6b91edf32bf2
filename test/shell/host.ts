// A small program for the shell's own tests: it opens one window and does what the page tells it.
import { app, BrowserWindow, ipcMain } from "electron";

const [, , page = "", preload = ""] = process.argv;
let isRefusing = false;

ipcMain.handle("echo", (_event, ...values) => values);
ipcMain.handle("fail", () => {
  throw new Error("No such thing");
});
ipcMain.on("count", (event, number: number) => event.sender.send("counted", number + 1));
ipcMain.on("refuse closing", (_event, refuse: boolean) => {
  isRefusing = refuse;
});
ipcMain.handle("quit", () => app.quit());

void app.whenReady().then(async () => {
  const window = new BrowserWindow({ width: 900, height: 500, webPreferences: { preload } });
  for (const name of ["minimize", "restore", "show", "focus", "blur", "move", "resize"] as const) {
    window.on(name as "show", () => window.webContents.send("window", name, window.isVisible(), window.getSize()));
  }
  window.on("close", (event) => {
    if (!isRefusing) return;
    event.preventDefault();
    window.hide();
  });
  await window.loadFile(page);
});
