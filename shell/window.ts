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

/**
 * For the program as a whole: `closed` with the number of windows left, and `lost` if a window is gone although the
 * host refuses to close it.
 */
export const windowEvents = new EventEmitter<{ closed: [left: number]; lost: [] }>();

/** Closes a page without its consent. */
const closeTarget = ({ browser, target }: OpenPage): void =>
  void browser.send("Target.closeTarget", { targetId: target }).catch(() => {});

/** How long a busy desktop takes to minimize or restore a window. */
const stateChangeTimeMs = 1000;

type Span = [start: number, length: number];

/** Whether at least a quarter of the window is visible, which is enough to find it. */
const isOnScreen = ([at, size]: Span, [start, room]: Span): boolean =>
  Math.min(at + size, start + room) - Math.max(at, start) >= size / 4;
const moveInto = ([at, size]: Span, [start, room]: Span): number => Math.max(start, Math.min(at, start + room - size));

const windows = new Set<BrowserWindow>();

/**
 * A window of the browser. There is no tray to restore a hidden window from, so it is minimized instead. When the user
 * restores it, it counts as shown.
 */
export class BrowserWindow extends EventEmitter {
  static getAllWindows = () => [...windows];
  static getFocusedWindow = () => [...windows].find((window) => window.isFocused()) ?? null;

