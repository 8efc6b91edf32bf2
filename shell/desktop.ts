import { spawn } from "node:child_process";
import { EventEmitter, once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { dirname, isAbsolute, normalize } from "node:path";
import { pathToFileURL } from "node:url";
import { lastInput, screenLock } from "./contents.ts";
import type { Menu } from "./menus.ts";
import { isTested, onOrder, record, recorded } from "./testHooks.ts";
import { BrowserWindow } from "./window.ts";

/** A picture file. Its content isn't decoded. */
class NativeImage {
  readonly #data: Buffer;
  readonly path: string;

  constructor(data: Buffer, path = "") {
    this.#data = data;
    this.path = path;
  }

  isEmpty = () => this.#data.length === 0;
  toDataURL = () => `data:image/png;base64,${this.#data.toString("base64")}`;
  toJSON = () => this.path;
  resize = () => this;
}

export const nativeImage = {
  createEmpty: () => new NativeImage(Buffer.alloc(0)),
  createFromPath: (path: string) => new NativeImage(existsSync(path) ? readFileSync(path) : Buffer.alloc(0), path),
};

/** There is no system tray here. Tests can click the icon or an entry of its menu. */
export class Tray extends EventEmitter {
  #menu: Menu | undefined;

  constructor(image: NativeImage) {
    super();
    record("new Tray", image);
    onOrder("tray", (label?: string) => {
      const item = this.#menu?.items.find((item) => item.label === label);
      if (item) item.click();
      else this.emit("click");
    });
  }

  setContextMenu(menu: Menu): void {
    this.#menu = menu;
    const labels = menu.items.map(({ label }) => label);
    record("Tray.setContextMenu", labels);
  }
}

Object.assign(
  Tray.prototype,
  recorded("Tray", ["destroy", "setIgnoreDoubleClickEvents", "setImage", "setPressedImage", "setTitle", "setToolTip"]),
);

interface NotificationOptions {
  title?: string;
  body?: string;
  silent?: boolean;
  icon?: string | NativeImage;
}

let lastShown: Notification | undefined;
onOrder("notification", (event: string) => lastShown?.emit(event, {}));

/** The browser shows the notification on behalf of the page. */
export class Notification extends EventEmitter {
  static #lastId = 0;
  readonly #id = ++Notification.#lastId;
  readonly #options: NotificationOptions;

  constructor(options: NotificationOptions = {}) {
    super();
    this.#options = options;
  }

  show(): void {
    const { title = "", body = "", silent = false, icon } = this.#options;
    record("Notification.show", this.#options);
    lastShown = this;
    const picture = typeof icon === "string" ? pathToFileURL(icon).href : icon?.toDataURL();
    const [window] = BrowserWindow.getAllWindows();
    window?.webContents.ask("notify", this.#id, title, { body, silent, ...(picture ? { icon: picture } : {}) }).then(
      (event) => this.emit(event, {}),
      (fault) => this.emit("failed", {}, String(fault)),
    );
    this.emit("show", {});
  }

  close(): void {
    record("Notification.close");
    const [window] = BrowserWindow.getAllWindows();
    window?.webContents.ask("withdraw", this.#id).catch(() => {});
  }
}

const opener = { darwin: ["open"], win32: ["rundll32", "url.dll,FileProtocolHandler"] }[process.platform as string] ?? [
  "xdg-open",
];

/**
 * If there is no program for the target, the opener exits with an error at once. Otherwise it may run until that
 * program is closed.
 */
const failureTimeoutMs = 3000;

/** Opens an address or a path with the desktop's default program. */
async function open(target: string): Promise<void> {
  if (process.platform === "win32" && isAbsolute(target)) return openInExplorer(target);
  const [program = "", ...args] = opener;
  await new Promise<void>((resolve, reject) => {
    const child = spawn(program, [...args, target], { stdio: "ignore", detached: true });
    child.once("error", reject);
    child.once("exit", (code) => (code ? reject(new Error(`${program} ended with ${code}`)) : resolve()));
    setTimeout(resolve, failureTimeoutMs);
    child.unref();
  });
}

/**
 * Opens a path on Windows, where the opener for addresses loses letters outside the system's ANSI code page. Explorer
 * needs backslashes, and quotes around a path with a comma. It exits with 1 even if it succeeds.
 */
async function openInExplorer(path: string): Promise<void> {
  const args = [`"${normalize(path).replaceAll('"', "")}"`];
  const child = spawn("explorer.exe", args, { stdio: "ignore", detached: true, windowsVerbatimArguments: true });
  child.unref();
  await once(child, "spawn");
}

export const shell = {
  openExternal: async (address: string) => {
    record("shell.openExternal", address);
    if (!isTested) await open(address);
  },
  /** Returns the reason if it fails, otherwise an empty string. */
  openPath: async (path: string) => {
    record("shell.openPath", path);
    if (!existsSync(path)) return `${path} does not exist`;
    if (isTested) return "";
    return open(path).then(() => "", String);
  },
  showItemInFolder: (path: string) => {
    record("shell.showItemInFolder", path);
    if (!isTested) void open(dirname(path)).catch((fault) => console.error(String(fault)));
  },
};

export const clipboard = {
  writeText: (text: string) => {
    record("clipboard.writeText", text);
    const window = BrowserWindow.getFocusedWindow() ?? BrowserWindow.getAllWindows()[0];
    const script = `navigator.clipboard.writeText(${JSON.stringify(text)})`;
    window?.webContents.executeJavaScript(script, true).catch((fault) => console.error(`Not copied: ${fault}`));
  },
};

/** This shell doesn't detect sleep; tests simulate it. A signal to end counts as a system shutdown. */
export const powerMonitor = Object.assign(screenLock, {
  getSystemIdleTime: () => idleTime ?? Math.floor((Date.now() - lastInput.time) / 1000),
});
let idleTime: number | undefined;
onOrder("idle", (seconds?: number) => {
  idleTime = seconds;
});
onOrder("power", (event: string) => powerMonitor.emit(event, { preventDefault: () => {} }));

const shortcuts = new Map<string, () => void>();
onOrder("shortcut", (keys: string) => shortcuts.get(keys)?.());
export const globalShortcut = {
  register: (keys: string, act: () => void) => {
    record("globalShortcut.register", keys);
    shortcuts.set(keys, act);
    return true;
  },
  unregisterAll: () => shortcuts.clear(),
};

/** The browser itself asks the user what to share. This entry stands for any choice. */
export const desktopCapturer = {
  getSources: async ({ types }: { types: string[] }) =>
    types.includes("screen")
      ? [{ id: "screen:0:0", name: "Screen", display_id: "1", thumbnail: nativeImage.createEmpty(), appIcon: null }]
      : [],
};

const noKeyring = (): never => {
  throw new Error("There is no protected storage in this shell.");
};
export const safeStorage = {
  isEncryptionAvailable: () => false,
  getSelectedStorageBackend: () => "unknown",
  encryptString: noKeyring,
  decryptString: noKeyring,
};

export const systemPreferences = { askForMediaAccess: async () => true };
