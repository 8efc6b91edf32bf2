// A small host program for the tests of the shell, with one window.
import { once } from "node:events";
import { app, BrowserWindow, clipboard, dialog, ipcMain, Menu, session } from "electron";

const [, , page = "", preload = ""] = process.argv;
let isClosingRefused = false;

ipcMain.handle("echo", (_event, ...values) => values);
ipcMain.handle("late echo", async (_event, ...values) => {
  await once(ipcMain, "go on");
  return values;
});
ipcMain.handle("fail", () => {
  throw new Error("No such thing");
});
ipcMain.on("refuse closing", (_event, refuse: boolean) => {
  isClosingRefused = refuse;
});
ipcMain.handle("ask", async () => {
  const buttons = ["Leave", "Stay"];
  return (await dialog.showMessageBox({ message: "Really?", buttons, cancelId: 1 })).response;
});
ipcMain.handle("save", async (_event, defaultPath) => (await dialog.showSaveDialog({ defaultPath })).filePath);

void app.whenReady().then(() => {
  const window = new BrowserWindow({ width: 900, height: 500, webPreferences: { preload } });
  const report = (...events: unknown[]): void => window.webContents.send("events", ...events);
  window.on("close", (event) => {
    if (!isClosingRefused) return;
    event.preventDefault();
    window.hide();
    report("hidden", window.isVisible());
  });
  window.webContents.on("will-navigate", (event, address) => {
    event.preventDefault();
    report("navigate", address);
  });
  window.webContents.setWindowOpenHandler(({ url }) => {
    report("open", url);
    return { action: "deny" };
  });
  window.webContents.on("context-menu", (_event, { linkURL, selectionText }) => {
    Menu.buildFromTemplate([
      { label: "Copy link", enabled: linkURL !== "", click: () => clipboard.writeText(linkURL) },
      { type: "separator" },
      { label: "Tell", click: () => report("chosen", selectionText) },
    ]).popup({ window });
  });
  session.defaultSession.webRequest.onBeforeRequest(({ url }, answer) => {
    if (url.includes("old")) answer({ redirectURL: url.replace("old", "new") });
    else answer({ cancel: url.includes("forbidden") });
  });
  session.defaultSession.webRequest.onHeadersReceived(({ responseHeaders = {} }, answer) => {
    answer({ cancel: "X-Harmful" in responseHeaders });
  });
  void window.loadFile(page);
});
