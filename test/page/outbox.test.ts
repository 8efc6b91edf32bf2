import assert from "node:assert/strict";
import { afterEach, test } from "node:test";
import { setImmediate as pause } from "node:timers/promises";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import { Drafts } from "../../core/client/source/service/outbox/drafts.ts";
import { createOutbox, type RefusedMessage } from "../../core/client/source/service/outbox/outbox.ts";
import { UserStorage } from "../../core/client/source/service/outbox/userStorage.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";
import { ovDialogsList } from "../../core/client/source/service/ovDialogsList/index.ts";
import { addConference } from "../../demo/conferences.ts";
import type { DemoServer } from "../../demo/control.ts";
import { post, privateDialog } from "../../demo/dialogs.ts";
import { changeText, eraseMessage } from "../../demo/messages.ts";
import { startServer } from "../../demo/server.ts";
import { PageSession } from "./pageSession.ts";

const { root } = ovComponents;
const page = new PageSession();
ovDialogsList(root);
const { drafts, sendText, forward, returnToDraft: giveUp } = createOutbox(root);
Object.assign(root, { getDisplayName: () => "somebody", visibleFrame: () => "ChatFrame" });
afterEach(() => page.end());

/** Returns the messages on the server, of the dialog between ann and boris or of a conference. */
function texts(server: DemoServer, conference?: number): string[] {
  const { store } = server.hub;
  const id = conference ?? privateDialog(store, server.uin("ann"), server.uin("boris")).id;
  const sql = "SELECT text FROM messages WHERE dialog = ? AND author = ? AND mod <> 2 AND type <> 28 ORDER BY idx";
  return store.rows<{ text: string }>(sql, id, server.uin("ann")).map(({ text }) => text);
}

async function begin(server: DemoServer): Promise<{ dialog: string; send: (...texts: string[]) => void }> {
  const dialog = `UIN-${server.uin("boris")}`;
  server.say("boris", "ann", "hello");
  const ready = page.event("restoreMessage");
  await page.login(server, "ann");
  await ready;
  const send = (...texts: string[]) => {
    for (const text of texts) assert.ok(sendText(dialog, text, {}));
  };
  return { dialog, send };
}

async function reconnect(server: DemoServer): Promise<void> {
  page.lose(server);
  await page.event("restoreMessage");
}

const hold = (dialog: string, text: string) =>
  page.until(
    () => drafts.text(dialog) === text,
    () => drafts.text(dialog),
  );

/** Resolves when the server has processed everything sent so far. */
function met(server: DemoServer): Promise<unknown> {
  const { promise, resolve } = Promise.withResolvers<unknown>();
  const command = CMD.cs_private_get_dialog_msg_states;
  root.SendCMDToServer([command, ovConst.SessionID, server.uin("boris"), resolve]);
  return promise;
}

/** Drops everything that the server sends from now on. */
function deafen(server: DemoServer): void {
  for (const line of server.clients("ann")) line.send = () => {};
}

test("returns as many identical texts to the draft as were lost", async () => {
  await using server = await startServer();
  const { dialog, send } = await begin(server);
  server.lose(CMD.cs_private_msg, 2);
  send("yes", "no");
  await met(server);
  deafen(server);
  send("yes", "www.example.com", "yes");
  const answered = { Idx: 1, Msg: "hello", MsgType: CMD.msgType.TEXT, UIN: server.uin("boris"), dt: "" };
  root.$broadcast("messageFound", [server.uin("boris"), answered]);
  sendText(dialog, "hello!", { reply: 1 });
  await page.until(() => texts(server).length === 4);
  // Works regardless of the number of messages since.
  for (let index = 0; index < 450; index++) server.say("boris", "ann", "yes");
  await reconnect(server);
  send("yes");
  await hold(dialog, "no\nyes");
  await page.until(() => texts(server).length === 5);
});

test("doesn't return a delivered text that has been deleted since", async () => {
  await using server = await startServer();
  const { dialog, send } = await begin(server);
  deafen(server);
  send("a slip");
  await page.until(() => texts(server).length === 1);
  server.lose(CMD.cs_private_msg);
  send("well", "and so on");
  await page.until(() => texts(server).length === 2);
  const { hub } = server;
  const ann = server.uin("ann");
  eraseMessage(hub, privateDialog(hub.store, ann, server.uin("boris")), ann, 2);
  await reconnect(server);
  await hold(dialog, "well");
});

