import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { startServer } from "../../demo/server.ts";
import { startClient } from "../../test/e2e/fixtures/client.ts";
import { logIn } from "../../test/e2e/fixtures/session.ts";
import { type Benchmark, median } from "./benchmark.ts";
import { temporaryFolder } from "./emptyPage.ts";

const files = {
  "manifest.json": JSON.stringify({
    ...{ id: "echo", name: "Echo", version: "1.0", hostApi: "2", kind: "ui+bg" },
    entry: { background: "background.js", settings: "panel.js" },
  }),
  "background.js": `exports.start = ({ send }) => ({ onMessage: ({ payload }) => send("answer", payload) });`,
  "panel.js": `exports.mount = async (node, { bus }) => {
    const times = [];
    let answered;
    bus.on("answer", () => answered());
    while (times.length < 501) {
      const start = performance.now();
      await new Promise((resolve) => {
        answered = resolve;
        bus.send("question", "?");
      });
      times.push(performance.now() - start);
      // A short delay between the requests, as in normal use.
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
    // Without the first request, which started the process.
    node.textContent = JSON.stringify(times.slice(1));
  };`,
};

export const benchmark: Benchmark = {
  name: "a question of a plugin's screen to its background part, and the answer",
  limit: 5,
  async measure() {
    using home = temporaryFolder();
    const folder = join(home.path, "echo");
    mkdirSync(folder);
    for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text);
    const env = { ...process.env, HOME: home.path };
    execFileSync(process.execPath, [join(import.meta.dirname, "../addPlugin.ts"), folder], { env });
    await using server = await startServer();
    await using client = await startClient({ server, home: home.path });
    await logIn(client, "ann");
    await client.logged("health ∅→active");
    await client.page.evaluate(() => {
      ovComponents.root.$broadcast("pluginClient.openSettings", ["echo", (reason) => console.error(reason)]);
    });
    const times = client.page.locator("#pluginSlot-echo-settings .ov-plugin-slot").getByText("[");
    return { measured: median(JSON.parse(await times.innerText())), unit: "ms" };
  },
};
