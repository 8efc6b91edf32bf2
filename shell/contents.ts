import { EventEmitter } from "node:events";
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import type { Browser } from "./browser.ts";
import { createCodec } from "./codec.ts";
import { ipcMain, type PageMessageEvent } from "./ipcMain.ts";
import { followTheme } from "./nativeTheme.ts";
import type { FromHost, FromPage, PageSide } from "./page/contract.ts";
import { readBlob } from "./readBlob.ts";
import { session } from "./session.ts";
import { record, recorded } from "./testHooks.ts";

const pageScript = fileURLToPath(new URL("../core/client/build/shell.js", import.meta.url));

/** The browser receives a script in one piece, which would block the page if it contained a large directory. */
const maxPartLength = 200_000;

type OpenHandler = (details: { url: string; frameName: string; disposition: string }) => { action: string };
type PageMessage = { [K in keyof FromPage]: [kind: K, ...data: FromPage[K]] }[keyof FromPage];

/** The time of the last user input in any page. */
export const lastInput = { time: Date.now() };
/** Emits "lock-screen" and "unlock-screen". */
export const screenLock = Object.assign(new EventEmitter(), { isLocked: false });

/** An event that listeners can prevent. */
export class RefusableEvent {
  defaultPrevented = false;
  preventDefault(): void {
    this.defaultPrevented = true;
  }
}

