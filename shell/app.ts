import { spawn } from "node:child_process";
import { EventEmitter } from "node:events";
import { devNull } from "node:os";
import { setImmediate } from "node:timers/promises";
import { RefusableEvent } from "./contents.ts";
import { powerMonitor } from "./desktop.ts";
import { closeBrowser, switches } from "./pages.ts";
import { paths } from "./paths.ts";
import { isTested, record, recorded } from "./testHooks.ts";
import { BrowserWindow, windowEvents } from "./window.ts";

const ownSwitches = { "disable-http-cache": `--disk-cache-dir=${devNull}` };

/** The program's life cycle. It ends when all windows have agreed to close. */
class App extends EventEmitter {
  readonly dock = process.platform === "darwin" ? recorded("app.dock", ["setBadge"]) : undefined;
  #isQuitting = false;
  #successor: string[] | undefined;

  constructor() {
    super();
    windowEvents.on("closed", (left) => {
      if (left > 0) return;
      if (this.#isQuitting) this.exit();
      else if (!this.emit("window-all-closed")) this.quit();
    });
  }

  /** Resolves after the synchronous part of the start. */
  whenReady = () => setImmediate();

  getPath = (name: keyof typeof paths) => paths[name];
  setPath = (name: keyof typeof paths, path: string) => {
    paths[name] = path;
  };
  readonly commandLine = {
    // Browsers have no such switch, but can't cache anything if the cache folder isn't writable.
    appendSwitch: (name: "disable-http-cache") => void switches.push(ownSwitches[name]),
  };
  disableHardwareAcceleration = () => void switches.push("--disable-gpu");

  quit(): void {
    if (this.#isQuitting) return;
    this.emit("before-quit", new RefusableEvent());
    this.#isQuitting = true;
    const windows = BrowserWindow.getAllWindows();
    if (windows.length === 0) this.exit();
    for (const window of windows) {
      if (!window.close()) this.#isQuitting = false;
    }
  }

  exit(code = 0): void {
    void closeBrowser().then(() => {
      if (this.#successor) spawn(process.execPath, this.#successor, { detached: true, stdio: "ignore" }).unref();
      process.exit(code);
    });
  }

  /** Restarts the program once after it has ended, even if called repeatedly. Tests restart it themselves. */
  relaunch(options?: { args?: string[] }): void {
    record("app.relaunch", options);
    if (!isTested) this.#successor = [...process.execArgv, ...(options?.args ?? process.argv.slice(1))];
  }
}

Object.assign(App.prototype, recorded("app", ["requestSingleInstanceLock", "setBadgeCount", "setDesktopName"]));

export const app = new App();

/** Ends the program without asking its windows. */
function shutDown(): void {
  if (!powerMonitor.emit("shutdown", new RefusableEvent())) app.exit();
}
windowEvents.on("lost", shutDown);
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, shutDown);
