import { execFileSync } from "node:child_process";
import { cpSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { startServer } from "../../demo/server.ts";
import { startClient } from "../../test/e2e/fixtures/client.ts";
import { loggedIn, logIn } from "../../test/e2e/fixtures/session.ts";
import { type Benchmark, median } from "./benchmark.ts";
import { temporaryFolder } from "./emptyPage.ts";

const sample = join(import.meta.dirname, "../../plugins/glossary");

/** Installs copies of a sample plugin under different IDs. */
function addPlugins(home: string, count: number): void {
  const folders = Array.from({ length: count }, (_, index) => {
    const folder = join(home, `plugin-${index}`);
    cpSync(sample, folder, { recursive: true });
    const manifest = join(folder, "manifest.json");
    writeFileSync(manifest, readFileSync(manifest, "utf8").replace('"glossary"', `"glossary-${index}"`));
    return folder;
  });
  const env = { ...process.env, HOME: home };
  execFileSync(process.execPath, [join(import.meta.dirname, "../addPlugin.ts"), ...folders], { env });
}

async function timeOfLogin(home: string): Promise<number> {
  const start = Date.now();
  await using client = await startClient({ home });
  await loggedIn(client);
  return Date.now() - start;
}

export const benchmark: Benchmark = {
  name: "start with a remembered login and ten enabled, unopened plugins",
  against: "the same without plugins",
  limit: 1.1,
  async measure() {
    await using server = await startServer();
    using plain = temporaryFolder();
    using full = temporaryFolder();
    for (const { path: home } of [plain, full]) {
      await using client = await startClient({ server, home });
      await client.page.getByRole("checkbox", { name: "Connect automatically" }).check();
      await logIn(client, "ann");
      await client.logged("stored password cleared");
      await client.quit();
    }
    addPlugins(full.path, 10);
    const times: Record<string, number[]> = { [plain.path]: [], [full.path]: [] };
    for (let run = 0; run < 15; run++) {
      for (const [home, all] of Object.entries(times)) all.push(await timeOfLogin(home));
    }
    const [without = [], withPlugins = []] = Object.values(times);
    return { measured: median(withPlugins), baseline: median(without), unit: "ms" };
  },
};
