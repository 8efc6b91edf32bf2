import assert from "node:assert/strict";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import { backgroundPlugin, startPluginHost } from "./pluginHost.ts";

const reader = { capabilities: ["chatMessages"] };

/** A background script that calls the host or posts a raw message, as requested with `say`, and returns the result. */
const puppet = `
  const port = process.parentPort;
  return {
    onMessage({ type, payload }) {
      if (type === "call") {
        const [group, name, ...args] = payload;
        host[group][name](...args).then((answer) => send("answer", answer), ({ message }) => send("answer", message));
      } else if (type === "post") port.postMessage({ src: "bg", ...payload });
      else send("got", [type, payload]);
    },
    collectDiagnostics: () => new Promise(() => {}),
  };`;

test("passes messages only to plugins that may read them", async (t) => {
  const client = startPluginHost(t);
  const { host, say, nextMessage, install, ask, received } = client;
  const call = async (id: string, ...payload: unknown[]): Promise<unknown> => {
    say(id, "call", payload);
    return nextMessage(id, "answer");
  };
  const deaf = await install(backgroundPlugin("deaf", puppet));
  for (const name of ["get", "subscribe", "clearNotes"]) {
    assert.equal(await call(deaf, "message", name, "UIN-1"), "capability required: chatMessages");
  }
  host.registry.upsert(deaf, { messageStream: true });
  say(deaf, "message.rendered", { dialogId: "UIN-1", items: [] });
  assert.equal(await call(deaf, "storage", "set", "after", 1), 1);
  assert.ok(!received.some(({ type }) => type === "got"));

  const id = await install(backgroundPlugin("reader", puppet, reader));
  assert.equal(await call(id, "message", "subscribe"), true);
  say(id, "message.rendered", { dialogId: "UIN-1", items: [1] });
  assert.deepEqual(await nextMessage(id, "got"), ["message.rendered", { dialogId: "UIN-1", items: [1] }]);
  say(id, "call", ["message", "get", "UIN-1", 5]);
  assert.deepEqual(await nextMessage(id, "message.get"), { dialogId: "UIN-1", msgIdx: 5 });

  // The next dialog starts the process once. After an update without the capability, the plugin no longer reads
  // messages.
  await host.processes.stop(id, 2000);
  const show = (dialogId: string, composerAvailable = true) =>
    host.onRenderMessage({ src: "ui", dst: "host", type: "context.changed", payload: { dialogId, composerAvailable } });
  show("UIN-2");
  assert.deepEqual(await nextMessage(id, "got"), ["context.changed", { dialogId: "UIN-2", composerAvailable: true }]);
  await host.processes.stop(id, 2000);
  show("UIN-2", false);
  assert.equal(host.processes.get(id), undefined);
  await install(backgroundPlugin("reader", puppet));
  assert.equal(host.registry.get(id)?.messageStream, false);
  const [, row] = await ask("manager.list", {});
  assert.deepEqual([row?.id, row?.capabilities, row?.health.state], ["reader", [], "active"]);
});

test("ignores messages that a plugin sends in another's name", async (t) => {
  const { host, say, nextMessage, install, received } = startPluginHost(t);
  const [victim, rogue] = [
    await install(backgroundPlugin("victim", puppet)),
    await install(backgroundPlugin("rogue", puppet)),
  ];
  const question = host.processes.request(victim, "diagnostics.collect");
  say(rogue, "ready?");
  await nextMessage(rogue, "got");
  received.length = 0;
  const post = (payload: object): void => say(rogue, "post", { pluginId: rogue, ...payload });
  post({ dst: "host", type: "ack", reqId: "host-victim-1", payload: "all is well" });
  // The IDs of the window's own requests are just as easy to guess.
  post({ dst: "ui", type: "ack", reqId: "plugin-1-1", payload: [] });
  for (const type of ["activate", "deactivate", "message.stream"]) post({ dst: "ui", type, payload: { id: victim } });
  post({ dst: "ui", type: "last" });
  await nextMessage(rogue, "last");
  assert.deepEqual(received, []);
  await host.processes.stop(victim, 0);
  await assert.rejects(question, { message: "plugin process is stopped" });
});

