import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { statSync, symlinkSync } from "node:fs";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import { chromium } from "playwright-core";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer } from "../../demo/server.ts";
import { until } from "../until.ts";
import { homeFolder, startClient, startHost } from "./fixtures/client.ts";

test("opens the window, and answers the page's requests", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  const servers = await client.command(CMD.ce_get_server_list);
  const ports = Object.values(servers).map(({ Port }) => Port);
  assert.deepEqual(ports, [server.port]);

  // A peer that accepts the connection and stays silent doesn't delay others.
  const silent = createServer().listen(0, "127.0.0.1");
  const call = once(silent, "connection") as Promise<[Socket]>;
  await once(silent, "listening");
  const ask = (port: number) => client.command(CMD.ce_test_server_ip, "127.0.0.1", port);
  const refused = assert.rejects(ask((silent.address() as AddressInfo).port), /no data/);
  assert.match(await ask(server.port), /^ovtest/);
  (await call)[0].end();
  await refused;
  silent.close();

  const size = await client.page.evaluate(() => [outerWidth, outerHeight]);
  assert.deepEqual(size, [1000, 600]);
});

test("raises the running client on a second start", async () => {
  await using client = await startClient({ env: { DISPLAY: ":0.0" } });
  await client.logged("Later starts call");
  await using second = await startHost({ home: client.home, env: { DISPLAY: ":0" } });
  assert.equal(await second.exited, 0);
  assert.ok(!second.calls.some(({ call }) => /BrowserWindow|dialog/.test(call)));
  // Nor is a running program replaced.
  await using update = await startHost({ home: client.home, args: ["--updateClient"] });
  assert.equal(await update.exited, 0);
  assert.ok(!update.calls.some(({ call }) => call === "app.relaunch"));

  await using remote = await startHost({ home: client.home, env: { DISPLAY: ":10" } });
  remote.order("dialog", { response: 1 });
  await remote.called("app.relaunch");
  assert.deepEqual(await Promise.all([remote.exited, client.exited]), [0, 0]);
});

test("opens one window if two starts happen at the same moment", async (t) => {
  const home = homeFolder(t);
  await using one = await startHost({ home });
  await using other = await startHost({ home });
  const ended = await Promise.race([one, other].map((client) => client.exited.then(() => client)));
  assert.equal(await ended.exited, 0, ended.log);
  const running = ended === one ? other : one;
  const steps = ["Later starts call", "OS ver"].map((text) => running.log.indexOf(text));
  assert.ok(steps[0]! < steps[1]!, "on a busy computer nobody could call it for long");
  await running.openPage();
  await running.page.locator("#loginField").waitFor();
});

test("ends when its window is closed before a login, and keeps the profile", async () => {
  await using client = await startClient();
  await client.closeWindow();
  assert.equal(await client.exited, 0);
  assert.equal(statSync(client.profile).mode & 0o077, 0, "others can read the profile");
  // The state after a power failure, on a computer that has been renamed, with the browser's process ID reused.
  symlinkSync(`old-name-${process.pid}`, join(client.profile, "browser", "SingletonLock"));
  await using next = await startClient({ home: client.home });
  assert.doesNotMatch(next.log, /Update DB/);
});

test("says why it can't show a window, and ends", async () => {
  await using client = await startHost({ env: { ORVANE_CHROMIUM: "/nowhere" } });
  assert.equal(await client.exited, 1);
  assert.match(client.log, /Orvane can't start\n.*No Chromium found/);
});

test("shows a message if the home folder is not writable", async (t) => {
  const env = { ...process.env, HOME: "/dev/null", ORVANE_HEADLESS: "1", ORVANE_DEVTOOLS_PORT: "9222" };
  // Without an IPC channel, as users start it.
  const host = spawn(process.execPath, ["--import", "./shell/register.mjs", "core/main.ts"], { env, stdio: "ignore" });
  t.after(() => host.kill());
  const ended = once(host, "exit");
  const port = "http://127.0.0.1:9222";
  const pages = () => fetch(`${port}/json`).then((answer) => answer.text(), String);
  await until("the window", async () => (await pages()).includes('"Orvane Client"'));
  const browser = await chromium.connectOverCDP(port);
  const page = browser.contexts()[0]!.pages()[0]!;
  await page.getByText("can't be made").waitFor();
  await page.getByRole("button", { name: "OK" }).click();
  assert.deepEqual(await ended, [1, null]);
});
