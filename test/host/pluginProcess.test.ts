import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { PassThrough } from "node:stream";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { until } from "../until.ts";
import { backgroundPlugin, startPluginHost, type TestHost } from "./pluginHost.ts";

/** Waits until a plugin's process has ended, and returns the plugin's health. */
async function endOf({ host }: TestHost, id: string) {
  await host.processes.get(id)?.process.exited;
  return host.health.get(id);
}

test("starts a plugin's process on demand, and stops it when idle", async (t) => {
  const client = startPluginHost(t, { idleMs: 100 });
  // A "package.json" in a folder above must not change how the plugin's script is loaded.
  writeFileSync(join(client.profile, "package.json"), '{ "type": "module" }');
  const id = await client.install(
    backgroundPlugin("echo", `return { onMessage: ({ type, payload }) => send("pong", [type, payload]) }`),
  );
  // On a busy computer, a process needs longer for its start than it may be idle.
  const keepAlive = (keep: boolean) => client.host.activator.setKeepAlive(id, keep);
  assert.equal(client.host.processes.get(id), undefined);
  const date = new Date(0);
  client.say(id, "ping", { date });
  keepAlive(true);
  assert.deepEqual(await client.nextMessage(id, "pong"), ["ping", { date }]);
  assert.equal(client.host.health.get(id)?.state, "running");
  keepAlive(false);
  const { state, lastError } = (await endOf(client, id)) ?? {};
  assert.deepEqual([state, lastError], ["inactive", ""]);

  client.say(id, "again");
  keepAlive(true);
  await client.nextMessage(id, "pong");
  void client.host.processes.stop(id, 5000);
  client.say(id, "just while it ends");
  assert.deepEqual(await client.nextMessage(id, "pong"), ["just while it ends", undefined]);
  keepAlive(false);

  const enable = (enabled: boolean) => client.ask("manager.enable", { id, enabled, lang: "en" });
  await Promise.all([enable(false), enable(true)]);
  assert.equal(client.host.health.get(id)?.state, "active");
  await enable(false);
  client.say(id, "the last word of its screen");
  assert.equal(client.host.health.get(id)?.state, "disabled");
});

test("keeps a process that is busy or has to stay", async (t) => {
  const client = startPluginHost(t, { idleMs: 100 });
  const { host, say, nextMessage } = client;
  const id = await client.install(
    backgroundPlugin("busy", `return { onMessage: ({ payload }) => { lifecycle(payload); send("set") } }`),
  );
  host.activator.setKeepAlive(id, true);
  say(id, "state", { busy: true });
  await nextMessage(id, "set");
  await wait(300);
  host.activator.setKeepAlive(id, false);
  await wait(300);
  assert.ok(host.processes.get(id));
  say(id, "state", {});
  assert.equal((await endOf(client, id))?.state, "inactive");
});

test("keeps a process while the user sees its message", async (t) => {
  const client = startPluginHost(t, { idleMs: 100 });
  const { host, received, say, nextMessage } = client;
  const id = await client.install(
    backgroundPlugin("asking", `return { onMessage: () => host.alert("Look!").then(() => send("closed")) }`),
  );
  const ask = async (): Promise<string> => {
    host.activator.setKeepAlive(id, true);
    say(id, "ask");
    await until("the message", () => received.some(({ type }) => type === "alert"));
    host.activator.setKeepAlive(id, false);
    await wait(300);
    return received.splice(0).find(({ type }) => type === "alert")?.reqId ?? "";
  };
  host.onRenderMessage({ pluginId: id, src: "ui", dst: "bg", type: "ack", reqId: await ask() });
  await nextMessage(id, "closed");
  assert.equal((await endOf(client, id))?.state, "inactive");

  // A reloaded window no longer shows the message.
  await ask();
  assert.ok(host.processes.get(id));
  await client.ask("manager.activateEnabled", { lang: "en" });
  assert.equal((await endOf(client, id))?.state, "inactive");
});

test("stops a harmful plugin, and reports the reason", async (t) => {
  const cases: [harm: string, code: string, reason: RegExp][] = [
    ["crash", `setTimeout(() => { throw new Error("no such printer") }, 50)`, /^ exit 1 Error: no such printer$/],
    ["refusal", `fetch("http://127.0.0.1:2")`, /^ exit 1 Error: connect ECONNREFUSED 127.0.0.1:2$/],
    ["rejection", `Promise.reject("no ink")`, /^ exit 1 .* "no ink"/],
    ["hang", `setTimeout(() => { for (;;); }, 50)`, /^does not answer exit 9 $/],
    [
      "torrent",
      `setTimeout(() => { for (;;) send("spam"); }, 50)`,
      /^ exit 1 Error: sent more than 5000 messages at once$/,
    ],
    [
      "flood",
      `const go = () => { for (let n = 0; n < 2000; n++) send("spam"); setImmediate(go) }; go()`,
      /^sent more than 5000 messages within 5 seconds exit 9 $/,
    ],
    [
      "impostor",
      `process.parentPort.postMessage({ pluginId: "victim", src: "bg", dst: "host", type: "storage.get", reqId: "1" })`,
      /^spoke in the name of another plugin exit 9 $/,
    ],
  ];
  const client = startPluginHost(t);
  // Frequent pings only where they matter: on a busy computer, the others would be killed while they still start.
  const watchful = startPluginHost(t, { watchMs: 200 });
  await Promise.all(
    cases.map(async ([harm, code, reason]) => {
      const own = harm === "hang" ? watchful : client;
      const id = await own.install(backgroundPlugin(harm, code));
      own.say(id, "start");
      const health = (await endOf(own, id))!;
      assert.equal(health.state, "error", harm);
      assert.match(`${health.reason} ${health.lastError} ${health.lastOutput}`, reason, harm);
    }),
  );
  assert.ok(client.received.length < 12_000, "the window is not flooded");
});

test("waits for the last words of a plugin's process", async (t) => {
  const child = { stdout: null, stderr: new PassThrough(), postMessage() {} };
  const events = Object.assign(new EventEmitter(), child);
  const client = startPluginHost(t, { processFactory: () => events as never });
  const id = await client.install(backgroundPlugin("dying", ""));
  client.say(id, "start");
  client.host.processes.get(id)?.process.kill("does not answer");
  events.emit("exit", 9);
  assert.equal(client.host.health.get(id)?.state, "error", "the reason is known: nothing to wait for");

  client.say(id, "start");
  const health = endOf(client, id);
  events.emit("exit", 1);
  child.stderr.end("Error: no dictionary");
  assert.equal((await health)?.lastOutput, "Error: no dictionary");
});
