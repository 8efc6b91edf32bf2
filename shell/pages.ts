import { readlinkSync, rmSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { trustAuthorities } from "./authorities.ts";
import { Browser, type BrowserSettings } from "./browser.ts";
import { paths } from "./paths.ts";
import { session } from "./session.ts";

export interface OpenPage {
  browser: Browser;
  /** The name under which the browser takes commands for this page. */
  session: string;
  target: string;
}

export const switches: string[] = [];

let running: Browser | undefined;
/** The session of the browser's first page. */
let firstPage = "";
const openings: ((page: OpenPage) => void)[] = [];

/** Opens a window of its own on an address. */
export async function openPage(address: string, bounds: BrowserSettings["bounds"]): Promise<OpenPage> {
  const opened = new Promise<OpenPage>((resolve) => openings.push(resolve));
  if (running) {
    await openAnother(running, address, bounds);
    return opened;
  }
  const dataFolder = paths.userData;
  await endOfPredecessor(dataFolder);
  trustAuthorities(dataFolder);
  const browser = new Browser({ dataFolder, address, bounds, switches });
  running = browser;
  const ended = browser.exited.then(() => {
    running = undefined;
    throw new Error(`The browser ended before it showed a window. ${hint()}It said:\n${browser.lastWords}`);
  });
  ended.catch(() => {});
  // Sent before the browser is up, so that it tells of its first page early enough.
  const prepared = Promise.all([
    session.defaultSession.guard(browser),
    grantPermissions(browser),
    browser.send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
  ]);
  prepared.catch(() => {});
  browser.onEvent("", "Target.attachedToTarget", ({ sessionId, targetInfo }) => {
    const { targetId: target, type, openerId, url } = targetInfo;
    const opening = type === "page" ? openings.shift() : undefined;
    if (opening) {
      if (!openerId) firstPage = sessionId;
      opening({ browser, session: sessionId, target });
      return;
    }
    void browser.send("Runtime.runIfWaitingForDebugger", undefined, sessionId).catch(() => {});
    // The page asks its host instead of opening windows; whatever slips through is closed again, and so are the settings
    // of the browser, to which a button of its notifications leads.
    if (type === "page" && (openerId || url.startsWith("chrome://settings")))
      void browser.send("Target.closeTarget", { targetId: target }).catch(() => {});
  });
  return Promise.race([opened, ended]);
}

/** What a page opens is a window like its own. From outside, the browser would give it tabs and a line for addresses. */
async function openAnother(browser: Browser, url: string, bounds: BrowserSettings["bounds"]): Promise<void> {
  const { x: left, y: top, width, height } = bounds;
  const place = Object.entries({ left, top, width, height }).filter(([, value]) => value !== undefined);
  const features = ["popup", "noopener", ...place.map((pair) => pair.join("="))].join();
  const expression = `orvaneShell.open(${JSON.stringify(url)}, ${JSON.stringify(features)})`;
  const { exceptionDetails } = await browser
    .send("Runtime.evaluate", { expression, userGesture: true }, firstPage)
    .catch(() => ({ exceptionDetails: true }));
  if (exceptionDetails) await browser.send("Target.createTarget", { url, newWindow: true, left, top, width, height });
}

export async function closeBrowser(): Promise<void> {
  const browser = running;
  if (!browser) return;
  browser.send("Browser.close", undefined).catch(() => {});
  await Promise.race([browser.exited, wait(5000)]);
}

/** The browser's own words for the usual reason are lost among others. */
function hint(): string {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform !== "linux" || DISPLAY || WAYLAND_DISPLAY) return "";
  return "There is no desktop here (DISPLAY is not set); ORVANE_HEADLESS=1 runs the client without one. ";
}

function grantPermissions(browser: Browser): Promise<void> {
  return browser.send("Browser.grantPermissions", {
    permissions: [
      "notifications",
      "audioCapture",
      "videoCapture",
      "displayCapture",
      "geolocation",
      "idleDetection",
      "clipboardReadWrite",
      "clipboardSanitizedWrite",
    ],
  });
}

/**
 * After a crash of the host its browser needs a moment to end; a second one on the same data would only call it. One that
 * ended with the computer leaves its lock behind, which would keep every other out once that computer has a new name.
 */
async function endOfPredecessor(dataFolder: string): Promise<void> {
  for (let tries = 0; tries < 100 && isAlive(ownerOf(dataFolder)); tries++) await wait(50);
  if (!isAlive(ownerOf(dataFolder))) rmSync(join(dataFolder, "SingletonLock"), { force: true });
}

/** The browser of this computer that uses the data; 0 for none. */
function ownerOf(dataFolder: string): number {
  const computer = `${hostname()}-`;
  try {
    const owner = readlinkSync(join(dataFolder, "SingletonLock"));
    return owner.startsWith(computer) ? Number(owner.slice(computer.length)) : 0;
  } catch {
    return 0;
  }
}

function isAlive(id: number): boolean {
  try {
    return id > 0 && process.kill(id, 0);
  } catch {
    return false;
  }
}
