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
import { DbWork, isDatabaseInUse } from "./service/DbWork.ts";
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
import { callRunningInstance, isOnOtherDesktop, leave, listenForStarts } from "./singleInstance.ts";
import { quitWhenClosed, registerShowKey, restorePage, watchWindow } from "./windowEvents.ts";

/** The folder of this file names the profile. An Electron that runs the program from its source tree lies elsewhere. */
const executable = process.defaultApp ? "Orvane/orvane" : app.getPath("exe");

let mainWindow: BrowserWindow | undefined;
/** Settled from the moment at which they are there. */
let services: Promise<HostServices>;
let started: HostServices | undefined;
let listener: Server | undefined;

/** This start is to install an update instead of showing the window. */
const isUpdateStart =
  process.argv.includes(updateSwitches.updateConsoleCMD) && !process.argv.includes(updateSwitches.normalStart);

/** Longer than another start needs before it can be called. */
const startTime = 8000;
/** So long one that takes the call may be too busy to answer. */
const busyTime = 40_000;

/** macOS brings the running program forward by itself. */
const needsOneInstance = process.platform !== "darwin";

/** Takes the program from the loaded modules to its window. */
export function startUp(): void {
  // One broken message or timer must not end a client that people are reachable through.
  process.on("uncaughtException", (failure) => immediately(`Uncaught Exception: ${reason(failure)}`));
  process.on("unhandledRejection", (failure) => immediately(`Unhandled Rejection at Promise: ${reason(failure)}`));
  if (process.argv.includes("--disable-gpu")) app.disableHardwareAcceleration();
  keepPageDataInProfile();
  // Addresses of the server's files hold the key of the session, which has no place on the disk.
  app.commandLine.appendSwitch("disable-http-cache");
  if (process.platform === "linux") app.setDesktopName("orvaneclient.desktop");
  // Without a listener the shell would quit by itself.
  app.on("window-all-closed", () => {});
  app.on("activate", showWindow);
  // Whoever ends the program from outside, by a signal or from the dock, must not find its window hidden instead.
  app.on("before-quit", takeLeave);
  app.whenReady().then(startClient).catch(giveUp);
}

/** What the page keeps belongs to the profile, like everything else. The shell asks for the folder before it is ready. */
function keepPageDataInProfile(): void {
  const profile = profileFolder(executable);
  const folder = `${profile}/browser`;
  try {
    mkdirSync(folder, { recursive: true });
    app.setPath("userData", folder);
    // Remembered logins lie in it, and many systems let everybody read the home folders of the others.
    chmodSync(profile, 0o700);
  } catch (failure) {
    // A profile that can't be written ends the start later, with a message.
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
    // Who closes the window at once has ended the program.
    if (window.isDestroyed()) return;
    throw failure;
  }
}

/**
 * One client at a time can hold the profile's database. False when another one does, which has then shown its window. Of
 * two starts at the same moment the first may hold the database before it can be called, so the second asks again.
 */
async function openDatabase(path: string, pidPath: string): Promise<boolean> {
  // On Windows only the program that the user has just started may come to the front. This hands its right to the running one.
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
      const patience = isRunning === undefined ? busyTime : startTime;
      if (Date.now() > began + patience || !isDatabaseInUse(failure)) throw failure;
    }
  }
}

/** The user can't see the running client, and may be far from where it is seen. */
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
  if (response === 1 && (await callRunningInstance(pidPath, leave))) app.relaunch();
}

function openWindow(): BrowserWindow {
  const mode = startMode();
  const window = createMainWindow(loadBounds(), mode !== "hidden", giveUp);
  mainWindow = window;
  if (mode === "hidden") hostState.closeNow = false;
  else if (!needsOneInstance) showWindow();
  if (mode === "maximized") window.maximize();
  watchWindow(window, sendToPage);
  // From here on, whoever starts the client again gets a new one: this one takes a moment to end.
  window.on("close", (event) => void (event.defaultPrevented || listener?.close()));
  restorePage(window, takeLeave);
  quitWhenClosed(window, async () => {
    mainWindow = undefined;
    DbWork.close();
    await started?.finishRecordings();
  });
  // Windows tells its shutdown to the window alone.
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

/** The page's commands wait for these; the window comes up meanwhile. */
async function loadServices(window: BrowserWindow, logs: string): Promise<HostServices> {
  // The browser is on its way before this process has its hands full.
  await turn();
  // On a busy computer the rest takes long, and whoever starts the client again would only find its database in use.
  if (needsOneInstance) listener = await listenForStarts(`${logs}pid`, crypto.randomUUID(), showWindow, close);
  const [{ startServices }, { installationId, systemName }] = await Promise.all([
    import("./hostServices.ts"),
    import("./service/machine.ts"),
  ]);
  if (window.isDestroyed()) throw new Error("The window was closed during the start");
  log(`OS ver: ${systemName()}`);
  hostState.myHWND = await installationId(logs);
  started = startServices(window, {
    send: sendToPage,
    sendFromServer: (command) => sendToWindow("sc_CMD", command),
    refreshLogFile,
    close,
  });
  return started;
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

/** Ends the program whatever the page thinks of it: the system shuts down, or a new start takes over. */
function close(): void {
  takeLeave();
  if (mainWindow) mainWindow.close();
  else app.quit();
}

function takeLeave(): void {
  started?.takeLeave();
  hostState.isBrodcast = false;
  hostState.closeNow = true;
}

/** A client without its profile or its page can do nothing; it says why, and ends. */
async function giveUp(failure: unknown): Promise<void> {
  error(reason(failure));
  await dialog.showMessageBox({
    type: "error",
    title: "Orvane Client",
    message: "Orvane can't start",
    detail: messageOf(failure),
  });
  app.exit(1);
}

/** Each day has a log file of its own. */
function refreshLogFile(): void {
  DublicateToFile(`${OVPathes.History}${formatDate(new Date(), "yyyy/mm/dd")}/node.log`);
}
