import { chmodSync, mkdirSync } from "node:fs";
import { readdir } from "node:fs/promises";
import type { Server } from "node:net";
import { setImmediate as turn } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { app, type BrowserWindow, dialog, ipcMain } from "electron";
import type { HostToPage } from "./client/modules/cmd/bridge.ts";
import { updateSwitches } from "./client/modules/cmd/updateSwitches.ts";
import type { HostServices } from "./hostServices.ts";
import { createMainWindow, desktopSources } from "./mainWindow.ts";
import { loadBounds } from "./savedBounds.ts";
import { DbWork, isDatabaseInUse, StatementError } from "./service/DbWork.ts";
import { updateDB } from "./service/dbUpdate.ts";
import { checkDir } from "./service/files.ts";
import { startMode } from "./service/host/clientSettings.ts";
import type { SendToPage } from "./service/host/handlers.ts";
import { bringForward } from "./service/host/program.ts";
import { hostState } from "./service/hostState.ts";
import { getProfilePath, profileFolder, testProfile } from "./service/Profile.ts";
import { DublicateToFile, error, immediately, log, messageOf, reason } from "./service/quorlConsole.ts";
import { InitOVPathes, jPackage, OVPathes } from "./service/records.ts";
import { formatDate } from "./service/text.ts";
import { causeText } from "./service/textTables.ts";
import { callRunningInstance, isOnOtherDesktop, listenForStarts, quitOrder } from "./singleInstance.ts";
import { quitWhenClosed, registerShowKey, restorePage, watchWindow } from "./windowEvents.ts";

/** The profile is named after the folder of this path. If Electron runs the source tree, its own path doesn't fit. */
const executable = process.defaultApp ? "Orvane/orvane" : app.getPath("exe");

let mainWindow: BrowserWindow | undefined;
/** The page's commands wait for this promise. */
let services: Promise<HostServices>;
let loadedServices: HostServices | undefined;
let instanceServer: Server | undefined;

/** Whether this start installs an update instead of showing the window. */
const isUpdateStart =
  process.argv.includes(updateSwitches.updateConsoleCMD) && !process.argv.includes(updateSwitches.normalStart);

/** How long to retry a database in use. Covers another start that has opened it but can't be contacted yet. */
const startTimeoutMs = 8000;
/** How long to retry if the running client accepts connections, but is too busy to answer. */
const busyTimeoutMs = 40_000;

const needsOneInstance = process.platform !== "darwin";

export function startUp(): void {
  // A single faulty message or timer must not end the client, which has to stay reachable.
  process.on("uncaughtException", (failure) => immediately(`Uncaught Exception: ${reason(failure)}`));
  process.on("unhandledRejection", (failure) => immediately(`Unhandled Rejection at Promise: ${reason(failure)}`));
  if (process.argv.includes("--disable-gpu")) app.disableHardwareAcceleration();
  storePageDataInProfile();
  // URLs of the server's files contain the session key, which must not be written to disk.
  app.commandLine.appendSwitch("disable-http-cache");
  if (process.platform === "linux") app.setDesktopName("orvaneclient.desktop");
  // Without a listener, Electron quits when the last window closes.
  app.on("window-all-closed", () => {});
  app.on("activate", showWindow);
  // If the program is ended by a signal or from the dock, closing the window must quit it, not hide it.
  app.on("before-quit", endSession);
  app.whenReady().then(startClient).catch(giveUp);
}

/** Stores the page's data in the profile instead of Electron's default folder. Must run before Electron is ready. */
function storePageDataInProfile(): void {
  const profile = profileFolder(executable);
  const folder = `${profile}/browser`;
  try {
    mkdirSync(folder, { recursive: true });
    app.setPath("userData", folder);
    // The profile contains remembered logins, and on many systems other users can read home folders.
    chmodSync(profile, 0o700);
  } catch (failure) {
    // If the profile isn't writable, opening the database fails later and shows a message.
    error(`The page's data can't be kept in the profile: ${reason(failure)}`);
  }
}

async function startClient(): Promise<void> {
  testProfile(OVPathes.Index, executable);
  const profile = getProfilePath();
  InitOVPathes(profile);
  refreshLogFile();
  setInterval(refreshLogFile, 60_000);
  checkDir(`${profile}/logs/`);
  checkDir(`${profile}/updates/temp/`);
  if (isUpdateStart) return (await import("./update.ts")).updateClient(profile);
  log(`Client version: ${jPackage.version}, build ${jPackage.buildNumber}`);
  log(`Path to client: ${process.argv.join(",")}`);
  log(`ABI version: ${process.versions.modules}`);
  log("======================================================");
  log("================ START CLIENT ========================");
  log("======================================================");

  const pidPath = `${profile}/logs/pid`;
  if (!(await openDatabase(`${profile}/db/main.db`, pidPath))) {
    app.quit();
    return;
  }
  updateDB();
  registerChannels();
  const window = openWindow();
  services = loadServices(window, `${profile}/logs/`);
  try {
    await services;
  } catch (failure) {
    // Closing the window during the start ends the program. That is no error.
    if (window.isDestroyed()) return;
    throw failure;
  }
}

/**
 * Opens the profile's database, which only one client can use at a time. Returns false if another client is running and
 * has shown its window. A client that is still starting may hold the database before it listens for other starts, so
 * both steps are retried.
 */
