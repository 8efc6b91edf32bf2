import { type ChildProcess, spawn } from "node:child_process";
import { EventEmitter } from "node:events";
import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.d.ts";
import { findChromium } from "./chromium.ts";
import { record } from "./testHooks.ts";

type Commands = ProtocolMapping.Commands;
export type Events = ProtocolMapping.Events;

interface Answer {
  id?: number;
  error?: { message: string };
  result?: unknown;
  method: keyof Events;
  params: never;
  sessionId?: string;
}

export interface BrowserSettings {
  dataFolder: string;
  address: string;
  bounds: { x?: number | undefined; y?: number | undefined; width: number; height: number };
  switches: string[];
}

/**
 * A running Chromium, controlled over the DevTools pipe. It ends with this process. Events are emitted as "SESSION
 * METHOD".
 */
export class Browser extends EventEmitter {
  readonly exited: Promise<void>;
  readonly pid: number | undefined;
  /**
   * Called if the user opens a link in a new tab: embedded pages have the browser's own menu. Set by the first window,
   * because only that one opens links.
   */
  openLink?: (address: string) => void;
  /** The end of its output on stderr. */
  lastOutput = "";
  readonly #process: ChildProcess;
  readonly #pipe: Writable;
  readonly #waiting = new Map<number, { resolve(result: unknown): void; reject(reason: Error): void }>();
  #lastId = 0;

  constructor(settings: BrowserSettings) {
    super();
    this.setMaxListeners(0);
    const program = findChromium();
    if (!program) throw new Error("No Chromium found: run `npm run setup`.");
    this.#process = spawn(program, commandLine(settings), { stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"] });
    this.pid = this.#process.pid;
    this.#process.stderr?.setEncoding("utf8").on("data", (text: string) => {
      const [, address] = /DevTools listening on (ws:\S+)/.exec(text) ?? [];
      if (address) record("browser", { address, pid: this.pid });
      this.lastOutput = (this.lastOutput + text).slice(-2000);
    });
    this.#pipe = this.#process.stdio[3] as Writable;
    this.#pipe.on("error", () => {});
    this.#read(this.#process.stdio[4] as Readable);
    this.exited = new Promise((resolve) => {
      const end = (): void => {
        for (const { reject } of this.#waiting.values()) reject(new Error("The browser has ended."));
        this.#waiting.clear();
        resolve();
      };
      this.#process.once("exit", end);
      this.#process.once("error", end);
    });
  }

  /** Sends a command to a page, given by its session, or to the browser itself. */
  send<C extends keyof Commands>(
    method: C,
    params: Commands[C]["paramsType"][0] | undefined,
    sessionId?: string,
  ): Promise<Commands[C]["returnType"]> {
    const id = ++this.#lastId;
    // Sent as bytes, because the pipe breaks if too many strings are queued for a busy page.
    this.#pipe.write(Buffer.from(`${JSON.stringify({ id, method, params, sessionId })}\0`));
    return new Promise((resolve, reject) => this.#waiting.set(id, { resolve, reject }));
  }

  onEvent<E extends keyof Events>(session: string, event: E, handle: (data: Events[E][0], session: string) => void) {
    this.on(`${session} ${event}`, handle);
  }

  #read(pipe: Readable): void {
    let parts: string[] = [];
    pipe.setEncoding("utf8");
    pipe.on("error", () => {});
    pipe.on("data", (text: string) => {
      const messages = text.split("\0");
      parts.push(messages[0] ?? "");
      for (const next of messages.slice(1)) {
        this.#receive(JSON.parse(parts.join("")));
        parts = [next];
      }
    });
  }

  #receive({ id, error, result, method, params, sessionId = "" }: Answer): void {
    if (id === undefined) {
      this.emit(`${sessionId} ${method}`, params, sessionId);
      return;
    }
    const request = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) request?.reject(new Error(error.message));
    else request?.resolve(result);
  }
}

/** Features that a single page doesn't need: a spare process, and services of the browser's vendor. */
const disabledFeatures = [
  "Translate",
  "MediaRouter",
  "SpareRendererForSitePerProcess",
  "OptimizationHints",
  "OptimizationGuideModelDownloading",
  "NetworkTimeServiceQuerying",
];

function commandLine({ dataFolder, address, bounds, switches }: BrowserSettings): string[] {
  const { DISPLAY, ORVANE_DEVTOOLS_PORT: port, ORVANE_HEADLESS: headless, ORVANE_SWITCHES: more = "" } = process.env;
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG = "" } = process.env;
  const [language] = /^(?:ru|uk)(?![a-z])/.exec(LANGUAGE || LC_ALL || LC_MESSAGES || LANG) ?? [];
  const { x, y, width, height } = bounds;
  return [
    "--remote-debugging-pipe",
    `--user-data-dir=${dataFolder}`,
    // The page reads text tables, sounds and workers from files next to it.
    "--allow-file-access-from-files",
    "--no-first-run",
    "--no-default-browser-check",
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-default-apps",
    "--disable-extensions",
    "--disable-sync",
    "--disable-pinch",
    `--disable-features=${disabledFeatures}`,
    // A hidden window must keep working: it plays sounds and answers the host.
    "--disable-background-timer-throttling",
    "--disable-backgrounding-occluded-windows",
    "--disable-renderer-backgrounding",
    "--autoplay-policy=no-user-gesture-required",
    "--password-store=basic",
    "--test-type",
    "--class=orvaneclient",
    // Debian's Chromium only contains English texts, and would tell the page that this is the user's language.
    ...(language ? [`--accept-lang=${language},en`] : []),
    `--window-size=${width},${height}`,
    ...(x === undefined || y === undefined ? [] : [`--window-position=${x},${y}`]),
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    // Otherwise the browser may restart itself, which loses the pipe: if an administrator started the client, and Edge
    // also if __COMPAT_LAYER is set.
    ...(process.platform === "win32" ? ["--do-not-de-elevate", "--edge-skip-compat-layer-relaunch"] : []),
    ...(port ? [`--remote-debugging-port=${port}`] : []),
    ...(headless ? ["--headless", "--screen-info={1920x1080}", "--in-process-gpu"] : []),
    // Prefers X11, because on Wayland a window can't restore itself, and one that was hidden may stay visible without
    // accepting keys.
    ...(DISPLAY && !headless ? ["--ozone-platform=x11"] : []),
    ...switches,
    ...more.split(" ").filter(Boolean),
    `--app=${address}`,
  ];
}
