import { crowd } from "../../demo/organisation/crowd.ts";
import { startServer, TRIAL_PEOPLE } from "../../demo/server.ts";
import { startClient } from "../../test/e2e/fixtures/client.ts";
import { enter, logIn } from "../../test/e2e/fixtures/session.ts";
import { type Benchmark, median } from "./benchmark.ts";
import { temporaryFolder } from "./emptyPage.ts";

export const benchmark: Benchmark = {
  name: "login into a directory of 50,000 people, the second time",
  against: "reading as many rows from IndexedDB",
  limit: 2,
  async measure() {
    await using server = await startServer({ people: [...TRIAL_PEOPLE, ...crowd(50_000)] });
    using folder = temporaryFolder();
    const home = folder.path;
    {
      await using client = await startClient({ server, home });
      await logIn(client, "ann");
      await client.page.evaluate(writeRows);
      await client.quit();
    }
    const logins: number[] = [];
    const readings: number[] = [];
    for (let run = 0; run < 5; run++) {
      await using client = await startClient({ server, home });
      await client.page.locator("#loginField input").waitFor();
      const login = client.page.evaluate(timeOfLogin);
      await enter(client, "ann");
      logins.push(await login);
      await client.page.getByText("Welcome").waitFor();
      readings.push(await client.page.evaluate(timeOfRows));
    }
    return { measured: median(logins), baseline: median(readings), unit: "ms" };
  },
};

/** Runs in the page. Measures from the Enter key until the directory is loaded and the login continues. */
async function timeOfLogin(): Promise<number> {
  const start = new Promise<number>((resolve) => {
    addEventListener("keydown", ({ key, timeStamp }) => key === "Enter" && resolve(timeStamp), true);
  });
  const end = new Promise<number>((resolve) => {
    ovComponents.root.$on("loadUserStatuses", () => resolve(performance.now()));
  });
  return (await end) - (await start);
}

/** Runs in the page. Writes the directory to a plain IndexedDB table, as the baseline. */
async function writeRows(): Promise<void> {
  const rows = (await ovComponents.root.dbConnect?.all("Users")) ?? [];
  const opening = indexedDB.open("bench");
  opening.onupgradeneeded = () => opening.result.createObjectStore("Users", { keyPath: "UIN" });
  await new Promise((resolve) => {
    opening.onsuccess = resolve;
  });
  const transaction = opening.result.transaction("Users", "readwrite");
  for (const row of rows) transaction.objectStore("Users").put(row);
  await new Promise((resolve) => {
    transaction.oncomplete = resolve;
  });
}

function timeOfRows(): Promise<number> {
  return new Promise((resolve) => {
    const start = performance.now();
    const opening = indexedDB.open("bench");
    opening.onsuccess = () => {
      const reading = opening.result.transaction("Users").objectStore("Users").getAll();
      reading.onsuccess = () => {
        if (reading.result.length < 50_000) throw new Error("Rows are missing.");
        resolve(performance.now() - start);
      };
    };
  });
}