async function openDatabase(path: string, pidPath: string): Promise<boolean> {
  // Windows only lets the program that the user has just started come to the front. This call passes that right on to
  // the running client.
  if (process.platform === "win32") app.requestSingleInstanceLock();
  const began = Date.now();
  for (;;) {
    const isRunning = needsOneInstance && (await callRunningInstance(pidPath));
    if (isRunning) {
      if (isOnOtherDesktop(pidPath)) await offerToMove(pidPath);
      return false;
    }
    log("Connecting DB");
    try {
      DbWork.Init(path);
      DbWork.connect();
      return true;
    } catch (failure) {
      const timeoutMs = isRunning === undefined ? busyTimeoutMs : startTimeoutMs;
      if (Date.now() > began + timeoutMs || !isDatabaseInUse(failure)) throw failure;
    }
  }
}

/** Asks the user whether the client on their other desktop should quit, so that this one can take over. */
async function offerToMove(pidPath: string): Promise<void> {
  const { response } = await dialog.showMessageBox({
    type: "question",
    title: "Orvane Client",
    message: "Orvane is open on another desktop of yours on this computer",
    detail: "It can be closed there and opened here. What you have written stays.",
    buttons: ["Cancel", "Open here"],
    defaultId: 1,
    cancelId: 0,
  });
  if (response === 1 && (await callRunningInstance(pidPath, quitOrder))) app.relaunch();
}

function openWindow(): BrowserWindow {
  const mode = startMode();
  const window = createMainWindow(loadBounds(), mode !== "hidden", giveUp);
  mainWindow = window;
  if (mode === "hidden") hostState.closeNow = false;
  else if (!needsOneInstance) showWindow();
  if (mode === "maximized") window.maximize();
  watchWindow(window, sendToPage);
  // This client needs a moment to end. A start during that time must open a new client instead of contacting this one.
  window.on("close", (event) => void (event.defaultPrevented || instanceServer?.close()));
  restorePage(window, endSession);
  quitWhenClosed(window, async () => {
    mainWindow = undefined;
    DbWork.close();
    await loadedServices?.finishRecordings();
  });
  // On Windows only the window is notified of a system shutdown.
  window.on("session-end", close);
  registerShowKey(showWindow);
  if (process.argv.includes("/debugWnd")) {
    window.webContents.openDevTools();
  } else {
    window.setMenuBarVisibility(false);
    window.removeMenu();
  }
  window.webContents.session.setSpellCheckerLanguages(["en-US", "ru", "uk"]);
  return window;
}

/** Loads the services while the window opens. */
async function loadServices(window: BrowserWindow, logs: string): Promise<HostServices> {
  // Lets Electron start the window's process before the imports block this one.
  await turn();
  // Listens before the slow imports: until then, another start would only find the database in use.
  if (needsOneInstance) instanceServer = await listenForStarts(`${logs}pid`, crypto.randomUUID(), showWindow, close);
  const [{ startServices }, { installationId, systemName }] = await Promise.all([
    import("./hostServices.ts"),
    import("./service/machine.ts"),
  ]);
  if (window.isDestroyed()) throw new Error("The window was closed during the start");
  log(`OS ver: ${systemName()}`);
  hostState.myHWND = await installationId(logs);
  loadedServices = startServices(window, {
    send: sendToPage,
    sendFromServer: (command) => sendToWindow("sc_CMD", command),
    refreshLogFile,
    close,
  });
  return loadedServices;
}

function registerChannels(): void {
  ipcMain.on("csPostParser", async (event, message) => {
    (await services).toServer(message, (answer) => event.sender.send("scPostParser", answer));
  });
  ipcMain.on("ce_CMD", async (_event, message) => void (await services).run(message));
  ipcMain.handle("ce_CMD", async (_event, message) => (await services).run(message));
  ipcMain.handle("get-chat-backgrounds", () =>
    readdir(`${OVPathes.Index}/client/modules/ovtools/chatImages/backgrounds`),
  );
  ipcMain.handle("get-profile-address", () => pathToFileURL(getProfilePath()).href);
  ipcMain.handle("getWindowWH", () => mainWindow?.getSize());
  ipcMain.handle("get-desktop-sources", (_event, kinds) => desktopSources(kinds));
}

const sendToPage: SendToPage = (...message) => sendToWindow("ec_CMD", message);

function sendToWindow<C extends keyof HostToPage>(channel: C, message: HostToPage[C]): void {
  if (mainWindow && !mainWindow.isDestroyed()) mainWindow.webContents.send(channel, message);
}

function showWindow(): void {
  if (mainWindow) bringForward(mainWindow);
}

/** Quits without asking the page, for a system shutdown or when another start takes over. */
function close(): void {
  endSession();
  if (mainWindow) mainWindow.close();
  else app.quit();
}

function endSession(): void {
  loadedServices?.quitSession();
  hostState.isBrodcast = false;
  hostState.closeNow = true;
}

/** Shows why the client can't run without its profile or its page, and exits. */
async function giveUp(failure: unknown): Promise<void> {
  error(reason(failure));
  const detail =
    failure instanceof StatementError
      ? `The profile "${getProfilePath()}" can't be used: ${causeText(failure.cause)}`
      : messageOf(failure);
  await dialog.showMessageBox({
    type: "error",
    title: "Orvane Client",
    message: "Orvane can't start",
    detail,
  });
  app.exit(1);
}

/** Switches to the log file of the current day. */
function refreshLogFile(): void {
  DublicateToFile(`${OVPathes.History}${formatDate(new Date(), "yyyy/mm/dd")}/node.log`);
}
