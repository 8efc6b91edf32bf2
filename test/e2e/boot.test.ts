import assert from "node:assert/strict";
import { test } from "node:test";
import { startServer } from "../../demo/server.ts";
import { startClient } from "./fixtures/client.ts";
import { enter, loggedIn, logIn } from "./fixtures/session.ts";

test("starts with the host's stored values, and names a missing script", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  const { page } = client;
  await page.getByRole("textbox", { name: "Login" }).waitFor();
  assert.equal(await page.locator("#loadingLabel").count(), 0);
  assert.equal(await page.evaluate("ovConst.ServerInfo.Port"), server.port);

  const value = { text: "Їжак 😀 \"'\\", list: [1, null] };
  const stored = (name: string) => page.evaluate(`ovComponents.root.Storage.COMMON.load("", 7, "${name}")`);
  await page.evaluate(`ovComponents.root.Storage.COMMON.save("", 7, "draft", ${JSON.stringify(value)})`);
  assert.deepEqual(await Promise.all([stored("draft"), stored("other")]), [value, null]);
  await page.evaluate(`ovComponents.root.Storage.COMMON.save("", 7, "draft", "")`);
  assert.equal(await stored("draft"), null);

  // Errors of the page appear in the host's log.
  await page.evaluate(`setTimeout(() => nowhere()); void Promise.reject(new Error("nobody's"))`);
  await client.logged("Uncaught: ReferenceError: nowhere is not defined");
  await client.logged("Uncaught in a promise: Error: nobody's");

  await page.route("**/bundle.js", (route) => route.abort());
  await page.evaluate("location.reload()");
  await page.getByText("Error loading URL: build/bundle.js").waitFor();
  await page.getByText("Loading 0%").waitFor();
});

test("names a script missing for the login, and continues when it is there", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  const { page } = client;
  await page.route("**/sessionUnits*", (route) => route.abort());
  await page.evaluate("location.reload()");
  await enter(client, "ann");
  const message = page.getByText(/Failed to fetch .*sessionUnits/);
  // Clicks reach the visible element at that position.
  await message.click();
  await page.unroute("**/sessionUnits*");
  await page.locator("#loginBtn").click();
  await loggedIn(client);
  assert.equal(await message.count(), 0);
});

test("keeps the language chosen on the login form over a restart", async () => {
  await using client = await startClient();
  await client.page.getByText("українська").click();
  await client.page.getByRole("textbox", { name: "Логін" }).waitFor();
  await client.page.evaluate("location.reload()");
  await client.page.getByRole("textbox", { name: "Логін" }).waitFor();
});

test("preloads only light views after the login", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  // The last script that is preloaded.
  const last = client.page.waitForRequest("**/qrCode-*");
  await logIn(client, "ann");
  await last;
  assert.ok(await client.page.evaluate(() => !customElements.get("vaadin-date-picker")));
  assert.doesNotMatch(client.log, /console\.(warn|error)/);
});