test("returns lost texts, also if the user writes with another client", async () => {
  await using server = await startServer();
  const { dialog, send } = await begin(server);
  const { hub } = server;
  const ann = server.uin("ann");
  const both = privateDialog(hub.store, ann, server.uin("boris"));
  const answered = { Idx: 1, Msg: "hello", MsgType: CMD.msgType.TEXT, UIN: server.uin("boris"), dt: "" };
  root.$broadcast("messageFound", [server.uin("boris"), answered]);
  const cases = [
    { later: 0, sendLost: () => sendText(dialog, "lost", { reply: 1 }) },
    { later: 10_000, sendLost: () => send("lost") },
  ];
  for (const { later, sendLost } of cases) {
    drafts.setText(dialog, "");
    server.lose(CMD.cs_private_msg);
    sendLost();
    await met(server);
    deafen(server);
    const { idx } = post(hub, both, ann, CMD.msgType.TEXT, "draft", Date.now() + later);
    changeText(hub, both, ann, idx, "final");
    await reconnect(server);
    await hold(dialog, "lost");
  }
});

test("removes a returned text from the draft if it is delivered late", async () => {
  await using server = await startServer();
  const { dialog, send } = await begin(server);
  server.lose(CMD.cs_private_msg, 2);
  send("late", "later");
  await met(server);
  await reconnect(server);
  await hold(dialog, "late\nlater");
  drafts.setText(dialog, "late\nlater\nnew");
  // The old connection delivers them late.
  for (const text of ["late", "later"]) server.say("ann", "boris", text);
  await hold(dialog, "new");
});

test("recognises a delivered text that the server has censored or extended", async () => {
  await using server = await startServer();
  const { dialog, send } = await begin(server);
  const address = "https://www.youtube.com/watch?v=1";
  const video = JSON.stringify({ Title: "A film", Link: address, URLHash: "1" });
  const say = (text: string, type?: number) => server.say("ann", "boris", text, type);
  server.lose(CMD.cs_private_msg, 5);
  send("that darn thing", address, "lost");
  await met(server);
  say("that **** thing");
  say(video, CMD.msgType.YOUTUBE_LINK);
  // Written in another client.
  say("👍");
  await met(server);
  // This message is only found in the history.
  deafen(server);
  send("another darn thing", "lost too");
  say("another thing");
  await reconnect(server);
  await hold(dialog, "lost\nlost too");
});

test("returns a refused text at once, but not the accepted ones", async () => {
  await using server = await startServer();
  const { dialog, send } = await begin(server);
  send("first");
  await page.until(() => texts(server).length === 1);
  server.refuse(CMD.cs_private_msg, 279);
  send("refused", "second");
  await hold(dialog, "refused");
  await page.until(() => texts(server).length === 2);
  assert.deepEqual(texts(server), ["first", "second"]);
});

test("returns a lost edit as an edit, or as a text if its message is gone", async () => {
  await using server = await startServer();
  const { dialog, send } = await begin(server);
  send("one", "two");
  await page.until(() => texts(server).length === 2);
  const change = (edit: number, text: string) => sendText(dialog, text, { edit });
  server.lose(CMD.cs_try_to_change_private_message, 2);
  change(2, "ONE");
  change(3, "TWO");
  await met(server);
  const ann = server.uin("ann");
  eraseMessage(server.hub, privateDialog(server.hub.store, ann, server.uin("boris")), ann, 3);
  await reconnect(server);
  await hold(dialog, "TWO");
  assert.deepEqual(drafts.edits(dialog), [{ index: 2, text: "ONE" }]);

  // A user who was removed from the dialog may return to it.
  change(2, "One");
  giveUp(dialog);
  assert.equal(drafts.text(dialog), "TWO");
  assert.deepEqual(drafts.edits(dialog)[0], { index: 2, text: "One" });
});

