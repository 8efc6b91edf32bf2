import { EventEmitter } from "node:events";
import { setTimeout as wait } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { RefusableEvent, WebContents } from "./contents.ts";
import { type OpenPage, openPage } from "./pages.ts";
import { onOrder, record, recorded } from "./testHooks.ts";

interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

interface WindowOptions extends Partial<Bounds> {
  minWidth?: number;
  minHeight?: number;
  show?: boolean;
  title?: string;
  icon?: string;
  webPreferences?: { preload?: string };
}

type State = "normal" | "minimized" | "maximized" | "fullscreen";

/** What the program as a whole must know about its windows. */
export const windowEvents = new EventEmitter<{ closed: [left: number]; lost: [] }>();

/** Closes a page without asking it. */
const closeTarget = ({ browser, target }: OpenPage): void =>
  void browser.send("Target.closeTarget", { targetId: target }).catch(() => {});

/** A busy desktop takes so long to minimise a window, or to bring it back. */
const hidingTime = 1000;

type Stretch = [start: number, length: number];

/** A quarter of a window is enough to find it. */
const isInSight = ([at, size]: Stretch, [start, room]: Stretch): boolean =>
  Math.min(at + size, start + room) - Math.max(at, start) >= size / 4;
const moveInto = ([at, size]: Stretch, [start, room]: Stretch): number =>
  Math.max(start, Math.min(at, start + room - size));

const windows = new Set<BrowserWindow>();

/**
 * A window of the browser. There is no tray to bring a hidden window back from, so it is minimised instead, and counts
 * as shown again once it is seen.
 */
export class BrowserWindow extends EventEmitter {
  static getAllWindows = () => [...windows];
  static getFocusedWindow = () => [...windows].find((window) => window.isFocused()) ?? null;

  readonly webContents: WebContents;
  #bounds: Bounds;
  #hasPlace: boolean;
  #state: State = "normal";
  /** The one before it was minimised. */
  #largeState: State = "normal";
  /** Asked for before there was a page to show. */
  #firstState: State = "normal";
  #isHidden: boolean;
  #lastHidden = 0;
  #isFocused = false;
  #isComingBack = false;
  #isClosing = false;
  #isDestroyed = false;
  #page: OpenPage | undefined;
  readonly #icon: string | undefined;

  constructor(options: WindowOptions = {}) {
    super();
    const { x, y, width = 800, height = 600, show = true, icon, webPreferences } = options;
    this.#icon = icon;
    this.#bounds = { x: x ?? 0, y: y ?? 0, width, height };
    this.#hasPlace = x !== undefined && y !== undefined;
    this.#isHidden = !show;
    this.webContents = new WebContents(webPreferences?.preload);
    windows.add(this);
    this.#followPage();
    record("new BrowserWindow", options);
  }

  loadFile(path: string): Promise<void> {
    return this.loadURL(pathToFileURL(path).href);
  }

  async loadURL(address: string): Promise<void> {
    if (this.#page) {
      await this.#page.browser.send("Page.navigate", { url: address }, this.#page.session);
      return;
    }
    const loaded = new Promise<void>((resolve) => this.webContents.once("did-finish-load", () => resolve()));
    await this.#open(address);
    await loaded;
  }

