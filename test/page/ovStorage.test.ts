import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import { OvStorage } from "../../core/client/modules/ovtools/other/ovStorage.ts";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";

type Answer = (data?: unknown) => void;
let asked: { command: unknown[]; answer: Answer }[] = [];
let storage: OvStorage;

ovComponents.root.$on("sendCMDToHost", (_, command) => {
  asked.push({ answer: command.at(-1) as Answer, command: command.slice(0, -1) });
});

beforeEach(() => {
  asked = [];
  storage = new OvStorage(ovComponents.root);
  Object.assign(ovConst.ServerInfo, { ID: "srv1" });
  ovConst.UserInfo.UIN = 12;
});

test("each load gets the answer of its own name, and nothing after its time", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const [late, first, second] = ["late", "trees", "trees"].map((name) => storage.COMMON.load("", null, name));
  assert.deepEqual(asked[0]?.command, [CMD.ce_storage_get, "srv1", 12, "late"]);
  // The host never answered the first question, so each answer comes to the function of the question before.
  asked[0]?.answer({ name: "trees", data: { open: 1 } });
  asked[1]?.answer({ name: "trees", data: null });
  assert.deepEqual(await Promise.all([first, second]), [{ open: 1 }, null]);
  t.mock.timers.tick(15_000);
  assert.equal(await late, null);
});

test("an empty value removes the entry", async () => {
  const saved = storage.COMMON.save("srv2", 7, "draft", "");
  asked[0]?.answer();
  await saved;
  assert.deepEqual(asked[0]?.command, [CMD.ce_storage_remove, "srv2", 7, "draft"]);
});

test("options saved before they were ever read keep what is stored", async () => {
  const saved = Promise.all([storage.options.save({ width: 5 }), storage.options.save({ height: 6 })]);
  for (const { answer } of asked) answer({ name: "main_options-", data: '{"width":1,"tree":"open"}' });
  await new Promise(setImmediate);
  const last = asked.at(-1)?.command.at(-1);
  assert.deepEqual(JSON.parse(String(last)), { width: 5, height: 6, tree: "open" });
  for (const { answer } of asked.slice(2)) answer();
  await saved;
  assert.deepEqual(await storage.options.load(), { width: 5, height: 6, tree: "open" });
});
