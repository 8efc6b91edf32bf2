import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import type { HostBridge, HostOutcome } from "../../core/client/modules/cmd/bridge.ts";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import { OvStorage } from "../../core/client/modules/ovtools/other/ovStorage.ts";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";

let asked: { command: unknown[]; settle(outcome: HostOutcome): void }[] = [];
let storage: OvStorage;
const refused = { code: 0, msg: "disk is full", params: [] };

globalThis.orvaneHost = {
  invoke: (_question: string, command: unknown[]) =>
    new Promise((settle) => {
      asked.push({ command, settle });
    }),
} as unknown as HostBridge;

beforeEach(() => {
  asked = [];
  storage = new OvStorage(ovComponents.root);
  Object.assign(ovConst.ServerInfo, { ID: "srv1" });
  ovConst.UserInfo.UIN = 12;
});

test("resolves each load with its value, or null if the host fails", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const loads = ["late", "lost", "trees", "none"].map((name) => storage.COMMON.load("", null, name));
  assert.deepEqual(asked[0]?.command, [CMD.ce_storage_get, "srv1", 12, "late"]);
  asked[3]?.settle({ answer: null });
  asked[2]?.settle({ answer: { open: 1 } });
  asked[1]?.settle({ refused });
  assert.deepEqual(await Promise.all(loads.slice(1)), [null, { open: 1 }, null]);
  t.mock.timers.tick(15_000);
  assert.equal(await loads[0], null);
});

test("removes an entry with an empty value, and reports a failed save", async () => {
  const saved = storage.COMMON.save("srv2", 7, "draft", "");
  assert.deepEqual(asked[0]?.command, [CMD.ce_storage_remove, "srv2", 7, "draft"]);
  asked[0]?.settle({ refused });
  await assert.rejects(saved, { name: "Error", message: "disk is full", code: 0 });
});

test("keeps stored options that are saved before they were read", async () => {
  const unread = storage.options.save({ width: 4 });
  asked.shift()?.settle({ refused });
  await assert.rejects(unread);
  assert.equal(asked.length, 0);

  const saved = Promise.all([storage.options.save({ width: 5 }), storage.options.save({ height: 6 })]);
  for (const { settle } of asked) settle({ answer: '{"width":1,"tree":"open"}' });
  await new Promise(setImmediate);
  const last = asked.at(-1)?.command.at(-1);
  assert.deepEqual(JSON.parse(String(last)), { width: 5, height: 6, tree: "open" });
  for (const { settle } of asked.slice(2)) settle({ answer: undefined });
  await saved;
  assert.deepEqual(await storage.options.load(), { width: 5, height: 6, tree: "open" });
});
