import { setTimeout as wait } from "node:timers/promises";
import { startHost } from "../../test/e2e/fixtures/client.ts";
import { close, openEmptyPage, painted, temporaryFolder } from "./emptyPage.ts";
import { median, type Subject } from "./subject.ts";

async function timeOfClient(home: string): Promise<number> {
  const start = Date.now();
  await using client = await startHost({ home });
  // Whoever looks at the page meanwhile holds it up.
  await client.logged("login form expected");
  await wait(1000);
  await client.openPage();
  const time = (await client.page.evaluate<number>(painted(".ov-login-logo"))) - start;
  // One that is killed so soon leaves no compiled scripts to the next.
  await client.quit();
  return time;
}

async function timeOfEmptyPage(folder: string): Promise<number> {
  const start = Date.now();
  const { browser, painted } = await openEmptyPage(folder);
  await close(browser);
  return painted - start;
}

export const subject: Subject = {
  name: "start to a usable login form",
  against: "the browser opening an empty page",
  atMost: 1.5,
  async measure() {
    using folder = temporaryFolder();
    // The first ones make the profiles. After that in turns, so that both meet the machine in the same state.
    await timeOfClient(folder.path);
    await timeOfEmptyPage(folder.path);
    const clients: number[] = [];
    const pages: number[] = [];
    // A few can't tell a good day from a bad one.
    for (let run = 0; run < 15; run++) {
      clients.push(await timeOfClient(folder.path));
      pages.push(await timeOfEmptyPage(folder.path));
    }
    return { measured: median(clients), least: median(pages), unit: "ms" };
  },
};
