import assert from "node:assert/strict";
import { after, test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import { dialogKeys } from "../../core/client/source/components/dialogs/dialogKeys.ts";
import { DialogRows } from "../../core/client/source/components/dialogs/dialogRows.ts";
import { followModels } from "../../core/client/source/components/dialogs/modelEvents.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";
import { ovDialogsList } from "../../core/client/source/service/ovDialogsList/index.ts";
import { crowd, greetings } from "../../demo/organisation/crowd.ts";
import { startServer, TRIAL_PEOPLE } from "../../demo/server.ts";
import { PageSession } from "./pageSession.ts";

const { root } = ovComponents;
const page = new PageSession();
ovDialogsList(root);
const rows = new DialogRows();
followModels(root, rows, { open() {}, changed() {}, checkBadges() {} });
after(() => page.end());

test("hundreds of dialogs keep the server's order, also from the profile, and where it tells no times", async () => {
  const count = 250;
  await using server = await startServer({
    people: [...TRIAL_PEOPLE, ...crowd(count)],
    fill(hub) {
      greetings(hub, "ann", count);
      // The list then has no previews.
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

  // The first of its three parts is stored last.
  const { DIALOG_LIST } = ovConst.storageOpts;
  const stored = async () => String(await root.Storage.COMMON.load("", "", DIALOG_LIST));
  while (!(await stored()).includes('"Blocks":3')) await new Promise((done) => setTimeout(done, 50));
  page.end();
  for (const { id } of rows.privates) rows.remove(id);
  await page.login(server, "ann");
  assert.deepEqual(order(), latestFirst);
  assert.equal(asked(), 1, "the list came from the profile");
});

test("a busy page goes as many dialogs on as it is told to, and no further when the key was held down", () => {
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
