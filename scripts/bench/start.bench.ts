import { startHost } from "../../test/e2e/fixtures/client.ts";
import { close, openEmptyPage, painted, temporaryFolder } from "./emptyPage.ts";
import { median, type Subject } from "./subject.ts";

async function timeOfClient(home: string): Promise<number> {
  const start = Date.now();
  await using client = await startHost({ home });
  // Whoever looks at the page meanwhile holds it up.
  await client.logged("login form expected");
  await client.openPage();
  await client.page.locator("#loginField").waitFor();
  return (await client.page.evaluate<number>(painted)) - start;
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
  atMost: 2,
  async measure() {
    using folder = temporaryFolder();
    // The first start makes the profile.
    await timeOfClient(folder.path);
    const measured = await median(5, () => timeOfClient(folder.path));
    await timeOfEmptyPage(folder.path);
    const limit = await median(5, () => timeOfEmptyPage(folder.path));
    return { measured, limit, unit: "ms" };
  },
};
