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
  /** The ID of the DevTools session for this page. */
  session: string;
  target: string;
}

export const switches: string[] = [];

let running: Browser | undefined;
/** The browser's first page. It opens the others. */
let firstPage: OpenPage | undefined;
const openings: { address: string; resolve(page: OpenPage): void }[] = [];

/**
 * On Windows, the first start after an update only replaces the browser's program file and restarts the browser, which
 * loses the pipe. The restarted browser ends by itself, but can make the next start fail as well.
 */
const maxRetries = process.platform === "win32" ? 2 : 0;

/** Opens an address in a new window. Starts the browser if it isn't running. */
export async function openPage(
  address: string,
  bounds: BrowserSettings["bounds"],
  retries = maxRetries,
): Promise<OpenPage> {
  const opened = new Promise<OpenPage>((resolve) => openings.push({ address, resolve }));
  if (running) {
    await openAnother(running, address, bounds);
    return opened;
  }
  const dataFolder = paths.userData;
  await waitForPreviousBrowser(dataFolder);
  trustAuthorities(dataFolder);
  const browser = new Browser({ dataFolder, address, bounds, switches });
  running = browser;
  const ended = browser.exited.then(() => {
    running = undefined;
    firstPage = undefined;
    throw new Error(`The browser ended before it showed a window. ${hint()}It said:\n${browser.lastOutput}`);
  });
  ended.catch(() => {});
  // Sent before the browser is ready, so that it reports its first page in time.
  const prepared = Promise.all([
    session.defaultSession.guard(browser),
    grantPermissions(browser),
    browser.send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
  ]);
  prepared.catch(() => {});
  browser.onEvent("", "Target.attachedToTarget", ({ sessionId, targetInfo }) => {
    const { targetId: target, type, url, openerFrameId } = targetInfo;
    const isOrdered = !firstPage || openerFrameId === firstPage.target || url === openings[0]?.address;
    const opening = type === "page" && isOrdered ? openings.shift() : undefined;
    if (opening) {
      const page = { browser, session: sessionId, target };
      firstPage ??= page;
      opening.resolve(page);
      return;
    }
    // Workers and frames have to run. So does a window that an embedded page has opened: if it were closed while it
    // waits, that page could ignore the mouse from then on.
    if (type !== "page" || openerFrameId)
      void browser.send("Runtime.runIfWaitingForDebugger", undefined, sessionId).catch(() => {});
    // The page asks the host instead of opening windows. Any others are closed before their scripts run: the browser's
    // settings, and links and files that were dropped on a field. A file there could read all others.
    if (type !== "page") return;
    void browser.send("Target.closeTarget", { targetId: target }).catch(() => {});
    if (url) browser.openLink?.(url);
  });
  return Promise.race([opened, ended]).catch((failure) => {
    if (!retries) throw failure;
    openings.length = 0;
    return openPage(address, bounds, retries - 1);
  });
}

/** Opens another window from within the first page. Otherwise the browser would give it tabs and an address bar. */
async function openAnother(browser: Browser, url: string, bounds: BrowserSettings["bounds"]): Promise<void> {
  const { x: left, y: top, width, height } = bounds;
  const position = Object.entries({ left, top, width, height }).filter(([, value]) => value !== undefined);
  const features = ["popup", "noopener", ...position.map((pair) => pair.join("="))].join();
  const expression = `orvaneShell.open(${JSON.stringify(url)}, ${JSON.stringify(features)})`;
  const { exceptionDetails } = await browser
    .send("Runtime.evaluate", { expression, userGesture: true }, firstPage?.session)
    .catch(() => ({ exceptionDetails: true }));
  if (exceptionDetails) await browser.send("Target.createTarget", { url, newWindow: true, left, top, width, height });
}

export async function closeBrowser(): Promise<void> {
  const browser = running;
  if (!browser) return;
  browser.send("Browser.close", undefined).catch(() => {});
  await Promise.race([browser.exited, wait(5000)]);
}

/** Explains the most common reason, which is hard to find in the browser's own output. */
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
 * Waits until the browser of a crashed host has ended: a new one on the same data would only activate it. Removes a
 * lock that was left behind, which would block the start if the computer has been renamed since.
 */
async function waitForPreviousBrowser(dataFolder: string): Promise<void> {
  for (let tries = 0; tries < 100 && isInUse(dataFolder); tries++) await wait(50);
  if (!isInUse(dataFolder)) rmSync(join(dataFolder, "SingletonLock"), { force: true });
}

/** Whether a browser on this computer uses the data. */
function isInUse(dataFolder: string): boolean {
  if (process.platform !== "win32") return isAlive(findOwner(dataFolder));
  try {
    // Can't be deleted while the browser runs, which keeps it open.
    rmSync(join(dataFolder, "lockfile"), { force: true });
    return false;
  } catch {
    return true;
  }
}

/** Returns the process ID of the browser on this computer that uses the data, or 0. */
function findOwner(dataFolder: string): number {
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
