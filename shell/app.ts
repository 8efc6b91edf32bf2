import { spawn } from "node:child_process";
import { EventEmitter } from "node:events";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { isTested, record, recorded } from "./calls.ts";
import { RefusableEvent } from "./contents.ts";
import { powerMonitor } from "./desktop.ts";
import { closeBrowser, switches } from "./pages.ts";
import { applicationFolder, paths } from "./paths.ts";
import { BrowserWindow, windowEvents } from "./window.ts";

const { version } = JSON.parse(readFileSync(join(applicationFolder, "package.json"), "utf8"));

/** The program's life: it is ready once somebody asks, and ends when its windows let it. */
class App extends EventEmitter {
  readonly isPackaged = false;
  readonly dock = process.platform === "darwin" ? recorded("app.dock", ["setBadge", "bounce", "setIcon"]) : undefined;
  readonly commandLine = {
    appendSwitch: (name: string, value?: string) =>
      void switches.push(value === undefined ? `--${name}` : `--${name}=${value}`),
    hasSwitch: (name: string) => process.argv.some((argument) => argument.split("=")[0] === `--${name}`),
    getSwitchValue: (name: string) =>
      process.argv.find((argument) => argument.startsWith(`--${name}=`))?.split("=")[1] ?? "",
  };
  #ready: Promise<void> | undefined;
  #isReady = false;
  #isQuitting = false;
  #successor: string[] | undefined;

  constructor() {
    super();
    this.on("newListener", (event) => event === "ready" && void this.whenReady());
    windowEvents.on("closed", (left) => {
      if (left > 0) return;
      if (this.#isQuitting) this.#leave();
      else if (!this.emit("window-all-closed")) this.quit();
    });
  }

  isReady = () => this.#isReady;
  whenReady(): Promise<void> {
    this.#ready ??= new Promise((resolve) => {
      setImmediate(() => {
        this.#isReady = true;
        this.emit("ready", {}, {});
        resolve();
      });
    });
    return this.#ready;
  }

  getPath(name: string): string {
    const path = paths[name] ?? (name === "sessionData" ? paths.userData : undefined);
    if (!path) throw new Error(`Failed to get '${name}' path`);
    return path;
  }

  setPath(name: string, path: string): void {
    paths[name] = path;
  }

  getAppPath = () => applicationFolder;
  getVersion = () => version as string;
  getName = () => "Orvane";
  getLocale = () => Intl.DateTimeFormat().resolvedOptions().locale;
  getSystemLocale = this.getLocale;
  disableHardwareAcceleration = () => void switches.push("--disable-gpu");

  quit(): void {
    if (this.#isQuitting) return;
    const event = new RefusableEvent();
    this.emit("before-quit", event);
    if (event.defaultPrevented) return;
    this.#isQuitting = true;
    const windows = BrowserWindow.getAllWindows();
    if (windows.length === 0) this.#leave();
    for (const window of windows) {
      if (!window.close()) this.#isQuitting = false;
    }
  }

  #leave(): void {
    const event = new RefusableEvent();
    this.emit("will-quit", event);
    if (event.defaultPrevented) this.#isQuitting = false;
    else this.exit(0);
  }

  exit(code = 0): void {
    this.emit("quit", {}, code);
    void closeBrowser().then(() => {
      if (this.#successor) spawn(process.execPath, this.#successor, { detached: true, stdio: "ignore" }).unref();
      process.exit(code);
    });
  }

  /** Starts the program anew once it has ended, once, however often it is asked. A test does that itself. */
  relaunch(options?: { args?: string[] }): void {
    record("app.relaunch", options);
    if (!isTested) this.#successor = [...process.execArgv, ...(options?.args ?? process.argv.slice(1))];
  }
}

Object.assign(
  App.prototype,
  recorded("app", [
    "focus",
    "hide",
    "setAppUserModelId",
    "setBadgeCount",
    "setDesktopName",
    "setLoginItemSettings",
    "setName",
    "show",
  ]),
);

export const app = new App();

/** The program has to end, whatever its windows think of it. */
function shutDown(): void {
  if (!powerMonitor.emit("shutdown", new RefusableEvent())) app.exit();
}
windowEvents.on("lost", shutDown);
process.on("SIGTERM", shutDown);
process.on("SIGINT", shutDown);