test("resends a lost file exactly once after a reconnect", async () => {
  await using server = await startServer();
  const { dialog } = await begin(server);
  const file = (Hash: string) => ({ Msg: JSON.stringify({ Hash }), MsgType: CMD.msgType.FILE_NEW });
  server.lose(CMD.cs_private_msg);
  void root.sendMessage(dialog, file("B2"));
  await met(server);
  deafen(server);
  void root.sendMessage(dialog, file("A1"));
  await page.until(() => texts(server).length === 1);
  // A server may format the record of a file differently.
  const rewritten = JSON.stringify({ FileName: "plan.bin", Hash: "A1" });
  server.hub.store.run("UPDATE messages SET text = ? WHERE text = ?", rewritten, file("A1").Msg);
  page.lose(server);
  await page.until(() => !ovConst.LoggedIn);
  // An upload has finished since.
  void root.sendMessage(dialog, file("C3"));
  await page.event("restoreMessage");
  await page.until(
    () => texts(server).length === 3,
    () => texts(server),
  );
  assert.deepEqual(texts(server).sort(), [rewritten, file("B2").Msg, file("C3").Msg]);
});

test("stores a refused file and offers to resend it", async () => {
  await using server = await startServer();
  const { dialog, send } = await begin(server);
  const body = { Msg: JSON.stringify({ Hash: "A1" }), MsgType: CMD.msgType.FILE_NEW };
  const offers: RefusedMessage[] = [];
  const end = new AbortController();
  root.$on("messageRefused", (_event, [refused]) => void offers.push(refused), end);
  server.refuse(CMD.cs_private_msg, 279);
  await root.sendMessage(dialog, body, "batch plan.bin");
  // If the program ends now, the file must not be offered as unsent as well.
  assert.match(JSON.stringify(await root.Storage.COMMON.read("outbox-")), /"origins":\["batch plan.bin"\]/);
  await page.until(() => offers.length === 1);
  // A text that is sent now doesn't remove the file.
  send("well");
  await page.until(() => texts(server).length === 1);
  assert.match(JSON.stringify(await root.Storage.COMMON.read("outbox-")), /isRefused/);
  offers[0]?.resend();
  offers[0]?.discard();
  await page.until(() => texts(server).length === 2);
  assert.deepEqual(texts(server), ["well", body.Msg]);
  end.abort();
});

test("withdraws resend offers and returned texts after late delivery", async () => {
  await using server = await startServer();
  const { dialog, send } = await begin(server);
  const { FILE_NEW, TEXT } = CMD.msgType;
  const offers: RefusedMessage[] = [];
  const end = new AbortController();
  root.$on("messageRefused", (_event, [refused]) => void offers.push(refused), end);
  server.refuse(CMD.cs_private_msg, 279, [], 3);
  for (const Msg of ["A1", "B2"]) void root.sendMessage(dialog, { Msg, MsgType: FILE_NEW });
  send("late");
  await hold(dialog, "late");
  await page.until(() => offers.length === 2);
  page.end();
  offers[1]?.resend();
  // The old connection delivers them late.
  const both = privateDialog(server.hub.store, server.uin("ann"), server.uin("boris"));
  const arrive = (type: number, text: string) => post(server.hub, both, server.uin("ann"), type, text);
  arrive(FILE_NEW, "A1");
  arrive(FILE_NEW, "B2");
  arrive(TEXT, "late");
  // The page loses its state, as after a restart.
  for (const user of ["boris", "ann"]) {
    const ready = page.event("restoreMessage");
    await page.login(server, user);
    await ready;
  }
  await drafts.whenLoaded(dialog);
  await hold(dialog, "");
  const later = () => offers.slice(2);
  await page.until(() => later().length > 0 && later().every(({ delivered: arrived }) => arrived.aborted));
  for (const { resend: again } of later()) again();
  await met(server);
  assert.deepEqual(texts(server), ["A1", "B2", "late"]);
  end.abort();
});

test("resolves sendMessage only after the message is on disk", async (t) => {
  await using server = await startServer();
  const disk = Promise.withResolvers<void>();
  const { read } = root.Storage.COMMON;
  t.mock.method(root.Storage.COMMON, "read", async (name: string) => {
    if (name === "outbox-") await disk.promise;
    return read(name);
  });
  const { dialog } = await begin(server);
  let isKept = false;
  const kept = root.sendMessage(dialog, { Msg: "{}", MsgType: CMD.msgType.FILE_NEW }, "batch late.bin").then(() => {
    isKept = true;
  });
  await page.until(() => texts(server).length === 1);
  assert.equal(isKept, false);
  disk.resolve();
  await kept;
  assert.match(JSON.stringify(await read("outbox-")), /batch late.bin/);
});