  async #open(address: string): Promise<void> {
    const { x, y, ...size } = this.#bounds;
    const page = await openPage(address, this.#hasPlace ? this.#bounds : size);
    this.#page = page;
    const { browser, session, target } = page;
    browser.onEvent("", "Target.detachedFromTarget", ({ sessionId }) => {
      if (sessionId === session) this.#lose(page);
    });
    void browser.exited.then(() => this.#lose(page));
    browser.onEvent(session, "Page.javascriptDialogOpening", ({ type, frameId }) => {
      if (type !== "beforeunload") return;
      // A page within the page that holds something unsaved asks for itself: the browser shows its question to the user.
      if (frameId !== target && !this.#isClosing) return;
      const accept = this.#isClosing || this.#mayClose();
      this.#isClosing ||= accept;
      browser.send("Page.handleJavaScriptDialog", { accept }, session).catch(() => {});
    });
    await this.webContents.attach(browser, session);
    const { windowId } = await browser.send("Browser.getWindowForTarget", { targetId: target });
    await this.#look();
    const state = this.#isHidden ? "minimized" : this.#firstState;
    if (state !== "normal") await this.#change({ windowState: state }, windowId);
    this.emit("ready-to-show");
  }

  #followPage(): void {
    const page = this.webContents;
    page.on("shell:look", () => void this.#look().catch(() => {}));
    page.on("shell:focus", (focused: boolean) => {
      if (this.#isFocused === focused) return;
      this.#isFocused = focused;
      this.emit(focused ? "focus" : "blur");
    });
    // The browser asks before it closes a window only when the page has been used; this counts as use. The first page may
    // have been on its way before anybody listened.
    page.on("dom-ready", () => void page.executeJavaScript("0", true).catch(() => {}));
    // The browser takes the window's icon from the page.
    if (this.#icon)
      page.on("dom-ready", () => void page.ask("setIcon", pathToFileURL(`${this.#icon}`).href).catch(() => {}));
  }

  /** Compares the window with what was last known of it, and tells the difference. */
  async #look(): Promise<void> {
    if (!this.#page) return;
    const { browser, target } = this.#page;
    const { bounds } = await browser.send("Browser.getWindowForTarget", { targetId: target });
    const { left: x = 0, top: y = 0, width = 0, height = 0, windowState = "normal" } = bounds;
    const before = { ...this.#bounds, state: this.#state };
    this.#state = windowState;
    if (windowState === "minimized" && before.state !== "minimized") this.#largeState = before.state;
    if (windowState !== "minimized") this.#bounds = { x, y, width, height };
    if (windowState !== before.state) this.#tellState(before.state);
    if (windowState === "minimized") return;
    if (x !== before.x || y !== before.y) this.emit("move");
    if (width !== before.width || height !== before.height) this.emit("resize");
  }

  #tellState(before: State): void {
    if (before === "fullscreen") this.emit("leave-full-screen");
    if (this.#state === "minimized") {
      if (!this.#isHidden) this.emit("minimize");
    } else if (before === "minimized") {
      // Fetched from the task bar. Some desktops show it so early that the browser misses the keyboard.
      if (this.#isHidden) this.focus();
      this.#tellSeen();
    }
  }

  #tellSeen(): void {
    const event = this.#isHidden ? "show" : "restore";
    this.#isHidden = false;
    this.emit(event);
    // The page may have told already that it has the keyboard: whoever heard that saw a hidden window.
    if (this.#isFocused) this.emit("focus");
    void this.#comeIntoSight().catch(() => {});
  }

  /** Where a display was unplugged, some desktops leave no more than an edge of the window on the others. */
  async #comeIntoSight(): Promise<void> {
    // It may still fly to its place.
    await wait(hidingTime, undefined, { ref: false });
    if (this.#state !== "normal") return;
    const display = "[[screen.availLeft, screen.availWidth], [screen.availTop, screen.availHeight]]";
    const [across, down] = (await this.webContents.executeJavaScript(display)) as [Stretch, Stretch];
    await this.#look();
    const { x, y, width, height } = this.#bounds;
    if (isInSight([x, width], across) && isInSight([y, height], down)) return;
    this.setBounds({ x: moveInto([x, width], across), y: moveInto([y, height], down) });
  }

  /** Desktops that lay windows side by side minimise none: one that was to hide is still seen, and written in. */
  async #noticeStay(): Promise<void> {
    await this.#look();
    // It may have come back meanwhile, and be on its way out once more.
    const isSettled = Date.now() - this.#lastHidden >= hidingTime;
    if (!this.#isHidden || !isSettled || this.#state === "minimized") return;
    this.#isFocused = Boolean(await this.webContents.executeJavaScript("document.hasFocus()"));
    this.#tellSeen();
  }

  async #change(
    bounds: { windowState: State } | Partial<Record<"left" | "top" | "width" | "height", number>>,
    id?: number,
  ) {
    // The browser takes no change while it waits for the answer whether the window may close.
    await new Promise(setImmediate);
    const page = this.#page;
    if (!page) return;
    const windowId = id ?? (await page.browser.send("Browser.getWindowForTarget", { targetId: page.target })).windowId;
    await page.browser.send("Browser.setWindowBounds", { windowId, bounds });
    await this.#look();
    if ("windowState" in bounds && bounds.windowState === "minimized")
      setTimeout(() => void this.#noticeStay().catch(() => {}), hidingTime).unref();
  }

  #setState(state: State): void {
    if (!this.#page && state !== "minimized") this.#firstState = state;
    this.#change({ windowState: state }).catch((fault) => record("window state refused", state, String(fault)));
  }

  /** The browser gives a minimised window back in its normal size, however large it was. */
  #bringBack(): void {
    // To restore and to show it are two wishes of one moment; twice, it would flicker.
    if (this.#isComingBack) return;
    this.#isComingBack = true;
    setImmediate(() => {
      this.#isComingBack = false;
    });
    const isLarge = this.#state === "minimized" && this.#largeState === "maximized";
    this.#setState("normal");
    if (isLarge) this.#setState("maximized");
  }

  #mayClose(): boolean {
    const event = new RefusableEvent();
    this.emit("close", event);
    return !event.defaultPrevented;
  }

  /** The page is gone: closed, or its browser ended. A host that refuses that has lost its desktop. */
  #lose(page: OpenPage): void {
    if (this.#page !== page) return;
    this.#page = undefined;
    this.#isFocused = false;
    this.webContents.detach();
    if (this.#isClosing || this.#mayClose()) this.#end();
    else windowEvents.emit("lost");
  }

  #end(): void {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    windows.delete(this);
    this.emit("closed");
    windowEvents.emit("closed", windows.size);
  }

  /** Tells whether the window is going to close. */
  close(): boolean {
    if (this.#isDestroyed || this.#isClosing) return true;
    if (!this.#mayClose()) return false;
    this.#isClosing = true;
    if (this.#page) this.#closePage(this.#page);
    else this.#end();
    return true;
  }

  #closePage(page: OpenPage): void {
    page.browser.send("Page.close", undefined, page.session).catch(() => {});
    // A page that hangs doesn't answer, and must not keep the program from ending.
    setTimeout(closeTarget, 2000, page).unref();
  }

  show(): void {
    void this.webContents.ask("takeKeys").catch(() => {});
    this.#comeForward();
  }

  #comeForward(): void {
    const wasHidden = this.#isHidden;
    this.#isHidden = false;
    // Hiding may still be under way.
    if (this.#state === "minimized" || (wasHidden && this.#page)) this.#bringBack();
    else void this.#comeIntoSight().catch(() => {});
    this.focus();
    if (wasHidden) this.emit("show");
  }

  /** The browser brings a window forward with the keyboard alone. So the page first learns to take no key. */
  showInactive(): void {
    const learnt = this.isFocused() ? Promise.resolve() : this.webContents.ask("passOverTyping").catch(() => {});
    void learnt.then(() => {
      if (!this.#isDestroyed) this.#comeForward();
    });
  }

  /** No browser's window flashes. Under Wayland the host has nothing else to draw attention with, so the window comes. */
  flashFrame(isOn: boolean): void {
    record("window.flashFrame", isOn);
    if (isOn && process.platform === "linux") this.showInactive();
  }

  hide(): void {
    if (this.#isHidden) return;
    this.#isHidden = true;
    this.#lastHidden = Date.now();
    this.#isFocused = false;
    this.#setState("minimized");
    this.emit("hide");
  }

  focus(): void {
    if (!this.#page) return;
    const { browser, target } = this.#page;
    // "Page.bringToFront" would tell the page that it has the keyboard also where the desktop refuses that.
    void browser.send("Target.activateTarget", { targetId: target }).catch(() => {});
  }

  setBounds(bounds: Partial<Bounds>): void {
    this.#bounds = { ...this.#bounds, ...bounds };
    this.#hasPlace ||= bounds.x !== undefined;
    const { x: left, y: top, width, height } = bounds;
    this.#change({ left, top, width, height }).catch((fault) => record("bounds refused", bounds, String(fault)));
  }

  setTitle(title: string): void {
    void this.webContents.executeJavaScript(`document.title = ${JSON.stringify(title)}`).catch(() => {});
  }

  minimize = () => this.#setState("minimized");
  maximize = () => this.#setState("maximized");
  unmaximize = () => this.#setState("normal");
  restore = () => this.#bringBack();
  setFullScreen = (on: boolean) => this.#setState(on ? "fullscreen" : "normal");
  setKiosk = this.setFullScreen;

  getSize = () => [this.#bounds.width, this.#bounds.height];
  getPosition = () => [this.#bounds.x, this.#bounds.y];
  isDestroyed = () => this.#isDestroyed;
  isVisible = () => !this.#isHidden && !this.#isDestroyed;
  isMinimized = () => this.#state === "minimized" && !this.#isHidden;
  isMaximized = () => this.#state === "maximized";
  isFullScreen = () => this.#state === "fullscreen";
  isFocused = () => this.#isFocused && !this.#isHidden;

  blur(): void {
    this.#isFocused = false;
  }
}

Object.assign(
  BrowserWindow.prototype,
  recorded("window", ["removeMenu", "setAlwaysOnTop", "setContentProtection", "setMenuBarVisibility"]),
);

// Events that only a desktop brings about: `window` with the name of any event, `focus` with the new state.
onOrder("window", (event: string, ...args: unknown[]) => {
  for (const window of windows) window.emit(event, ...args);
});
onOrder("focus", (focused: boolean) => {
  for (const window of windows) window.webContents.emit("shell:focus", focused);
});
