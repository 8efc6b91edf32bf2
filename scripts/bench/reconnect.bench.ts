import { crowd, greetings } from "../../demo/organisation/crowd.ts";
import { startServer, TRIAL_PEOPLE } from "../../demo/server.ts";
import { startClient } from "../../test/e2e/fixtures/client.ts";
import { hurry, loggedIn, logIn } from "../../test/e2e/fixtures/session.ts";
import { median, type Subject } from "./subject.ts";

/** After the login has ended, the lists are still drawn and stored. */
const settling = 3000;

export const subject: Subject = {
  name: "longest task of the page at a reconnect, with 20,000 people and 2,500 dialogs",
  atMost: 200,
  async measure() {
    const people = [...TRIAL_PEOPLE, ...crowd(20_000)];
    await using server = await startServer({ people, fill: (hub) => greetings(hub, "ann", 2500) });
    await using client = await startClient({ server });
    const { page } = client;
    await logIn(client, "ann");
    await hurry(client);
    const longest: number[] = [];
    for (let run = 0; run < 5; run++) {
      await page.waitForTimeout(settling);
      const session = await page.evaluate(watchTasks);
      server.cut("ann");
      await loggedIn(client, session);
      await page.waitForTimeout(settling);
      longest.push(await page.evaluate(() => Math.max(...longTasks)));
    }
    return { measured: median(longest), unit: "ms" };
  },
};

declare global {
  /** In the page: how many milliseconds each task took that was worth telling. */
  var longTasks: number[];
}

/** In the page: from now on its long tasks are noted; the answer is the session. */
function watchTasks(): string {
  globalThis.longTasks = [0];
  new PerformanceObserver((list) => {
    longTasks.push(...list.getEntries().map(({ duration }) => duration));
  }).observe({ type: "longtask" });
  return ovConst.SessionID;
}
