import assert from "node:assert/strict";
import { after, test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import { dialogKeys } from "../../core/client/source/components/dialogs/dialogKeys.ts";
import { DialogRows } from "../../core/client/source/components/dialogs/dialogRows.ts";
import { subscribeToDialogs } from "../../core/client/source/components/dialogs/modelEvents.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";
import { ovDialogsList } from "../../core/client/source/service/ovDialogsList/index.ts";
import type { OVPrivatesList } from "../../core/client/source/service/ovDialogsList/ovPrivatesList.ts";
import { StoredDialogs } from "../../core/client/source/service/ovDialogsList/storedDialogs.ts";
import { crowd, greetings } from "../../demo/organisation/crowd.ts";
import { startServer, TRIAL_PEOPLE } from "../../demo/server.ts";
import { until } from "../until.ts";
import { PageSession } from "./pageSession.ts";

const { root } = ovComponents;
const page = new PageSession();
ovDialogsList(root);
const rows = new DialogRows();
subscribeToDialogs(root, rows, { open() {}, changed() {}, checkBadges() {} });
after(() => page.end());

test("stores hundreds of dialogs in order, also over blocks of old versions", async () => {
  const count = 250;
  await using server = await startServer({
    people: [...TRIAL_PEOPLE, ...crowd(count)],
    fill(hub) {
      greetings(hub, "ann", count);
      // Without messages, the list has no previews.
      hub.store.run("DELETE FROM messages");
      hub.store.run("UPDATE members SET got = 1, read = 1");
    },
  });
  const latestFirst = Array.from({ length: count }, (_, index) => server.uin(`crowd${count - index}`));
  const order = () => rows.privates.map(({ UIN }) => UIN);
  const asked = () => page.sent.filter((command) => command.startsWith(CMD.cs_get_private_dialogs)).length;
  await page.login(server, "ann");
  assert.deepEqual(order(), latestFirst);
  assert.equal(asked(), 1);

  const { DIALOG_LIST } = ovConst.storageOpts;
  const load = async (block: number | "") =>
    JSON.parse(String(await root.Storage.COMMON.load("", "", `${DIALOG_LIST}${block}`)));
  /** Waits for the first of the blocks, which is stored last. */
  const stored = () => until("the stored list", async () => (await load(""))?.Blocks === 13);
  const logInAgain = async () => {
    page.end();
    for (const { id } of rows.privates) rows.remove(id);
    await page.login(server, "ann");
    assert.equal(asked(), 1, "the list came from the profile");
  };
  await stored();
  await logInAgain();
  assert.deepEqual(order(), latestFirst);

  const blocks = await Promise.all(Array.from({ length: 13 }, (_, block) => load(block || "")));
  const entries = blocks.flatMap(({ Data }) => Data);
  const earlier = [0, 1, 2].map((block) => [
    `${DIALOG_LIST}${block || ""}`,
    JSON.stringify({ ...blocks[0], Blocks: 3, Data: entries.slice(block * 100, (block + 1) * 100) }),
  ]);
  await root.Storage.COMMON.saveTogether(Object.fromEntries(earlier));
  await logInAgain();
  assert.deepEqual(order(), latestFirst);

  const author = server.uin("crowd120");
  server.say("crowd120", "ann", "Good evening");
  await stored();
  // Not every server counts messages as changes of the list.
  const index = ovConst.UserInfo.PvDlgIdx;
  server.hub.store.run("UPDATE people SET list_index = ? WHERE uin = ?", index, server.uin("ann"));
  await logInAgain();
  assert.deepEqual(order(), [author, ...latestFirst.filter((uin) => uin !== author)]);

  // Another server at this address gives the same numbers to other people.
  server.hub.store.run("UPDATE facts SET value = 'another' WHERE name = 'server id'");
  page.end();
  await page.login(server, "ann");
  assert.equal(asked(), 2);
});

test("retries a failed write of the dialogs, before it stores the rest", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const writes: string[][] = [];
  let isFull = true;
  const saveTogether = async (values: Record<string, unknown>) => {
    writes.push(Object.keys(values));
    if (isFull) throw new Error("The disk is full");
  };
  const list = { get: (UIN: number) => ({ info: { UIN } }), root: { Storage: { COMMON: { saveTogether } } } };
  const stored = new StoredDialogs(list as unknown as OVPrivatesList);
  const pass = async (ms: number) => {
    t.mock.timers.tick(ms);
    await new Promise(setImmediate);
  };
  stored.replace(Array.from(Array(140).keys()), 1);
  await pass(500);
  stored.change(0, 2);
  await pass(500);
  assert.equal(writes.length, 1);
  await pass(4500);
  isFull = false;
  await pass(5000);
  const { DIALOG_LIST: name } = ovConst.storageOpts;
  const upper = [6, 5, 4, 3, 2].map((block) => `${name}${block}`);
  assert.deepEqual(writes, [upper, upper, upper, [`${name}1`, name]]);

  // The dialogs of a user who has logged out must not be written for the next one.
  isFull = true;
  stored.change(0, 3);
  t.mock.timers.tick(500);
  stored.forget();
  await pass(10_000);
  assert.equal(writes.length, 5);
});

test("moves one dialog per key press, and stops when the key is released", () => {
  let steps = 0;
  const [next] = dialogKeys(() => steps++);
  const press = (ago: number, repeat = false) => {
    const event = { timeStamp: performance.now() - ago, repeat } as KeyboardEvent;
    next?.func(event, document);
  };
  press(900);
  press(600);
  press(590);
  assert.equal(steps, 2);
  for (const ago of [400, 300, 200, 100]) press(ago, true);
  assert.equal(steps, 3);
});
