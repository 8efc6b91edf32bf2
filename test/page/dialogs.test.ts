import assert from "node:assert/strict";
import { afterEach, test } from "node:test";
import { ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import { ovDialogsList } from "../../core/client/source/service/ovDialogsList/index.ts";
import { addConference } from "../../demo/conferences.ts";
import { startServer } from "../../demo/server.ts";
import { PageSession } from "./pageSession.ts";

const { root } = ovComponents;
const page = new PageSession();
ovDialogsList(root);
afterEach(() => page.end());

const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => from + index);

test("a private dialog of 120 messages opens with its newest page and pages back without gap or double", async () => {
  await using server = await startServer();
  for (let index = 1; index <= 120; index++) {
    server.say(index % 3 ? "boris" : "ann", index % 3 ? "ann" : "boris", `${index}`);
  }
  await page.login(server, "ann");
  const boris = server.uin("boris");
  const frame = () => page.frames.get(`UIN-${boris}`) ?? [];
  root.$broadcast("OpenPrivate", [boris]);
  await page.until(() => frame().length === 50, frame);
  assert.deepEqual(frame(), range(71, 120));
  root.$broadcast("getHistoryMsgRange", [boris, "UIN"]);
  server.say("boris", "ann", "121");
  await page.until(() => frame().length >= 100, frame);
  for (let times = 0; times < 2; times++) root.$broadcast("getHistoryMsgRange", [boris, "UIN"]);
  await page.until(() => frame().length === 121, frame);
  assert.deepEqual(frame(), range(1, 121));
});

test("what was said while the connection was lost stands in its place, once", async () => {
  await using server = await startServer();
  const [ann, boris] = [server.uin("ann"), server.uin("boris")];
  const conference = addConference(server.hub.store, { name: "Team", owner: boris, members: [ann] }).id;
  for (let index = 1; index <= 10; index++) {
    server.say("boris", "ann", `${index}`);
    server.say("boris", conference, `${index}`);
  }
  await page.login(server, "ann");
  const frames = () => [page.frames.get(`UID-${conference}`) ?? [], page.frames.get(`UIN-${boris}`) ?? []];
  root.$broadcast("OpenConf", [conference]);
  root.$broadcast("OpenPrivate", [boris]);
  await page.until(() => frames().every((frame) => frame.length === 10), frames);
  page.lose(server);
  const back = page.event("sortDialogsList");
  for (let index = 11; index <= 20; index++) {
    server.say("boris", "ann", `${index}`);
    server.say("boris", conference, `${index}`);
  }
  await back;
  server.say("boris", "ann", "21");
  server.say("boris", conference, "21");
  await page.until(() => frames().every((frame) => frame.length >= 21), frames);
  for (const frame of frames()) assert.deepEqual(frame, range(1, 21));
});
