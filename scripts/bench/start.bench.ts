import { spawnSync } from "node:child_process";
import { setTimeout as wait } from "node:timers/promises";
import { startHost } from "../../test/e2e/fixtures/client.ts";
import type { Benchmark } from "./benchmark.ts";
import { close, openEmptyPage, painted, temporaryFolder } from "./emptyPage.ts";

async function timeOfClient(home: string): Promise<number> {
  const start = Date.now();
  await using client = await startHost({ home });
  // Connecting to the page earlier would slow it down.
  await client.logged("login form expected");
  await wait(1000);
  await client.openPage();
  const time = (await client.page.evaluate<number>(painted(".ov-login-logo"))) - start;
  // Killed this early, the browser would not store its compiled scripts for the next start.
  await client.quit();
  return time;
}

/** The client can't start the browser before Node.js runs. */
async function timeOfEmptyPage(folder: string): Promise<number> {
  const start = Date.now();
  spawnSync(process.execPath, ["-e", ""]);
  const { browser, painted } = await openEmptyPage(folder);
  await close(browser);
  return painted - start;
}

export const benchmark: Benchmark = {
  name: "start to a usable login form",
  against: "bare Node.js, then the browser opening an empty page",
  limit: 1.5,
  async measure() {
    using folder = temporaryFolder();
    // The first runs create the profiles. The others alternate, so that changes in the machine's load affect both.
    await timeOfClient(folder.path);
    await timeOfEmptyPage(folder.path);
    const clients: number[] = [];
    const pages: number[] = [];
    for (let run = 0; run < 30; run++) {
      clients.push(await timeOfClient(folder.path));
      pages.push(await timeOfEmptyPage(folder.path));
    }
    // The fastest runs, because a start can only be delayed by what else the machine does. Medians vary three times as much.
    return { measured: Math.min(...clients), baseline: Math.min(...pages), unit: "ms" };
  },
};
