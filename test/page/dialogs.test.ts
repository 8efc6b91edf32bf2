import assert from "node:assert/strict";
import { afterEach, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";
import { ovDialogsList } from "../../core/client/source/service/ovDialogsList/index.ts";
import type {
  ForwardTargets,
  PrivateDialog,
  UserProfile,
} from "../../core/client/source/service/ovDialogsList/records.ts";
import { noteUserAction } from "../../core/client/source/ui/keyboardFocus.ts";
import { addConference } from "../../demo/conferences.ts";
import { marksOf, privateDialog } from "../../demo/dialogs.ts";
import { touchDialogList } from "../../demo/people.ts";
import { startServer } from "../../demo/server.ts";
import { LineClient } from "../session/lineClient.ts";
import { PageSession } from "./pageSession.ts";

const { root } = ovComponents;
const page = new PageSession();
ovDialogsList(root);
afterEach(() => page.end());

const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => from + index);

/** Returns the user numbers of the partners in the list of dialogs. */
function partners(): number[] {
  const targets: ForwardTargets[] = [];
  root.$broadcast("getForwardTargets", [(found) => void targets.push(found)]);
  return targets.flatMap(({ privates }) => privates.map(({ UIN }) => UIN));
}

/** Opens a dialog that was not open yet, and waits until the server has granted it. */
async function openPrivate(uin: number): Promise<void> {
  const granted = page.event("OpenPrivateRequest");
  root.$broadcast("OpenPrivate", [uin]);
  await granted;
}