test("returns or offers messages that are refused together only once", async () => {
  await using server = await startServer();
  const { dialog, send } = await begin(server);
  const offers: string[] = [];
  const end = new AbortController();
  root.$on("messageRefused", (_event, [{ body }]) => void offers.push(body.Msg), end);
  server.refuse(CMD.cs_private_msg, 279, [], 3);
  for (const Msg of ["A1", "B2"]) void root.sendMessage(dialog, { Msg, MsgType: CMD.msgType.FILE_NEW });
  send("refused");
  await hold(dialog, "refused");
  // All requests that it still sends get a response.
  for (let i = 0; i < 3; i++) await met(server);
  assert.equal(drafts.text(dialog), "refused");
  assert.deepEqual(offers, ["A1", "B2"]);
  end.abort();
});

test("forwards a message and its comment once, or returns the comment", async () => {
  await using server = await startServer();
  const { dialog } = await begin(server);
  const [ann, olena] = [server.uin("ann"), server.uin("olena")];
  const { id } = addConference(server.hub.store, { name: "Team", owner: olena, members: [ann] });
  server.say("boris", "ann", "news");
  const place = `UIN-${olena}`;
  const found = () => {
    const sql = "SELECT type, text FROM messages WHERE author = ? AND type IN (1, 31) ORDER BY dialog, idx";
    const rows = server.hub.store.rows<{ type: number; text: string }>(sql, ann);
    return rows.map(({ type, text }) => (type === 31 ? JSON.parse(text).Original.Msg : text)).join();
  };
  let arrivals = 0;
  const pass = (index: number, comment: string, ...dialogs: string[]) =>
    forward(dialog, index, dialogs, comment, () => arrivals++);
  server.lose(CMD.cs_make_forward);
  pass(1, "lost", place);
  await met(server);
  deafen(server);
  pass(2, "taken", place);
  pass(1, "again", place);
  await page.until(() => found() === "news,taken,hello,again", found);
  await reconnect(server);
  const all = "news,taken,hello,again,hello,lost";
  await page.until(() => found() === all, found);
  await page.until(() => arrivals === 3);

  server.refuse(CMD.cs_make_forward, 412);
  pass(1, "refused", place, `UID-${id}`);
  await hold(dialog, "refused");
  await met(server);
  await hold(dialog, "refused");
  assert.equal(found(), all);

  // The next text is delivered before the fate of the first one is known.
  drafts.setText(dialog, "");
  server.refuse(CMD.cs_make_forward, 412);
  pass(1, "refused", place);
  pass(1, "taken too", place);
  await hold(dialog, "refused");
  assert.equal(found(), `${all},hello,taken too`);

  // Dialogs that have the comment must not get it again.
  drafts.setText(dialog, "");
  const offers: RefusedMessage[] = [];
  const end = new AbortController();
  root.$on("messageRefused", (_event, [refused]) => void offers.push(refused), end);
  pass(2, "partly", place, "UIN-99");
  await page.until(() => offers.length === 1);
  assert.deepEqual([offers[0]?.dialog, drafts.text(dialog)], ["UIN-99", ""]);
  end.abort();
});

test("offers what a lost conference didn't get, and checks it on return", async () => {
  await using server = await startServer();
  const [ann, boris] = [server.uin("ann"), server.uin("boris")];
  const { id } = addConference(server.hub.store, { name: "Team", owner: boris, members: [ann] });
  await begin(server);
  const dialog = `UID-${id}`;
  const offers: string[] = [];
  const end = new AbortController();
  root.$on("messageRefused", (_event, [{ body }]) => void offers.push(body.Msg), end);
  server.lose(CMD.cs_put_msg2txt_channel, 2);
  sendText(dialog, "Where were we?", {});
  void root.sendMessage(dialog, { Msg: "A1", MsgType: CMD.msgType.FILE_NEW });
  await met(server);
  page.lose(server);
  server.hub.store.run("DELETE FROM members WHERE dialog = ? AND uin = ?", id, ann);
  // The page may learn late that the user has been removed from the conference.
  const late = new AbortController();
  root.$on("setPrivatDialogsIdx", () => void root.$broadcast("serverRefused"), late);
  await page.event("restoreMessage");
  late.abort();
  await met(server);
  assert.equal(drafts.text(dialog), "");
  // Its upload has only just finished.
  void root.sendMessage(dialog, { Msg: "B2", MsgType: CMD.msgType.FILE_NEW });
  await page.until(() => offers.join() === "A1,B2");
  end.abort();
  root.$broadcast("OpenConf", [id]);
  await hold(dialog, "Where were we?");
});

