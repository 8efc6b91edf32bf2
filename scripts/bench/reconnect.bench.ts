import { crowd, greetings } from "../../demo/organisation/crowd.ts";
import { startServer, TRIAL_PEOPLE } from "../../demo/server.ts";
import { startClient } from "../../test/e2e/fixtures/client.ts";
import { hurry, loggedIn, logIn } from "../../test/e2e/fixtures/session.ts";
import { type Benchmark, median } from "./benchmark.ts";

/** Time for drawing and storing the lists after the login. */
const settlingMs = 3000;

export const benchmark: Benchmark = {
  name: "longest task of the page at a reconnect, with 20,000 people and 2,500 dialogs",
  limit: 200,
  async measure() {
    const people = [...TRIAL_PEOPLE, ...crowd(20_000)];
    await using server = await startServer({ people, fill: (hub) => greetings(hub, "ann", 2500) });
    await using client = await startClient({ server });
    const { page } = client;
    await logIn(client, "ann");
    await hurry(client);
    const longest: number[] = [];
    for (let run = 0; run < 5; run++) {
      await page.waitForTimeout(settlingMs);
      const session = await page.evaluate(watchTasks);
      server.cut("ann");
      await loggedIn(client, session);
      await page.waitForTimeout(settlingMs);
      longest.push(await page.evaluate(() => Math.max(...longTasks)));
    }
    return { measured: median(longest), unit: "ms" };
  },
};

declare global {
  /** In the page: durations of its long tasks in milliseconds. */
  var longTasks: number[];
}

/** Runs in the page. Starts recording long tasks, and returns the session ID. */
function watchTasks(): string {
  globalThis.longTasks = [0];
  new PerformanceObserver((list) => {
    longTasks.push(...list.getEntries().map(({ duration }) => duration));
  }).observe({ type: "longtask" });
  return ovConst.SessionID;
}
