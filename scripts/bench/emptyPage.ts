import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { devNull, tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { Browser } from "../../shell/browser.ts";

/** Resolves with the time when the page painted the given element, which must be the largest one. */
export const painted = (selector: string) => `new Promise((resolve, reject) => new PerformanceObserver((list) => {
    const { element, startTime } = list.getEntries().at(-1);
    if (element?.matches("${selector}")) resolve(performance.timeOrigin + startTime);
    else reject(new Error("The page painted something else last."));
  }).observe({ type: "largest-contentful-paint", buffered: true }))`;

export function temporaryFolder(): { path: string } & Disposable {
  const path = mkdtempSync(join(tmpdir(), "orvane-bench-"));
  return { path, [Symbol.dispose]: () => rmSync(path, { recursive: true, force: true, maxRetries: 5 }) };
}

/** Clients under test run with the same switches. */
const switches = ["--remote-debugging-port=0", `--disk-cache-dir=${devNull}`];

/** Opens a page with a single word in the client's browser, and returns the time of its first paint. */
export async function openEmptyPage(folder: string): Promise<{ browser: Browser; painted: number }> {
  const file = join(folder, "empty.html");
  writeFileSync(file, "<!doctype html><title>Empty</title>Orvane");
  const settings = { dataFolder: join(folder, "empty"), bounds: { width: 1000, height: 600 }, switches };
  const browser = new Browser({ ...settings, address: pathToFileURL(file).href });
  const loaded = new Promise<string>((resolve) => {
    browser.onEvent("", "Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      if (targetInfo.type === "page") browser.onEvent(sessionId, "Page.loadEventFired", () => resolve(sessionId));
      browser.send("Page.enable", {}, sessionId).catch(() => {});
      browser.send("Runtime.runIfWaitingForDebugger", undefined, sessionId).catch(() => {});
    });
  });
  await browser.send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
  const options = { expression: painted("body"), awaitPromise: true, returnByValue: true };
  const { result } = await browser.send("Runtime.evaluate", options, await loaded);
  return { browser, painted: result.value };
}

export async function close(browser: Browser): Promise<void> {
  browser.send("Browser.close", undefined).catch(() => {});
  await browser.exited;
}