test("starts the other plugins if one can't be started", async (t) => {
  const { host, ask, install, nextMessage } = startPluginHost(t);
  const texts = { "i18n/en.json": '{"title":"Clock","day":"Day"}', "i18n/uk.json": '{"title":"Годинник"}' };
  const names = { name: "@i18n:title", capabilities: ["@i18n:day", "@i18n:none"] };
  for (const id of ["first", "second"]) await install({ ...backgroundPlugin(id, "", names), ...texts });
  await host.shutdownAll(2000);
  host.activator.setKeepAlive("first", true);
  await host.processes.stop("first", 2000);
  host.options.processFactory = () => {
    throw new Error("no more processes");
  };
  await nextMessage("second", "activate");
  const [first, second] = await ask("manager.activateEnabled", { lang: "uk" });
  assert.deepEqual([first?.health.state, second?.health.state], ["error", "active"]);
  assert.equal(host.health.get("first")?.lastError, "no more processes");
  const { manifest } = (await nextMessage("second", "activate")) as {
    manifest: { name: string; capabilities: string[] };
  };
  assert.deepEqual([manifest.name, ...manifest.capabilities], ["Годинник", "Day", "none"]);
});

test("downloads files only into the plugin's own folders", async (t) => {
  const { host, install, ask, nextMessage } = startPluginHost(t);
  const id = await install(backgroundPlugin("loader", ""));
  const server = createServer(({ url }, answer) => {
    if (url === "/cut") answer.writeHead(200, { "Content-Length": 100 }).write("half", () => answer.destroy());
    else if (url === "/slow") answer.write("some");
    else answer.writeHead(url === "/missing" ? 404 : 200).end(`this is ${url}`);
  });
  t.after(() => server.close().closeAllConnections());
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const folder = await ask("fs.tempPath", {}, id);
  const load = (path: string, dest: string) => ask("download.url", { id: path, url: address + path, dest }, id);

  for (const dest of [folder, host.paths.pluginData(id), host.paths.pluginData("other/x"), `${folder}/../../x`, "x"]) {
    await assert.rejects(load("/file", dest), { message: "download destination is outside plugin storage" });
  }
  for (const [path, status] of [
    ["/file", 200],
    ["/missing", 404],
  ] as const) {
    await load(path, join(folder, "file"));
    assert.deepEqual(await nextMessage(id, "svc.download.done"), { id: path, path: join(folder, "file"), status });
    assert.equal(readFileSync(join(folder, "file"), "utf8"), `this is ${path}`);
  }
  await load("/cut", join(folder, "file"));
  const { error } = (await nextMessage(id, "svc.download.error")) as { error: string };
  assert.match(error, /aborted|premature/i);
  assert.deepEqual(readdirSync(folder), ["file"]);
  assert.equal(readFileSync(join(folder, "file"), "utf8"), "this is /missing");
  await load("/slow", join(folder, "slow"));
  await assert.rejects(ask("download.cancel", { id: "/slow" }, "other"), { message: "unknown plugin" });
  await ask("download.cancel", { id: "/slow" }, id);
  await assert.rejects(ask("download.cancel", { id: "/slow" }, id), { message: "unknown download task" });
});

test("includes the output of a crashed plugin in its report", async (t) => {
  const { host, say, install, ask } = startPluginHost(t);
  const diagnostics = { level: "info", logPath: "@data/own.log" };
  const id = await install(
    backgroundPlugin("sick", `console.log("one\\n\\ntwo"); throw new Error("three")`, { diagnostics }),
  );
  mkdirSync(host.paths.pluginData(id));
  writeFileSync(join(host.paths.pluginData(id), "own.log"), `${"x".repeat(70_000)}end`);
  say(id, "start");
  await host.processes.get(id)?.process.exited;
  const report = await ask("manager.collect", { id });
  assert.deepEqual(report.bgOutput?.slice(0, 2), ["one", "two"]);
  assert.ok(report.bgOutput?.includes("Error: three"));
  assert.deepEqual([report.health?.lastError, report.pluginLog?.length, report.collect], ["exit 1", 65_536, null]);
  assert.match(report.pluginLog ?? "", /end$/);
});