/** The page in a window: its messages, navigation and context menu. Emits changes of the window as "shell:KIND". */
export class WebContents extends EventEmitter {
  readonly session = session.defaultSession;
  /** Where the context menu was last requested. */
  menuPosition = { x: 0, y: 0 };
  readonly #preload: string | undefined;
  /** Large byte arrays of the message that is decoded next, by their names in it. */
  readonly #bytes = new Map<string, Buffer>();
  readonly #codec = createCodec({
    write: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64"),
    read: (text) => this.#bytes.get(text) ?? Buffer.from(text, "base64"),
  });
  /** Messages that wait until the byte arrays of an earlier one have been fetched. */
  #queuedMessages: string[] | undefined;
  #browser: Browser | undefined;
  #page = "";
  #openHandler: OpenHandler = () => ({ action: "allow" });
  #outbox: string[] = [];
  #address = "";

  constructor(preload: string | undefined) {
    super();
    this.#preload = preload;
  }

  /** Installs the shell's scripts while the page is loading. */
  async attach(browser: Browser, page: string): Promise<void> {
    this.#browser = browser;
    this.#page = page;
    browser.onEvent(page, "Runtime.bindingCalled", ({ payload }) => this.#receive(payload));
    browser.onEvent(page, "Page.loadEventFired", () => this.emit("did-finish-load"));
    browser.onEvent(page, "Inspector.targetCrashed", () => {
      this.emit("render-process-gone", {}, { reason: "crashed", exitCode: 1 });
    });
    browser.onEvent(page, "Page.domContentEventFired", () => this.emit("dom-ready", {}));
    browser.onEvent(page, "Page.frameNavigated", ({ frame }) => {
      if (frame.parentId) return;
      this.#address = frame.url;
      this.emit("did-navigate", {}, frame.url, 200, "OK");
      if (frame.unreachableUrl) {
        this.emit("did-fail-load", {}, -2, "The page could not be loaded", frame.unreachableUrl, true);
      }
    });
    browser.openLink ??= (address) => this.#handleMessage(["open", address, ""]);
    await Promise.all([
      browser.send("Page.enable", {}, page),
      browser.send("Runtime.enable", undefined, page),
      browser.send("Inspector.enable", undefined, page),
      followTheme(browser, page),
      browser.send("Runtime.addBinding", { name: "orvaneShellCall" }, page),
      browser.send("Page.addScriptToEvaluateOnNewDocument", { source: this.#startScript() }, page),
      this.#followFrames(browser, page),
      browser.send("Runtime.runIfWaitingForDebugger", undefined, page),
    ]);
    // The browser's first page doesn't wait for these scripts. If it has loaded without them, it is reloaded.
    if (await this.executeJavaScript(`!window.orvaneShell && location.href !== "about:blank"`)) this.reload();
  }

  /**
   * Installs the scripts in embedded pages from other hosts, which the browser isolates. They can only request to open
   * links.
   */
  async #followFrames(browser: Browser, page: string): Promise<void> {
    browser.onEvent(page, "Target.attachedToTarget", ({ sessionId: frame }) => {
      browser.onEvent(frame, "Runtime.bindingCalled", ({ payload }) => {
        const message = this.#codec.decode(payload) as PageMessage;
        if (message[0] === "open") this.#handleMessage(message);
      });
      const source = readFileSync(pageScript, "utf8");
      Promise.all([
        browser.send("Page.enable", {}, frame),
        browser.send("Runtime.enable", undefined, frame),
        browser.send("Runtime.addBinding", { name: "orvaneShellCall" }, frame),
        browser.send("Page.addScriptToEvaluateOnNewDocument", { source, runImmediately: true }, frame),
        this.#followFrames(browser, frame),
      ]).catch(() => {});
    });
    // Frames don't wait for their scripts: the page's workers would then wait too, and nothing would resume them.
    const frames = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter: [{ type: "iframe" }] };
    await browser.send("Target.setAutoAttach", frames, page);
  }

  detach(): void {
    this.#browser = undefined;
  }

  #startScript(): string {
    const preload = this.#preload ? readFileSync(this.#preload, "utf8") : "";
    return `${readFileSync(pageScript, "utf8")}
      if (window.orvaneElectron) ((require) => {${preload}
      })(() => window.orvaneElectron);
      delete window.orvaneElectron;`;
  }

  send(channel: string, ...args: unknown[]): void {
    this.#post({ channel, args });
  }

  getURL(): string {
    return this.#address;
  }

  isDestroyed(): boolean {
    return !this.#browser;
  }

  reload(): void {
    void this.#browser?.send("Page.reload", undefined, this.#page).catch(() => {});
  }

  setWindowOpenHandler(handler: OpenHandler): void {
    this.#openHandler = handler;
  }

  async executeJavaScript(expression: string, userGesture = false): Promise<unknown> {
    if (!this.#browser) throw new Error("The window is closed.");
    const options = {
      expression,
      userGesture,
      awaitPromise: true,
      returnByValue: true,
      allowUnsafeEvalBlockedByCSP: true,
    };
    const { result, exceptionDetails } = await this.#browser.send("Runtime.evaluate", options, this.#page);
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  /** Calls a function of the shell's page side. */
  ask<K extends keyof PageSide>(name: K, ...args: Parameters<PageSide[K]>): Promise<Awaited<ReturnType<PageSide[K]>>> {
    const list = args.map((argument) => JSON.stringify(argument)).join(", ");
    return this.executeJavaScript(`orvaneShell.${name}(${list})`, true) as Promise<Awaited<ReturnType<PageSide[K]>>>;
  }

  /** Runs an editing command at the cursor. */
  async edit(command: "cut" | "copy" | "paste" | "selectAll" | "undo" | "redo"): Promise<void> {
    const key = { type: "rawKeyDown" as const, key: "Unidentified", commands: [command] };
    await this.#browser?.send("Input.dispatchKeyEvent", key, this.#page);
  }

  #post(message: FromHost): void {
    if (!this.#browser) return;
    // Sends all messages of this turn in one script, because starting a script costs more than a message.
    if (!this.#outbox.length) setImmediate(() => this.#deliver());
    this.#outbox.push(...splitMessage(this.#codec.encode(message)));
  }

  #deliver(): void {
    while (this.#outbox.length) {
      let length = 0;
      const end = this.#outbox.findIndex((text) => {
        length += text.length;
        return length >= maxPartLength;
      });
      const texts = this.#outbox.splice(0, end < 0 ? this.#outbox.length : end + 1);
      const expression = `window.orvaneShell?.receive(${JSON.stringify(texts)})`;
      this.#browser?.send("Runtime.evaluate", { expression, silent: true }, this.#page).catch(() => {});
    }
  }

  #receive(text: string): void {
    if (this.#queuedMessages) {
      this.#queuedMessages.push(text);
      return;
    }
    const message = this.#codec.decode(text) as PageMessage;
    if (message[0] === "fetch") void this.#fetch(message[1], message[2]);
    else this.#handleMessage(message);
  }

  async #fetch(names: string[], message: string): Promise<void> {
    const browser = this.#browser;
    if (!browser) return;
    const texts: string[] = [];
    this.#queuedMessages = texts;
    try {
      for (const name of names) {
        this.#bytes.set(name, await readBlob(browser, this.#page, `orvaneShell.bytes("${name}")`));
      }
      texts.unshift(message);
    } catch {
      // The page is gone, and its message with it.
    }
    this.#queuedMessages = undefined;
    for (const text of texts) {
      this.#receive(text);
      this.#bytes.clear();
    }
  }

  #handleMessage(message: PageMessage): void {
    switch (message[0]) {
      case "send":
        ipcMain.emit(message[1], { sender: this } satisfies PageMessageEvent, ...message[2]);
        break;
      case "invoke":
        void this.#answer(message[1], () => ipcMain.answer(message[2], { sender: this }, message[3]));
        break;
      case "filePath":
        void this.#answer(message[1], () => this.#filePath(message[1]));
        break;
      case "navigate":
        this.#navigate(message[1]);
        break;
      case "open":
        this.#openHandler({ url: message[1], frameName: message[2], disposition: "foreground-tab" });
        break;
      case "input":
        lastInput.time = Date.now();
        break;
      case "screenLock":
        if (message[1] === screenLock.isLocked) break;
        screenLock.isLocked = message[1];
        screenLock.emit(message[1] ? "lock-screen" : "unlock-screen");
        break;
      case "contextMenu": {
        const { selectionText, isEditable, x, y } = message[1];
        this.menuPosition = { x, y };
        const editFlags = { canCut: isEditable && !!selectionText, canCopy: !!selectionText, canPaste: isEditable };
        const unknown = { misspelledWord: "", dictionarySuggestions: [] };
        this.emit("context-menu", new RefusableEvent(), { ...message[1], editFlags, ...unknown });
        break;
      }
      default:
        this.emit(`shell:${message[0]}`, ...message.slice(1));
    }
  }

  async #answer(question: number, find: () => unknown): Promise<void> {
    try {
      this.#post({ question, answer: await find() });
    } catch (failure) {
      this.#post({ question, failure: failure instanceof Error ? failure.message : String(failure) });
    }
  }

  async #filePath(question: number): Promise<string> {
    const expression = `orvaneShell.file(${question})`;
    const file = await this.#browser?.send("Runtime.evaluate", { expression }, this.#page);
    const objectId = file?.result.objectId;
    if (!objectId) return "";
    const info = await this.#browser?.send("DOM.getFileInfo", { objectId }, this.#page);
    return info?.path ?? "";
  }

  #navigate(url: string): void {
    const event = Object.assign(new RefusableEvent(), { url, isMainFrame: true, isSameDocument: false });
    this.emit("will-navigate", event, url);
    if (!event.defaultPrevented) void this.#browser?.send("Page.navigate", { url }, this.#page);
  }

  openDevTools(): void {
    record("webContents.openDevTools");
    const port = process.env.ORVANE_DEVTOOLS_PORT;
    console.log(
      port ? `Developer tools: open http://127.0.0.1:${port} in a browser` : "Set ORVANE_DEVTOOLS_PORT first.",
    );
  }
}

/** Splits a long message. The page's `receive` joins the parts by their first characters. */
function splitMessage(text: string): string[] {
  if (text.length <= maxPartLength) return [text];
  const count = Math.ceil(text.length / maxPartLength);
  return Array.from({ length: count }, (_, part) => {
    const mark = part === 0 ? "<" : part === count - 1 ? ">" : "+";
    return mark + text.slice(part * maxPartLength, (part + 1) * maxPartLength);
  });
}

Object.assign(WebContents.prototype, recorded("webContents", ["replaceMisspelling"]));