test("pages back through 120 messages without gaps or duplicates", async () => {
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

test("doesn't open a late dialog over the one opened since", async () => {
  await using server = await startServer();
  const [boris, olena] = [server.uin("boris"), server.uin("olena")];
  const conference = addConference(server.hub.store, { name: "Team", owner: boris, members: [server.uin("ann")] }).id;
  await page.login(server, "ann");
  await openPrivate(boris);
  const late = openPrivate(olena);
  root.$broadcast("OpenPrivate", [boris]);
  root.$broadcast("OpenConf", [conference]);
  await late;
  assert.equal(root.GetChatTypeID(), `UID-${conference}`);
});

test("adds messages of an outage once, in their place", async () => {
  await using server = await startServer();
  const [ann, boris] = [server.uin("ann"), server.uin("boris")];
  const conference = addConference(server.hub.store, { name: "Team", owner: boris, members: [ann] }).id;
  const left = addConference(server.hub.store, { name: "Left", owner: boris, members: [ann] }).id;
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
  server.hub.store.run("DELETE FROM members WHERE dialog = ? AND uin = ?", left, ann);
  for (let index = 11; index <= 20; index++) {
    server.say("boris", "ann", `${index}`);
    server.say("boris", conference, `${index}`);
  }
  await back;
  server.say("boris", "ann", "21");
  server.say("boris", conference, "21");
  await page.until(() => frames().every((frame) => frame.length >= 21), frames);
  for (const frame of frames()) assert.deepEqual(frame, range(1, 21));
  const targets: ForwardTargets[] = [];
  root.$broadcast("getForwardTargets", [(found) => void targets.push(found)]);
  assert.deepEqual(targets[0]?.confs, [{ UID: conference, Name: "Team", Type: 1 }]);
});

test("begins with the newest page of a conference after a long absence", async () => {
  await using server = await startServer();
  const [ann, boris] = [server.uin("ann"), server.uin("boris")];
  const conference = addConference(server.hub.store, { name: "Team", owner: boris, members: [ann] }).id;
  const talk = (count: number) => {
    for (let index = 0; index < count; index++) server.say("boris", conference, "word");
  };
  talk(30);
  await page.login(server, "ann");
  const frame = () => page.frames.get(`UID-${conference}`) ?? [];
  root.$broadcast("OpenConf", [conference]);
  await page.until(() => frame().length === 30, frame);
  // The user searches the conference's history, and returns without opening it again.
  root.SetHistoryChannel(conference);
  page.lose(server);
  talk(250);
  await page.event("sortDialogsList");
  await page.until(() => frame().at(-1) === 280, frame);
  assert.deepEqual(frame(), range(230, 280));
  while (frame()[0] !== 1) {
    const [first] = frame();
    root.$broadcast("getHistoryMsgRange", [conference, "UID"]);
    await page.until(() => frame()[0] !== first, frame);
  }
  assert.deepEqual(frame(), range(1, 280));
});

test("shows all messages in order if the first page was lost", async () => {
  await using server = await startServer();
  const boris = server.uin("boris");
  const talk = (count: number) => {
    for (let index = 0; index < count; index++) server.say("boris", "ann", "word");
  };
  talk(60);
  await page.login(server, "ann");
  server.lose(CMD.cs_sync_private_history_last);
  await openPrivate(boris);
  const frame = () => page.frames.get(`UIN-${boris}`) ?? [];
  talk(5);
  await page.until(() => frame().length === 5, frame);
  page.lose(server);
  talk(80);
  server.delay(CMD.cs_sync_private_history, 100);
  await page.event("sortDialogsList");
  await page.until(() => frame().length === 85, frame);
  assert.deepEqual(frame(), range(61, 145));
});

/** Returns the private dialog from the model. */
function dialogWith(uin: number): PrivateDialog | null | undefined {
  const found: (PrivateDialog | null)[] = [];
  root.$broadcast("getQuickUserInfo", [uin, (held) => void found.push(held)]);
  return found[0];
}

test("keeps read marks over a reconnect, and counts newer messages", async () => {
  await using server = await startServer();
  const [ann, uin] = [server.uin("ann"), server.uin("boris")];
  server.say("boris", "ann", "1");
  await page.login(server, "ann");
  const lost = server.lose(CMD.cs_private_msg_read);
  await openPrivate(uin);
  await lost;
  root.SetPrivate(-1);
  const { promise, resolve } = Promise.withResolvers<void>();
  page.directory = promise;
  page.lose(server);
  const back = page.event("sortDialogsList");
  // The list has arrived, and its names are being looked up.
  await page.event("getInfoByUserUINs");
  const heard = page.event("OnPrivateMessage");
  server.say("boris", "ann", "2");
  await heard;
  resolve();
  await back;
  assert.deepEqual([dialogWith(uin)?.IDMsgRead, dialogWith(uin)?.IDMsgLast], [1, 2]);
  const marks = () => marksOf(server.hub.store, privateDialog(server.hub.store, ann, uin).id, ann);
  await page.until(() => marks()?.read === 1, marks);
});

test("counts a missed call as unread, but not an answered one", async () => {
  await using server = await startServer();
  const [UINTo, UINFrom] = [server.uin("ann"), server.uin("boris")];
  const call = (Duration: number) =>
    server.say("boris", "ann", JSON.stringify({ UINFrom, UINTo, Duration, State: 9 }), CMD.msgType.MEDIA_CALL);
  server.say("boris", "ann", "1");
  await page.login(server, "ann");
  await openPrivate(UINFrom);
  await page.until(() => page.frames.get(`UIN-${UINFrom}`)?.length === 1);
  root.SetPrivate(-1);
  const marks = () => marksOf(server.hub.store, privateDialog(server.hub.store, UINTo, UINFrom).id, UINTo);
  call(12);
  await page.until(() => marks()?.read === 2, marks);
  call(-1);
  call(12);
  await page.until(() => dialogWith(UINFrom)?.IDMsgLast === 4, marks);
  assert.equal(dialogWith(UINFrom)?.IDMsgRead, 2);
});

test("keeps a conference's unread counter over a reconnect", async () => {
  await using server = await startServer();
  const [ann, owner] = [server.uin("ann"), server.uin("boris")];
  const conference = addConference(server.hub.store, { name: "Team", owner, members: [ann] }).id;
  const talk = (count: number) => {
    for (let index = 0; index < count; index++) server.say("boris", conference, "word");
  };
  const marks: number[] = [];
  root.$on("addOrUpdateConfDialogs", (_event, [{ UID, IDMsgRead, ConvID }]) => {
    if (UID === conference) marks.splice(0, 2, IDMsgRead, ConvID);
  });
  const loseLine = async () => {
    const back = page.event("sortDialogsList");
    page.lose(server);
    talk(1);
    await back;
  };
  talk(3);
  await page.login(server, "ann");
  assert.deepEqual(marks, [3, 3], "whoever has never looked begins with what is said now");
  talk(2);
  await page.until(() => page.shown.at(-1)?.Idx === 5);
  const told = () => marksOf(server.hub.store, conference, ann)?.read;
  await page.until(() => told() === 3, told);
  await loseLine();
  assert.deepEqual(marks, [3, 6]);

  root.$broadcast("OpenConf", [conference]);
  await page.until(() => told() === 6, told);
  const lost = server.lose(CMD.cs_conf_read_message);
  talk(1);
  await lost;
  root.SetPrivate(-1);
  await loseLine();
  assert.deepEqual(marks, [7, 8]);
  await page.until(() => told() === 7, told);

  // The user reacts before the server knows that they have read the message, and leaves. Their reaction doesn't count.
  const reaction = page.event("OnConfMessage");
  const read = new Promise<void>((resolve) => {
    server.delay(CMD.cs_conf_read_message, () => {
      resolve();
      return reaction;
    });
  });
  root.$broadcast("OpenConf", [conference]);
  await read;
  root.SetPrivate(-1);
  server.say("ann", conference, "{}", CMD.msgType.REACTION);
  await page.until(() => told() === 9, told);
});

test("keeps messages unread in a conference that the user has never read", async () => {
  await using server = await startServer();
  const { store } = server.hub;
  const [ann, owner] = [server.uin("ann"), server.uin("boris")];
  // The only conference would open by itself.
  const team = addConference(store, { name: "Team", owner, members: [ann] });
  server.say("boris", team.id, "word");
  await page.login(server, "ann");
  // Without this mark, the next login would count new messages as read.
  const received = () => marksOf(store, team.id, ann)?.got;
  await page.until(() => received() === 1, received);
  for (const IDMsgRead of [0, -1]) {
    const { id } = addConference(store, { name: "New", owner, members: [ann] });
    const marks = () => marksOf(store, id, ann);
    for (let index = 1; index <= 5; index++) server.say("boris", id, "word");
    server.push("ann", CMD.sc_join_txt_channel, { UID: id, State: 0, ConvID: 5, IDMsgGot: 3, IDMsgRead });
    // Without this mark, the next login would count messages 4 and 5 as read.
    await page.until(() => marks()?.read === 3, marks);
    for (const index of [6, 7]) {
      server.say("boris", id, "word");
      await page.until(() => marks()?.got === index, marks);
    }
    assert.equal(marks()?.read, 3);
  }
});

test("informs both sides what the other has received and read", async () => {
  await using server = await startServer();
  const [ann, uin] = [server.uin("ann"), server.uin("boris")];
  const boris = await LineClient.login(server, "boris");
  const writes = (Msg: string) => boris.send(CMD.cs_private_msg, { UIN: ann, Msg, MsgType: 1 });
  const hears = async (code: typeof CMD.sc_private_read_notify | typeof CMD.sc_private_got_notify, id: number) => {
    while ((await boris.next(code)).ID !== id);
  };
  await page.login(server, "ann");
  // The profile of a new partner is fetched while more messages arrive.
  for (const text of ["hello", "are you there?", "well"]) writes(text);
  for (const id of [1, 3]) await hears(CMD.sc_private_got_notify, id);
  const dialog = () => dialogWith(uin);
  assert.deepEqual([dialog()?.IDMsgRead, dialog()?.IDMsgLast, dialog()?.DisplayName], [0, 3, "Борис Левченко"]);
  assert.deepEqual(page.frames.get(`UIN-${uin}`), [1, 2, 3]);

  root.$broadcast("OpenPrivate", [uin]);
  await hears(CMD.sc_private_read_notify, 3);
  ovConst.isWindowFocused = false;
  writes("look!");
  await hears(CMD.sc_private_got_notify, 4);
  assert.equal(dialog()?.IDMsgRead, 3);
  ovConst.isWindowFocused = true;
  root.$broadcast("on_mainWindowFocused");
  await hears(CMD.sc_private_read_notify, 4);
  root.$broadcast("setChatViewAndTools", [{ frame: "Settings" }]);
  writes("where are you?");
  await hears(CMD.sc_private_got_notify, 5);
  assert.equal(dialog()?.IDMsgRead, 4, "behind a page nothing is read");
  root.$broadcast("setChatViewAndTools", [{}]);
  await hears(CMD.sc_private_read_notify, 5);

  const answer = async (Msg: string) => {
    root.SendCMDToServer([CMD.cs_private_msg, ovConst.SessionID, JSON.stringify({ UIN: uin, Msg, MsgType: 1 })]);
    while ((await boris.next(CMD.sc_private)).Msg !== Msg);
  };
  await answer("yes");
  boris.send(CMD.cs_private_msg_read, { UIN: ann, ID: 6 });
  const marks = () => root.$broadcast("getMyMessagesState", [uin]);
  await page.until(() => marks()?.IDMyMsgRead === 6, marks);

  // A file arrives after its sender has opened another page.
  root.$broadcast("setChatViewAndTools", [{ frame: "Settings" }]);
  writes("what is it?");
  await hears(CMD.sc_private_got_notify, 7);
  await answer("a file");
  await page.until(() => dialog()?.IDMsgLast === 8, dialog);
  assert.equal(dialog()?.IDMsgRead, 6, "sending reads nothing");
  root.$broadcast("setChatViewAndTools", [{}]);
  await hears(CMD.sc_private_read_notify, 8);

  // Sending a message doesn't mark earlier ones as read, either.
  root.$broadcast("removeDialogFromList", [uin]);
  server.say("ann", "boris", "from another client");
  writes("hello again");
  await page.until(() => dialog()?.IDMsgLast === 10, dialog);
  assert.deepEqual(marks(), { IDMyMsgGot: 0, IDMyMsgRead: 0 });
  await boris.close();
});

test("keeps messages unread that hadn't loaded when the user left", async () => {
  await using server = await startServer();
  const [ann, uin] = [server.uin("ann"), server.uin("boris")];
  server.say("boris", "ann", "hello");
  await page.login(server, "ann");
  // Messages that the server failed to deliver aren't read, either.
  const asked = server.lose(CMD.cs_sync_private_history_last);
  await openPrivate(uin);
  await asked;
  const failed = page.event("syncHistoryDone");
  server.hub.tell([ann], CMD.sc_sync_private_history, {});
  await failed;
  assert.equal(dialogWith(uin)?.IDMsgRead, 0);
  const { promise, resolve } = Promise.withResolvers<void>();
  server.delay(CMD.cs_sync_private_history_last, () => promise);
  root.$broadcast("OpenPrivate", [uin]);
  // A message that arrives meanwhile is shown before the rest of the history.
  server.say("boris", "ann", "are you there?");
  await page.until(() => page.shown.at(-1)?.Idx === 2);
  root.SetPrivate(-1);
  const counted = page.event("updateCounter");
  resolve();
  await counted;
  assert.equal(dialogWith(uin)?.IDMsgRead, 0);
  // The user answers before the server knows that they have read the message. Their own message doesn't count as
  // unread.
  server.delay(CMD.cs_private_msg_read, 100);
  root.$broadcast("OpenPrivate", [uin]);
  root.SendCMDToServer([CMD.cs_private_msg, ovConst.SessionID, JSON.stringify({ UIN: uin, Msg: "yes", MsgType: 1 })]);
  const marks = () => marksOf(server.hub.store, privateDialog(server.hub.store, ann, uin).id, ann);
  await page.until(() => marks()?.read === 3, marks);
  // If the server's read marks end before the user's own messages, the client doesn't report them again and again.
  const olena = server.uin("olena");
  server.say("ann", "olena", "And you?");
  await page.until(() => dialogWith(olena)?.IDMsgRead === 1, partners);
  const before = page.sent.length;
  for (const UIN of [uin, olena, uin, olena]) root.$broadcast("on_private_read_notify", [{ UIN, ID: 0, iRead: true }]);
  assert.deepEqual(page.sent.slice(before), [`${CMD.cs_private_msg_read} ${olena} 1`]);
});

test("shows the first message of a new partner when the dialog opens", async (t) => {
  await using server = await startServer();
  const boris = server.uin("boris");
  await page.login(server, "ann");
  const { promise, resolve } = Promise.withResolvers<void>();
  page.directory = promise;
  const [first, second] = [page.event("OnPrivateMessage"), page.event("OnPrivateMessage")];
  for (const text of ["hello", "are you there?"]) server.say("boris", "ann", text);
  await Promise.all([first, second]);
  const frame = () => page.frames.get(`UIN-${boris}`) ?? [];
  assert.deepEqual(frame(), []);
  await openPrivate(boris);
  server.say("boris", "ann", "well");
  await page.until(() => frame().length === 3, frame);
  resolve();
  await pause(50);
  assert.deepEqual(frame(), [1, 2, 3]);

  // Dialogs that the user starts on another computer appear here, unless they have just been closed here.
  const olena = server.uin("olena");
  server.say("ann", "olena", "Good morning!");
  await page.until(() => partners().includes(olena), partners);
  const echo = page.event("OnPrivateMessage");
  root.$broadcast("removeDialogFromList", [olena]);
  server.say("ann", "olena", "Bye!");
  await echo;
  assert.deepEqual(partners(), [boris]);
  // That ends after a while, even if the computer's clock has been set back.
  const later = performance.now() + 20_000;
  t.mock.timers.enable({ apis: ["Date"], now: Date.now() - 3_600_000 });
  t.mock.method(performance, "now", () => later);
  server.say("ann", "olena", "Good evening!");
  await page.until(() => partners().includes(olena), partners);
});

test("doesn't restore a dialog that was closed on another computer", async () => {
  await using server = await startServer();
  const { store } = server.hub;
  const [ann, boris, olena] = ["ann", "boris", "olena"].map((login) => server.uin(login)) as [number, number, number];
  server.say("olena", "ann", "Hello!");
  await page.login(server, "ann");
  const { id } = privateDialog(store, ann, olena);
  await page.until(() => marksOf(store, id, ann)?.got === 1, partners);
  store.run("UPDATE members SET listed = 0 WHERE dialog = ? AND uin = ?", id, ann);
  touchDialogList(store, ann);
  server.say("boris", "ann", "Hello!");
  await page.until(() => partners().includes(boris), partners);
  await pause(600); // for the save of the dialogs
  page.end();
  root.$broadcast("clearPrivatesOnReconnect");
  await page.login(server, "ann");
  await page.until(() => partners().includes(boris), partners);
  assert.deepEqual(partners(), [boris]);

  // Nor does a dialog that was closed here while the connection was dead.
  server.say("olena", "ann", "Are you there?");
  await page.until(() => partners().includes(olena), partners);
  const swallowed = server.lose(CMD.cs_del_private_dialog);
  root.$broadcast("removeDialogFromList", [olena]);
  await swallowed;
  page.lose(server);
  await page.event("sortDialogsList");
  assert.deepEqual(partners(), [boris]);
});

test("requests a partner's profile once, until it changes", async () => {
  await using server = await startServer();
  const boris = server.uin("boris");
  for (const name of ["boris", "olena"]) server.say(name, "ann", "hello");
  const profile = async (changeId: number) => {
    const before = page.sent.length;
    const taken: UserProfile[] = [];
    root.$broadcast("getUserProfile", [boris, changeId, (profile) => void taken.push(profile)]);
    await page.until(() => taken.length > 0);
    return [
      taken[0]?.DISPLAYNAME,
      page.sent.slice(before).filter((command) => command.startsWith(CMD.cs_get_private_info)).length,
    ];
  };
  const name = "Борис Левченко";
  await page.login(server, "ann");
  const { ChangeID = 0 } = page.users.get(boris) ?? {};
  // A request without a response doesn't take the response of another one.
  server.refuse(CMD.cs_get_private_info, 412);
  const refused = page.event("shortErrorMsg");
  root.$broadcast("getUserProfile", [server.uin("olena"), 0, () => assert.fail("a refused profile came")]);
  await refused;
  assert.deepEqual(await profile(ChangeID), [name, 1]);
  assert.deepEqual(await profile(ChangeID), [name, 0]);
  root.$broadcast("clearPrivatesOnReconnect");
  await openPrivate(boris);
  assert.deepEqual(await profile(ChangeID), [name, 0], "from the host's cache");
  root.$broadcast("clearPrivatesOnReconnect");
  await openPrivate(boris);
  ovConst.UserInfo.ServID = "another server at this address";
  assert.deepEqual(await profile(ChangeID), [name, 1]);
  const photos = () => page.sent.filter((command) => command.startsWith(CMD.cs_get_uin_foto)).length;
  const before = photos();
  root.$broadcast("forgetMessages", [`UIN-${boris}`]);
  assert.deepEqual(await profile(ChangeID), [name, 0]);
  assert.equal(photos(), before + 1, "the picture of a dialog that nobody looks at isn't held");
  root.$broadcast("invalidateProfilesFields");
  assert.deepEqual(await profile(ChangeID), [name, 1]);
  root.$broadcast("setAllUsersInfo", [[{ UIN: boris, DisplayName: name, ChangeID: ChangeID + 1 }]]);
  assert.deepEqual(await profile(ChangeID + 1), [name, 1]);
});

test("opens a conference after joining it, and no other one instead", async () => {
  await using server = await startServer();
  const [ann, boris] = [server.uin("ann"), server.uin("boris")];
  const add = (name: string, members: number[] = [], password = "") =>
    addConference(server.hub.store, { name, password, owner: boris, members }).id;
  add("Everybody", [ann]);
  const [secret, other, refused] = [add("Secret", [], "word"), add("Other"), add("Refused", [], "word")];
  const opened: string[] = [];
  root.$on("selectDialog", (_event, [id]) => void opened.push(id));
  await page.login(server, "ann");
  const choose = (uid: number, password: string) => {
    noteUserAction();
    root.$broadcast("OpenConf", [uid, password]);
  };
  choose(secret, "wrong");
  const moderator = await LineClient.login(server, "boris");
  const joined = page.event("confUserList");
  moderator.send(CMD.cs_forcibly_join_to_text_channel, { UID: other, UINS: `${ann}` });
  await joined;
  const refusal = page.event("ErrorMsg");
  choose(refused, "wrong");
  await refusal;
  const broughtIn = page.event("confUserList");
  moderator.send(CMD.cs_forcibly_join_to_text_channel, { UID: refused, UINS: `${ann}` });
  await broughtIn;
  choose(secret, "word");
  await page.until(() => opened.length > 0);
  assert.deepEqual(opened, [`UID-${secret}`]);
  await moderator.close();
});

test("removes a video conference that ended during an outage", async () => {
  await using server = await startServer();
  const { store, media } = server.hub;
  const { id } = addConference(store, { name: "Team", owner: server.uin("boris"), members: [server.uin("ann")] });
  media.set(id, { kind: 2, invoker: server.uin("boris") });
  await page.login(server, "ann");
  assert.equal(root.$broadcast("getConfMediaStatus", [id])?.State, 2);
  media.delete(id);
  const news = page.event("conf_status_change");
  page.lose(server);
  await news;
  assert.equal(root.$broadcast("getConfMediaStatus", [id])?.State, 0);
});

test("uses a member's new name, and removes deleted previews", async () => {
  await using server = await startServer();
  const [ann, boris] = [server.uin("ann"), server.uin("boris")];
  const conference = addConference(server.hub.store, { name: "Team", owner: boris, members: [ann, boris] }).id;
  await page.login(server, "ann");
  root.$broadcast("OpenConf", [conference]);
  await page.until(
    () => root.$broadcast("getUserConfCount", [conference]) === 2,
    () => "members",
  );
  server.push("ann", CMD.sc_users_changeid_data, [{ UIN: boris, DisplayName: "Borys", ChangeID: 1000 }]);
  server.say("boris", conference, "word");
  await page.until(
    () => page.shown.at(-1)?.Msg === "word",
    () => page.shown,
  );
  assert.equal(page.shown.at(-1)?.Nick, "Borys");
  const shown: unknown[] = [];
  root.$on("updateConfPreview", (_event, [, { LastMsgType }]) => void shown.push(LastMsgType));
  const { ADM_DELETE_MESSAGE } = CMD.msgType;
  server.say("boris", conference, JSON.stringify({ Idx: page.shown.at(-1)?.Idx, Type: 0 }), ADM_DELETE_MESSAGE);
  await page.until(() => shown.includes(ADM_DELETE_MESSAGE));
});

test("doesn't restore entries removed from the list of earlier dialogs", async () => {
  await using server = await startServer();
  let names: string[] = [];
  root.$on("dListFillHistory", (_event, [list]) => {
    names = Object.values(list).map((dialog) => dialog.DisplayName);
  });
  await page.login(server, "ann");
  for (const name of ["boris", "olena"]) {
    const saved = page.event("dListAddOrModifyUser");
    server.say(name, "ann", "hello");
    await saved;
  }
  root.$broadcast("historyRemoveUser", [server.uin("boris")]);
  names = [];
  page.end();
  await page.login(server, "ann");
  await page.until(() => names.length > 0);
  assert.deepEqual(names, ["Олена Коваль"]);
});

test("keeps a dialog closed that was closed before the server granted it", async () => {
  await using server = await startServer();
  const boris = server.uin("boris");
  server.say("boris", "ann", "hello");
  await page.login(server, "ann");
  const rows = new Set<number>();
  const put = new AbortController();
  root.$on("addOrUpdatePrivateDialog", (_event, [{ UIN }]) => void rows.add(UIN), put);
  root.$on("removePrivateFromDialogs", (_event, [uin]) => void rows.delete(uin), put);
  server.delay(CMD.cs_private_request, 100);
  const granted = page.event("OpenPrivateRequest");
  root.$broadcast("OpenPrivate", [boris]);
  root.$broadcast("removeDialogFromList", [boris]);
  await granted;
  assert.deepEqual([...rows], []);

  const robot = (Idx: number) => server.push("ann", CMD.sc_private, { UINFrom: 0, Idx, Msg: "news", MsgType: 1 });
  for (const index of [1, 2]) {
    robot(index);
    await page.until(() => rows.has(0));
    root.$broadcast("removeDialogFromList", [0]);
    assert.deepEqual([...rows], []);
  }
  put.abort();

  // The user's own earlier messages are read with their page, like all others.
  const asked = server.lose(CMD.cs_sync_private_history_last);
  void server
    .lose(CMD.cs_private_request)
    .then(() => server.push("ann", CMD.sc_grant_private_access, { UIN: 0, IDMsgLast: 3 }));
  root.$broadcast("OpenPrivate", [0]);
  await asked;
  const Data = [1, 2, 3].map((Idx) => ({ UIN: 0, Idx, Msg: "news", MsgType: 1 }));
  server.push("ann", CMD.sc_sync_private_history, { UINWith: 0, Data });
  await page.until(
    () => dialogWith(0)?.IDMsgRead === 3,
    () => dialogWith(0),
  );
});

test("says that the right to open dialogs is missing, until it is granted", async () => {
  await using server = await startServer();
  await page.login(server, "ann");
  const boris = server.uin("boris");
  server.deny("ann", CMD.RS.QPrivateOpen);
  await page.until(() => !ovConst.MyRightsSet[CMD.RS.QPrivateOpen - 1]);
  for (let times = 0; times < 2; times++) {
    const refused = page.event("serverRefused");
    root.$broadcast("OpenPrivate", [boris]);
    await refused;
  }
  server.deny("ann");
  const granted = page.event("OpenPrivateRequest");
  root.$broadcast("OpenPrivate", [boris]);
  await granted;
});

const codes = [
  CMD.cs_get_fresh_users_data,
  CMD.cs_login_done,
  CMD.cs_get_private_dialogs,
  CMD.cs_private_request,
  CMD.cs_sync_private_history_last,
  CMD.cs_sync_private_history,
  CMD.cs_sync_conf_history,
];
for (const code of codes) {
  test(`loses and doubles nothing if the connection breaks at ${nameOf(code)}`, async () => {
    await using server = await startServer();
    const [ann, boris] = [server.uin("ann"), server.uin("boris")];
    const conference = addConference(server.hub.store, { name: "Team", owner: boris, members: [ann] }).id;
    const talk = (count: number) =>
      Promise.all([server.flood("boris", "ann", 400, count), server.flood("boris", conference, 400, count)]);
    await talk(60);
    const frames = () => [page.frames.get(`UID-${conference}`) ?? [], page.frames.get(`UIN-${boris}`) ?? []];
    const open = () => {
      root.$broadcast("OpenConf", [conference]);
      root.$broadcast("OpenPrivate", [boris]);
    };
    await page.login(server, "ann");
    open();
    const talking = talk(100);
    await pause(60);
    server.delay(code, 60, 2);
    page.lose(server);
    root.$broadcast("getHistoryMsgRange", [boris, "UIN"]);
    await page.event("sortDialogsList");
    open();
    await pause(30);
    page.lose(server);
    await page.event("sortDialogsList");
    open();
    await talking;
    await page.until(() => frames().every((frame) => frame.at(-1) === 160), frames);
    for (const frame of frames()) assert.deepEqual(frame, range(frame[0] ?? 0, 160));
  });
}

function nameOf(code: string): string | undefined {
  return Object.entries(CMD).find(([, value]) => value === code)?.[0];
}
