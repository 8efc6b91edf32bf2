// Runs in the page before all other scripts, and provides the preload script's `require("electron")`.
import { createCodec } from "../codec.ts";
import { showBox, showMenu } from "./boxes.ts";
import type { FromHost, FromPage, PageSide } from "./contract.ts";
import { acceptKeys, ignoreKeysIfUnfocused } from "./inactiveWindow.ts";
import { watchFrame, watchPage } from "./watchPage.ts";

declare global {
  interface Window {
    orvaneShellCall?: (text: string) => void;
    orvaneShell: PageSide;
    orvaneElectron?: object;
  }
  interface Uint8Array {
    toBase64(): string;
  }
  interface Uint8ArrayConstructor {
    fromBase64(text: string): Uint8Array;
  }
}

type Listener = (event: object, ...args: unknown[]) => void;

/**
 * Byte arrays of this size would block the page if they were part of a message, so the host fetches them separately.
 */
const minSeparateBytes = 100_000;

const callHost = window.orvaneShellCall;
if (callHost && window === window.top) start(callHost);
else if (callHost) watchFrame((kind, ...data) => callHost(JSON.stringify([kind, ...data])));
delete window.orvaneShellCall;

function start(callHost: (text: string) => void): void {
  const codec = createCodec({
    write: (bytes) => (bytes.length < minSeparateBytes ? bytes.toBase64() : storeSeparately(bytes)),
    read: (text) => Uint8Array.fromBase64(text),
  });
  const listeners = new Map<string, Set<Listener>>();
  const questions = new Map<number, PromiseWithResolvers<unknown>>();
  const files = new Map<number, File>();
  const separateBytes = new Map<string, Blob>();
  /**
   * The last ID of a request or a large byte array. It starts with the current time, so that late answers to the page
   * before a reload match nothing.
   */
  let lastNumber = Date.now();
  /** Names of the large byte arrays in the message that is being encoded. */
  let names: string[] = [];

  function tell<K extends keyof FromPage>(kind: K, ...data: FromPage[K]): void {
    names = [];
    const message = codec.encode([kind, ...data]);
    callHost(names.length ? codec.encode(["fetch", names, message]) : message);
  }

  function storeSeparately(bytes: Uint8Array): string {
    const name = `#${++lastNumber}`;
    names.push(name);
    separateBytes.set(name, new Blob([bytes as Uint8Array<ArrayBuffer>]));
    return name;
  }

  function ask(send: (question: number) => void): Promise<unknown> {
    const question = ++lastNumber;
    const waiting = Promise.withResolvers<unknown>();
    questions.set(question, waiting);
    send(question);
    return waiting.promise;
  }

  function handleMessage(message: FromHost): void {
    if ("channel" in message) {
      for (const listener of listeners.get(message.channel) ?? []) {
        // An error in one listener must not keep the others from receiving the message.
        try {
          listener({}, ...message.args);
        } catch (fault) {
          reportError(fault);
        }
      }
      return;
    }
    const waiting = questions.get(message.question);
    questions.delete(message.question);
    files.delete(message.question);
    if ("failure" in message) waiting?.reject(new Error(message.failure));
    else waiting?.resolve(message.answer);
  }

  let parts: string[] = [];
  /** Collects the parts of a message, and returns it with the last one. */
  function joinParts(text: string): string | undefined {
    if (text[0] === "<") parts = [];
    // The first parts may have gone to the page before a reload.
    else if (!parts.length) return undefined;
    parts.push(text.slice(1));
    return text[0] === ">" ? parts.splice(0).join("") : undefined;
  }

  // Saved here, because `watchPage` replaces `window.open` with a request to the host.
  const browserOpen = window.open.bind(window);
  const pageSide: PageSide = {
    receive: (texts) => {
      for (const text of texts) {
        const message = "<+>".includes(text[0] ?? "") ? joinParts(text) : text;
        if (message) handleMessage(codec.decode(message) as FromHost);
      }
    },
    menu: showMenu,
    box: showBox,
    file: (question) => files.get(question),
    bytes: (name) => {
      const blob = separateBytes.get(name);
      separateBytes.delete(name);
      return blob;
    },
    passOverTyping: ignoreKeysIfUnfocused,
    takeKeys: () => {
      if (acceptKeys() && document.hasFocus()) tell("focus", true);
    },
    open: (address, features) => void browserOpen(address, "", features),
    setIcon: (href) => document.head.append(Object.assign(document.createElement("link"), { rel: "icon", href })),
    ...notifications(),
  };
  Object.defineProperty(window, "orvaneShell", { value: pageSide });

  window.orvaneElectron = {
    ipcRenderer: {
      send: (channel: string, ...args: unknown[]) => tell("send", channel, args),
      invoke: (channel: string, ...args: unknown[]) => ask((question) => tell("invoke", question, channel, args)),
      on: (channel: string, listener: Listener) => {
        if (!listeners.has(channel)) listeners.set(channel, new Set());
        listeners.get(channel)?.add(listener);
      },
      removeListener: (channel: string, listener: Listener) => listeners.get(channel)?.delete(listener),
    },
    contextBridge: {
      exposeInMainWorld: (name: string, value: object) => Object.defineProperty(window, name, { value }),
    },
    webUtils: {
      // Unlike Electron, the browser reveals the path only to the host, so this returns a promise.
      getPathForFile: (file: unknown) => {
        if (!(file instanceof File)) throw new TypeError("getPathForFile: this is no File");
        return ask((question) => {
          files.set(question, file);
          tell("filePath", question);
        });
      },
    },
    // Not needed: the browser runs with --disable-pinch and without zoom.
    webFrame: { setZoomFactor: () => {}, setVisualZoomLevelLimits: () => {} },
  };
  watchPage(tell);
  refuseSockets();
}

/** Blocks web sockets, because this browser doesn't let the host filter them. The client's own page doesn't use any. */
function refuseSockets(): void {
  const policy = document.createElement("meta");
  policy.httpEquiv = "Content-Security-Policy";
  policy.content = "connect-src file: blob: data: http: https:";
  // The policy only applies once it is in the head, so it is added before the first script runs.
  new MutationObserver((_changes, observer) => {
    if (!document.head) return;
    observer.disconnect();
    document.head.prepend(policy);
  }).observe(document, { childList: true, subtree: true });
}

/**
 * A delay before each notification, because the browser can't withdraw one while it is being shown. Of several in quick
 * succession, only the last one appears.
 */
const notificationDelayMs = 200;

function notifications(): Pick<PageSide, "notify" | "withdraw"> {
  const wanted = new Map<number, Notification | undefined>();
  // Without the page, they couldn't be withdrawn, and a click would open a browser window.
  addEventListener("pagehide", () => {
    for (const notification of wanted.values()) notification?.close();
  });
  return {
    notify: async (id, title, options) => {
      wanted.set(id, undefined);
      await new Promise((settled) => setTimeout(settled, notificationDelayMs));
      if (!wanted.has(id)) return "close";
      const notification = new Notification(title, options);
      wanted.set(id, notification);
      notification.addEventListener("close", () => wanted.delete(id));
      return new Promise((resolve, reject) => {
        // It stays on the screen after a click, until it is withdrawn.
        notification.addEventListener("click", () => resolve("click"));
        notification.addEventListener("close", () => resolve("close"));
        notification.addEventListener("error", () => reject(new Error("The desktop shows no notifications.")));
      });
    },
    withdraw: (id) => {
      wanted.get(id)?.close();
      wanted.delete(id);
    },
  };
}