  readonly webContents: WebContents;
  #bounds: Bounds;
  #hasPosition: boolean;
  #state: State = "normal";
  #stateBeforeMinimized: State = "normal";
  #initialState: State = "normal";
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
    this.#hasPosition = x !== undefined && y !== undefined;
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
    const page = await openPage(address, this.#hasPosition ? this.#bounds : size);
    this.#page = page;
    const { browser, session, target } = page;
    browser.onEvent("", "Target.detachedFromTarget", ({ sessionId }) => {
      if (sessionId === session) this.#onPageLost(page);
    });
    void browser.exited.then(() => this.#onPageLost(page));
    browser.onEvent(session, "Page.javascriptDialogOpening", ({ type, frameId }) => {
      if (type !== "beforeunload") return;
      // An embedded page with unsaved changes has a prompt of its own, which the browser shows to the user.
      if (frameId !== target && !this.#isClosing) return;
      const accept = this.#isClosing || this.#mayClose();
      this.#isClosing ||= accept;
      browser.send("Page.handleJavaScriptDialog", { accept }, session).catch(() => {});
    });
    await this.webContents.attach(browser, session);
    const { windowId } = await browser.send("Browser.getWindowForTarget", { targetId: target });
    await this.#updateState();
    const state = this.#isHidden ? "minimized" : this.#initialState;
    if (state !== "normal") await this.#change({ windowState: state }, windowId);
    this.emit("ready-to-show");
  }

  #followPage(): void {
    const page = this.webContents;
    page.on("shell:look", () => void this.#updateState().catch(() => {}));
    page.on("shell:focus", (focused: boolean) => {
      if (this.#isFocused === focused) return;
      this.#isFocused = focused;
      this.emit(focused ? "focus" : "blur");
    });
    // The browser only asks before closing if the page has been used. Running a script with a user gesture counts as
    // use. "did-navigate" is too early: it may be missed for the first page.
    page.on("dom-ready", () => void page.executeJavaScript("0", true).catch(() => {}));
    // The browser takes the window's icon from the page.
    if (this.#icon)
      page.on("dom-ready", () => void page.ask("setIcon", pathToFileURL(`${this.#icon}`).href).catch(() => {}));
  }

  /** Reads the window's state and emits events for what has changed. */
  async #updateState(): Promise<void> {
    if (!this.#page) return;
    const { browser, target } = this.#page;
    const { bounds } = await browser.send("Browser.getWindowForTarget", { targetId: target });
    const { left: x = 0, top: y = 0, width = 0, height = 0, windowState = "normal" } = bounds;
    const before = { ...this.#bounds, state: this.#state };
    this.#state = windowState;
    if (windowState === "minimized" && before.state !== "minimized") this.#stateBeforeMinimized = before.state;
    if (windowState !== "minimized") this.#bounds = { x, y, width, height };
    if (windowState !== before.state) this.#emitStateChange(before.state);
    if (windowState === "minimized") return;
    if (x !== before.x || y !== before.y) this.emit("move");
    if (width !== before.width || height !== before.height) this.emit("resize");
  }

  #emitStateChange(before: State): void {
    if (before === "fullscreen") this.emit("leave-full-screen");
    if (this.#state === "minimized") {
      if (!this.#isHidden) this.emit("minimize");
    } else if (before === "minimized") {
      // The user has restored it from the task bar. Some desktops show it so early that the browser misses the focus.
      if (this.#isHidden) this.focus();
      this.#emitShown();
    }
  }

  #emitShown(): void {
    const event = this.#isHidden ? "show" : "restore";
    this.#isHidden = false;
    this.emit(event);
    // The page may have reported the focus already, but while the window still counted as hidden.
    if (this.#isFocused) this.emit("focus");
    void this.#moveOntoScreen().catch(() => {});
  }

  /**
   * Moves the window back onto the screen. After a display is unplugged, some desktops leave only an edge of it
   * visible.
   */
  async #moveOntoScreen(): Promise<void> {
    // The window may still be moving.
    await wait(stateChangeTimeMs, undefined, { ref: false });
    if (this.#state !== "normal") return;
    const display = "[[screen.availLeft, screen.availWidth], [screen.availTop, screen.availHeight]]";
    const [across, down] = (await this.webContents.executeJavaScript(display)) as [Span, Span];
    await this.#updateState();
    const { x, y, width, height } = this.#bounds;
    if (isOnScreen([x, width], across) && isOnScreen([y, height], down)) return;
    this.setBounds({ x: moveInto([x, width], across), y: moveInto([y, height], down) });
  }

  /**
   * Tiling desktops don't minimize windows, so a hidden one may still be visible and in use. It counts as shown then.
   */
  async #detectVisible(): Promise<void> {
    await this.#updateState();
    // Meanwhile the window may have been shown and hidden again.
    const isSettled = Date.now() - this.#lastHidden >= stateChangeTimeMs;
    if (!this.#isHidden || !isSettled || this.#state === "minimized") return;
    this.#isFocused = Boolean(await this.webContents.executeJavaScript("document.hasFocus()"));
    this.#emitShown();
  }

  async #change(
    bounds: { windowState: State } | Partial<Record<"left" | "top" | "width" | "height", number>>,
    id?: number,
  ) {
    // The browser ignores changes while it waits for the answer whether the window may close.
    await new Promise(setImmediate);
    const page = this.#page;
    if (!page) return;
    const windowId = id ?? (await page.browser.send("Browser.getWindowForTarget", { targetId: page.target })).windowId;
    await page.browser.send("Browser.setWindowBounds", { windowId, bounds });
    await this.#updateState();
    if ("windowState" in bounds && bounds.windowState === "minimized")
      setTimeout(() => void this.#detectVisible().catch(() => {}), stateChangeTimeMs).unref();
  }

  #setState(state: State): void {
    if (!this.#page && state !== "minimized") this.#initialState = state;
    this.#change({ windowState: state }).catch((fault) => record("window state refused", state, String(fault)));
  }

  /** Restores a minimized window, and maximizes it again if it was: the browser only restores the normal size. */
  #restore(): void {
    // `restore` and `show` are often called together. Restoring twice would make the window flicker.
    if (this.#isComingBack) return;
    this.#isComingBack = true;
    setImmediate(() => {
      this.#isComingBack = false;
    });
    const isLarge = this.#state === "minimized" && this.#stateBeforeMinimized === "maximized";
    this.#setState("normal");
    if (isLarge) this.#setState("maximized");
  }

  #mayClose(): boolean {
    const event = new RefusableEvent();
    this.emit("close", event);
    return !event.defaultPrevented;
  }

  /**
   * Called when the page is gone, because it was closed or its browser has ended. If the host refuses to close the
   * window, the program has no usable window left.
   */
  #onPageLost(page: OpenPage): void {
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

  /** Returns whether the window is going to close. */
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
    // A page that hangs doesn't respond, and must not keep the program from ending.
    setTimeout(closeTarget, 2000, page).unref();
  }

  show(): void {
    void this.webContents.ask("takeKeys").catch(() => {});
    this.#bringForward();
  }

  #bringForward(): void {
    const wasHidden = this.#isHidden;
    this.#isHidden = false;
    // The window may still be in the process of being hidden.
    if (this.#state === "minimized" || (wasHidden && this.#page)) this.#restore();
    else void this.#moveOntoScreen().catch(() => {});
    this.focus();
    if (wasHidden) this.emit("show");
  }

  /**
   * Shows the window without accepting keystrokes. The browser can only bring it forward with the focus, so the page is
   * first told to ignore keys.
   */
  showInactive(): void {
    const learnt = this.isFocused() ? Promise.resolve() : this.webContents.ask("passOverTyping").catch(() => {});
    void learnt.then(() => {
      if (!this.#isDestroyed) this.#bringForward();
    });
  }

  /**
   * Browser windows can't flash. On Linux the window comes forward instead, because on Wayland the host has no other
   * way to draw attention.
   */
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
    // "Page.bringToFront" would report the focus to the page even if the desktop refuses it.
    void browser.send("Target.activateTarget", { targetId: target }).catch(() => {});
  }

  setBounds(bounds: Partial<Bounds>): void {
    this.#bounds = { ...this.#bounds, ...bounds };
    this.#hasPosition ||= bounds.x !== undefined;
    const { x: left, y: top, width, height } = bounds;
    this.#change({ left, top, width, height }).catch((fault) => record("bounds refused", bounds, String(fault)));
  }

  setTitle(title: string): void {
    void this.webContents.executeJavaScript(`document.title = ${JSON.stringify(title)}`).catch(() => {});
  }

  minimize = () => this.#setState("minimized");
  maximize = () => this.#setState("maximized");
  unmaximize = () => this.#setState("normal");
  restore = () => this.#restore();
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

// Events that only a desktop can cause. Tests send `window` with the name of any event, and `focus` with the new state.
onOrder("window", (event: string, ...args: unknown[]) => {
  for (const window of windows) window.emit(event, ...args);
});
onOrder("focus", (focused: boolean) => {
  for (const window of windows) window.webContents.emit("shell:focus", focused);
});
