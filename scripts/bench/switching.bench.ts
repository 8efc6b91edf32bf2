import { startServer } from "../../demo/server.ts";
import { startClient } from "../../test/e2e/fixtures/client.ts";
import { logIn } from "../../test/e2e/fixtures/session.ts";
import { type Benchmark, median } from "./benchmark.ts";

const rows = "#dialogsListDialogs .ov-item";

export const benchmark: Benchmark = {
  name: "switching between two open dialogs",
  limit: 50,
  async measure() {
    await using server = await startServer();
    await Promise.all(["boris", "olena"].map((login) => server.flood(login, "ann", 1000, 50)));
    await using client = await startClient({ server });
    const { page } = client;
    await logIn(client, "ann");
    for (const row of [0, 1]) {
      await page.locator(rows).nth(row).click();
      await page.locator(".ov-frame:not([data-away]) .msgWrap").nth(49).waitFor();
    }
    // More messages arrive while both dialogs are open, because that is how long conversations build up.
    await Promise.all(["boris", "olena"].map((login) => server.flood(login, "ann", 1000, 250)));
    await page.waitForTimeout(1000);
    // After a first short message, the page has more elements that style rules look for.
    await page.evaluate(() => void ovComponents.root.$broadcast("shortErrorMsg", ["Not saved"]));
    await page.locator("vaadin-notification-card").waitFor();
    const times = await page.evaluate(async (rows) => {
      const frame = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
      const times: number[] = [];
      for (let i = 0; i < 21; i++) {
        const row = document.querySelectorAll<HTMLElement>(rows)[i % 2];
        await new Promise((done) => setTimeout(done, 100));
        const start = performance.now();
        row?.click();
        await frame();
        times.push(performance.now() - start);
      }
      return times;
    }, rows);
    return { measured: median(times), unit: "ms" };
  },
};