test("returns texts lost on a working connection together, in order", async (t) => {
  await using server = await startServer();
  const { dialog, send } = await begin(server);
  server.lose(CMD.cs_private_msg, 2);
  t.mock.timers.enable({ apis: ["setTimeout"] });
  send("one");
  t.mock.timers.tick(1000);
  send("two");
  t.mock.timers.tick(19_000);
  t.mock.timers.reset();
  await hold(dialog, "one\ntwo");
});

test("merges a stored draft that loads after typing has started", async () => {
  const saved: Record<string, unknown> = {};
  const { promise, resolve } = Promise.withResolvers<unknown>();
  const COMMON = {
    read: (name: string) => (name.startsWith("_templ_") ? promise : Promise.resolve(null)),
    saveTogether: async (values: Record<string, unknown>) => void Object.assign(saved, values),
  };
  const stub = { Storage: { COMMON }, $broadcast: () => undefined } as unknown as typeof root;
  const stored = new UserStorage(stub);
  const late = new Drafts(stub, stored);
  late.setText("UIN-2", "new");
  await stored.flush();
  assert.deepEqual(saved, {});
  resolve("old");
  await late.whenLoaded("UIN-2");
  await stored.flush();
  assert.equal(saved["_templ_UIN-2-"], "old\nnew");
});

test("keeps the drafts for two servers at one address apart", async (t) => {
  const { ServID } = ovConst.UserInfo;
  t.after(() => Object.assign(ovConst.UserInfo, { ServID }));
  const saved: Record<string, unknown> = {};
  let isServerSaved = false;
  const COMMON = {
    read: async (name: string) => saved[name] ?? null,
    saveTogether: async (values: Record<string, unknown>) => void (isServerSaved && Object.assign(saved, values)),
  };
  const stored = new UserStorage({ Storage: { COMMON } } as unknown as typeof root);
  const readAt = (server: string) => {
    stored.clear();
    ovConst.UserInfo.ServID = server;
    return stored.read("draft");
  };
  await readAt("first");
  await stored.flush();
  isServerSaved = true;
  stored.set("draft", "Between us");
  await stored.flush();
  assert.deepEqual([await readAt("second"), await readAt("first")], [null, "Between us"]);
});

test("retries a failed write without overwriting newer values", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout", "Date"], now: 3_600_000 });
  const saved: Record<string, unknown> = {};
  const answers = [Promise.withResolvers<void>(), Promise.withResolvers<void>()] as const;
  const waiting = [...answers];
  const COMMON = {
    async saveTogether(values: Record<string, unknown>) {
      await waiting.shift()?.promise;
      Object.assign(saved, values);
    },
  };
  const stored = new UserStorage({ Storage: { COMMON } } as unknown as typeof root);
  stored.set("a", "old");
  stored.set("b", "old");
  const first = stored.flush();
  stored.set("a", "new");
  void stored.flush();
  let isKept = false;
  void first.then(() => {
    isKept = true;
  });
  answers[1].resolve();
  await pause();
  answers[0].reject(new Error("The disk is full"));
  await pause();
  assert.deepEqual([saved, isKept], [{ a: "new" }, false]);
  t.mock.timers.tick(1000);
  await first;
  assert.deepEqual(saved, { a: "new", b: "old" });
  // The computer's clock was fast and is set back.
  t.mock.timers.setTime(0);
  stored.set("b", "new");
  t.mock.timers.tick(300);
  await pause();
  assert.deepEqual(saved, { a: "new", b: "new" });
});

test("restores drafts, edits and messages stored by earlier versions", async (t) => {
  await using server = await startServer();
  const dialog = `UIN-${server.uin("boris")}`;
  const lost = { dialog, body: { Msg: "Lost", MsgType: 1 }, text: "Lost", session: "S1", time: Date.now(), after: 0 };
  const stored: Record<string, unknown> = {
    "outbox-": { sent: [lost], unseen: [], origins: [] },
    [`_templ_${dialog}-`]: "Begun",
    [`_change_${dialog}-`]: [{ index: 1, text: "Changed" }],
  };
  const { read } = root.Storage.COMMON;
  t.mock.method(root.Storage.COMMON, "read", async (name: string) => stored[name] ?? read(name));
  await begin(server);
  await hold(dialog, "Lost\nBegun");
  assert.deepEqual(drafts.edits(dialog), [{ index: 1, text: "Changed" }]);
});
