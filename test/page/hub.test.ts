import assert from "node:assert/strict";
import { after, beforeEach, test } from "node:test";
import type { HostBridge } from "../../core/client/modules/cmd/bridge.ts";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { CtrlServersManager } from "../../core/client/modules/controllers/ctrlServersManager.ts";
import { OvConnect } from "../../core/client/modules/controllers/ovConnect.ts";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { type EventName, ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import { createCommandGateway } from "../../core/client/source/components/main/commandGateway.ts";
import { keepAlive } from "../../core/client/source/components/main/keepAlive.ts";
import { rightsHooks } from "../../core/client/source/components/main/rightsHooks.ts";
import { userSearch } from "../../core/client/source/components/search/findUsers.ts";
import { OvCmdParser } from "../../core/client/source/service/ovCmdParser/index.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";
import { serverMessages } from "../../core/client/source/service/serverMessages/index.ts";
import { session } from "../../core/client/source/service/session.ts";
import { atOnce } from "./atOnce.ts";

const { root } = ovComponents;
const listeners: Record<string, (message: unknown) => void> = {};
/** What the page sent, by channel: texts to the server, arrays to the host. */
let sent: unknown[] = [];
/** Every event that the page raised, with its arguments. */
let events: [name: string, ...args: unknown[]][] = [];

globalThis.orvaneHost = {
  send: (_channel: string, message: unknown) => void sent.push(message),
  on: (channel: string, listener: (message: never) => void) => {
    listeners[channel] = listener as (message: unknown) => void;
  },
  fixZoom() {},
} as unknown as HostBridge;

// No field has the focus.
globalThis.document = {
  activeElement: null,
  body: { children: [] },
  getElementById: () => null,
  querySelector: () => null,
  hasFocus: () => true,
  querySelectorAll: () => [],
} as unknown as Document;
globalThis.getSelection = () => null;

const connect = new OvConnect(root);
const hub = new OvCmdParser(connect, root, { pace: atOnce });
Object.assign(root, createCommandGateway(root, hub), rightsHooks(), {
  ErrorActions: {},
  HostErrors: {},
  visibleFrame: () => "ChatFrame",
  UNIT: { ctrlServersManager: new CtrlServersManager(root) },
});
const stopReconnect = keepAlive(root, { connect, hub });
root.$broadcast("prepareHost");

const broadcast = root.$broadcast.bind(root) as (name: string, args?: unknown[]) => unknown;
root.$broadcast = ((name: EventName, args: unknown[] = []) => {
  events.push([name, ...args]);
  return broadcast(name, args);
}) as typeof root.$broadcast;

/** Delivers a command of the server. */
const push = (code: string, data: unknown = {}) => listeners.sc_CMD?.({ [code]: data });
/** Delivers the host's response to a text. */
const answer = (...fields: string[]) => listeners.scPostParser?.(fields.join("\r"));
const raised = (name: string) => events.filter(([event]) => event === name).map(([, ...args]) => args);

beforeEach(() => {
  session.change("out");
  stopReconnect();
  root.loginFormHidden = false;
  Object.assign(ovConst.LoginInfo, { login: "ann", pwd: "", servPwd: "", rm: false });
  sent = [];
  events = [];
});
after(() => {
  session.change("out");
  stopReconnect();
});

test("doesn't call a removed handler, not even in the same broadcast", () => {
  const call = new AbortController();
  const heard: string[] = [];
  root.$on("showUserGeoposition", () => call.abort(), { signal: call.signal });
  root.$on("showUserGeoposition", () => void heard.push("ghost"), { signal: call.signal });
  assert.equal(root.$isAnswered("showUserGeoposition"), true);
  root.$broadcast("showUserGeoposition");
  root.$on("showUserGeoposition", () => void heard.push("late"), { signal: call.signal });
  assert.equal(root.$isAnswered("showUserGeoposition"), false);
  root.$broadcast("showUserGeoposition");
  assert.deepEqual(heard, []);
});

test("handles commands and responses in order, also after a failure", () => {
  const order: unknown[] = [];
  let isBroken = true;
  root.registerRightsCheck("setRightsBroken", () => {
    if (isBroken) throw new Error("broken");
  });
  root.$on("changeUserState", (_event, [{ State }]) => {
    order.push(State);
    if (State !== 1) return;
    push(CMD.sc_user_state, { State: 2 });
    push(CMD.sc_get_all_rights);
    push(CMD.sc_bbs_body, '[{"ID":3}]');
    push(CMD.sc_user_state, { State: 4 });
    order.push("end of 1");
  });
  root.SendCMDToServer([CMD.cs_get_bbs, "S", ([notice]) => order.push(notice?.ID)]);
  push(CMD.sc_user_state, { State: 1 });
  assert.deepEqual(order, [1, "end of 1", 2, 3, 4]);
  isBroken = false;
});

test("passes responses to callbacks in order, only within their session", () => {
  const got: unknown[] = [];
  const ask = (name: string) =>
    root.SendCMDToServer([CMD.cs_get_bbs, "S", true, ([notice]) => got.push([name, notice?.ID])]);
  ask("first");
  ask("second");
  assert.deepEqual(sent, ["0009\rS\rtrue", "0009\rS\rtrue"]);
  push(CMD.sc_bbs_body, [{ ID: "1" }]);

  session.change("open", "S");
  session.change("lost");
  ask("lost");
  session.change("login", "S2");
  push(CMD.sc_login, { UIN: 12 });
  ask("third");
  push(CMD.sc_bbs_body, [{ ID: "2" }]);
  assert.deepEqual(got, [
    ["first", 1],
    ["third", 2],
  ]);
});

test("gives a refused request none of the later responses", (t) => {
  const begin = performance.now();
  const photos: string[] = [];
  const ask = (name: string) =>
    root.SendCMDToServer([CMD.cs_get_uin_foto, "s", 12, ({ Foto }) => void photos.push(`${name}: ${Foto}`)]);
  ask("refused");
  push(CMD.sc_error, { ErrNum: 279 });
  t.mock.method(performance, "now", () => begin + 16_000);
  ask("next");
  push(CMD.sc_user_foto, { CRC32: 1, Foto: "face" });
  assert.deepEqual(photos, ["next: face"]);
});

test("assigns photos to their people, also if one is lost or slow", () => {
  for (const [happens, faces] of [
    ["ask pong ask answer pong ask answer pong", "2: a, 3: b"],
    ["ask ask pong pong answer answer", "1: a, 2: b"],
    ["ask pong answer ask answer pong", "1: a, 2: b"],
  ] as const) {
    hub.forgetServerRequests();
    const seen: string[] = [];
    let asked = 0;
    let answered = 0;
    const steps = {
      ask() {
        const card = ++asked;
        root.SendCMDToServer([CMD.cs_get_uin_foto, "S", card, ({ Foto }) => void seen.push(`${card}: ${Foto}`)]);
      },
      answer: () => push(CMD.sc_user_foto, { Foto: "ab"[answered++] }),
      pong: () => push(CMD.sc_pong),
    };
    for (const step of happens.split(" ")) steps[step as keyof typeof steps]();
    assert.equal(seen.join(", "), faces);
  }
});

test("passes a response that names its file to that file's last request", () => {
  const answers: string[] = [];
  const ask = (name: string, echo: string) => {
    const take = Object.assign(({ Hash }: { Hash: string }) => void answers.push(`${name}: ${Hash}`), { echo });
    root.SendCMDToServer([CMD.cs_is_file_exists, "S", echo, take]);
  };
  ask("lost", "a1");
  ask("other", "b2");
  ask("again", "a1");
  for (const Hash of ["b2", "a1"]) push(CMD.sc_file_exists, { Hash });
  assert.deepEqual(answers, ["other: b2", "again: a1"]);
});

test("shows only the length of secret commands in the traffic view", () => {
  root.$broadcast("traffic_view", [ovConst.traffic_type.all]);
  root.SendCMDToServer([CMD.cs_join_txt_channel, "S", 5, "secret"]);
  root.SendCMDToServer([CMD.cs_set_state, "S", 1]);
  push(CMD.sc_media_call_accept, { TURNPort: 9, Credential: '"key"' });
  root.$broadcast("traffic_view", [ovConst.traffic_type.off]);
  assert.deepEqual(raised("traffic_log"), [
    [false, "0018 (10)"],
    [false, "0043S\r1"],
    [true, `${CMD.sc_media_call_accept}[{"TURNPort":9,"Credential":"<hidden>"}]`],
  ]);
});

/** Opens the local database; the login waits for it. */
let opened: () => void;
root.$on("initDB", (_event, [, done]) => {
  opened = done;
  return true;
});

let logins = 0;
const loginSteps = [
  () => answer(CMD.Login, `S${++logins}`, "", ""),
  () => push(CMD.sc_login, { UIN: "12", Nick: "Ann", State: "1", UsersID: 5, ServID: "srv", MaxUploadFileSize: "10" }),
  () => push(CMD.sc_get_all_rights, { RightsSet: "0110" }),
  () => opened(),
  () => push(CMD.sc_users_changeid_data, [{ UIN: 7, DisplayName: "Bob", ChangeID: 5 }]),
];

test("runs a login from the host's response to the rights and the users", () => {
  root.SendCMDToServer([ovConst.lockInterface, CMD.Login, "home\\ann", "pwd", "", false]);
  const login = JSON.parse(String(sent[0]).slice("login\r".length));
  assert.deepEqual([login.UIN, login.Pass, login.Style, "SessionID" in login], ["home/ann", "pwd", "1", false]);
  for (const step of loginSteps) step();
  assert.equal(ovConst.LoggedIn, true);
  assert.deepEqual(ovConst.MyRightsSet, [false, true, true, false]);
  assert.equal(ovConst.UserInfo.UIN, 12);
  assert.equal(ovConst.UserInfo.MaxUploadFileSize, 10_485_760);
  assert.equal(raised("showChatWrapper").length, 1);
  assert.deepEqual(raised("setAllUsersInfo").at(-1), [[{ UIN: 7, DisplayName: "Bob", ChangeID: 5 }], true]);
  // Her state changes from away to online.
  assert.deepEqual(sent.slice(1), ["01F3\rS1\r0", "01F4\rS1", "0043\rS1\r0"]);
});

test("finishes a login without the directory, and accepts that late", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  root.SendCMDToServer([CMD.Login, "ann", "pwd", "", false]);
  for (const step of loginSteps.slice(0, -1)) step();
  assert.equal(ovConst.LoggedIn, false);
  t.mock.timers.tick(15_000);
  assert.equal(ovConst.LoggedIn, true);
  loginSteps.at(-1)?.();
  assert.equal(raised("setAllUsersInfo").length, 2);
  assert.equal(raised("loadUserStatuses").length, 1);
});

test("drops the pending steps of a lost login", () => {
  for (let count = 1; count <= loginSteps.length; count++) {
    root.loginFormHidden = false;
    root.SendCMDToServer([ovConst.lockInterface, CMD.Login, "ann", "pwd", "", false]);
    for (const step of loginSteps.slice(0, count)) step();
    answer(CMD.Ping, '{"9999":{}}');
    sent = [];
    opened?.();
    push(CMD.sc_users_changeid_data, []);
    push(CMD.sc_login_finish);
    assert.deepEqual(sent, []);
    assert.equal(ovConst.LoggedIn, false);
  }
});

test("shows why a reconnect can't succeed, also in a hidden window", (t) => {
  const reload = t.mock.fn();
  Object.assign(globalThis, { location: { reload } });
  root.ErrorActions[CMD.Errors.WrongPassword] = () => {
    root.loginFormHidden = false;
    return undefined;
  };
  root.loginFormHidden = true;
  session.change("lost");
  session.change("login", "S");
  ovConst.mainWindowSate.visible = false;
  push(CMD.sc_error, { ErrNum: CMD.Errors.WrongPassword, Params: [] });
  ovConst.mainWindowSate.visible = true;
  assert.ok(sent.some((message) => Array.isArray(message) && message[0] === CMD.ce_show_on_top));
  assert.equal(raised("hideAllErrors").length, 1);
  const boxes = raised("ErrorMsg") as [code: number, text: string, params: unknown, closed: () => void][];
  assert.deepEqual(
    boxes.map(([code]) => code),
    [CMD.Errors.WrongPassword],
  );
  boxes[0]?.[3]();
  assert.equal(reload.mock.callCount(), 1);
});

test("forgets an automatic login if it is refused, not if the network fails", () => {
  for (const [number, forgotten] of [
    [CMD.Errors.NetworkError, false],
    [15, true],
  ] as const) {
    root.loginFormHidden = true;
    session.change("login", "S");
    push(CMD.sc_error, { ErrNum: number, Params: [""] });
    const [, , , closed] = raised("ErrorMsg").at(-1) as [unknown, unknown, unknown, () => void];
    closed();
    assert.equal(
      sent.some((message) => Array.isArray(message) && message[0] === CMD.ce_save_autoconnect_server),
      forgotten,
    );
  }
});

test("opens the created conference, not one the user is added to meanwhile", () => {
  const made: (number | undefined)[] = [];
  const take = Object.assign(({ UID }: { UID?: number }) => void made.push(UID), { confName: "Mine " });
  root.SendCMDToServer([CMD.cs_create_txt_channel, "S", "Mine ", "", "", 1, "", take]);
  push(CMD.sc_join_txt_channel, { UID: 5, ConfName: "Other" });
  push(CMD.sc_join_txt_channel, { UID: 6, ConfName: "Mine" });
  assert.deepEqual(made, [6]);
});

test("logs in despite a failed update or a refused side request", () => {
  const accessDenied = 279;
  for (const phase of ["out", "lost"] as const) {
    session.change(phase);
    root.loginFormHidden = true;
    root.SendCMDToServer([CMD.Login, "ann", "pwd", "", false]);
    loginSteps[0]?.();
    push(CMD.sc_error, { ErrNum: 147, Params: [] });
    assert.deepEqual(raised("ErrorMsg"), []);
    loginSteps[1]?.();
    push(CMD.sc_error, { ErrNum: accessDenied, Params: [] });
    for (const step of loginSteps.slice(2, -1)) step();
    // Nor does the refused list of people.
    push(CMD.sc_error, { ErrNum: accessDenied, Params: [] });
    assert.equal(ovConst.LoggedIn, true);
    assert.deepEqual(raised("showLogin"), []);
    session.change("out");
    events = [];
  }
});

test("keeps the session if a new password or nickname is refused", () => {
  root.SendCMDToServer([CMD.Login, "ann", "pwd", "", false]);
  for (const step of loginSteps) step();
  root.SendCMDToServer([CMD.cs_set_account_password, "S", "old", "new", () => assert.fail("nothing was changed")]);
  push(CMD.sc_error, { ErrNum: CMD.Errors.WrongPassword });
  root.SendCMDToServer([CMD.cs_set_uin_info, "S", "{}", () => assert.fail("nothing was changed")]);
  push(CMD.sc_error, { ErrNum: 21 });
  assert.equal(ovConst.LoggedIn, true);
  assert.equal(raised("ErrorMsg").length, 2);
  // The client knows which requests were refused, so the others stay valid.
  assert.deepEqual(raised("serverRefused"), []);
});

test("closes the connection of a failed session, and clears its data", (t) => {
  const reload = t.mock.fn();
  Object.assign(globalThis, { location: { reload } });
  root.SendCMDToServer([CMD.Login, "ann", "pwd", "", false]);
  for (const step of loginSteps) step();
  push(CMD.sc_error, { ErrNum: 15, Params: ["12"] });
  assert.equal(ovConst.LoggedIn, false);
  assert.deepEqual(sent.at(-1), [CMD.ce_drop_connect]);
  const [, , , closed] = raised("ErrorMsg")[0] as [unknown, unknown, unknown, () => void];
  closed();
  assert.equal(reload.mock.callCount(), 1);
});

test("waits for the directory if the server finishes the login early", () => {
  root.SendCMDToServer([CMD.Login, "ann", "pwd", "", false]);
  for (const step of loginSteps.slice(0, 3)) step();
  push(CMD.sc_login_finish, { RobotNick: "Verla", CID: 3 });
  assert.deepEqual(raised("hidelockInterface"), []);
  for (const step of loginSteps.slice(3)) step();
  assert.equal(root.LoginIsFinished, true);
  assert.deepEqual(raised("hidelockInterface"), [["all"]]);
});

test("repeats the last request of each view after a reconnect", () => {
  const ask = (code: typeof CMD.cs_find_users | typeof CMD.cs_get_bbs, what: string) =>
    root.SendCMDToServer([code, ovConst.SessionID, what, () => {}]);
  const logIn = () => {
    sent = [];
    root.SendCMDToServer([CMD.Login, "ann", "pwd", "", false]);
    for (const step of loginSteps) step();
    push(CMD.sc_login_finish);
    root.loginFormHidden = true;
    return sent.filter((text) => /business|ob$/.test(String(text)));
  };
  logIn();
  ask(CMD.cs_get_bbs, "own business");
  for (const name of ["Rob", "Bob"]) ask(CMD.cs_find_users, name);
  answer(CMD.Ping, '{"9999":{}}');
  assert.deepEqual(logIn(), [`${CMD.cs_find_users}\r${ovConst.SessionID}\rBob`]);
  // The request itself may be what breaks the connection.
  answer(CMD.Ping, '{"9999":{}}');
  assert.deepEqual(logIn(), []);
});

test("gives each answer to its own search, even if others are lost", () => {
  const search = userSearch(root, 15, () => true);
  const names = ["Ann", "Boris", "Chloe", "Dora", "Emil", "Felix", "Greta"];
  for (const { answered = names, hasFields = true, isReconnect = false } of [
    { answered: ["Greta"] },
    {},
    { hasFields: false },
    // The hub has repeated the last search before the user typed the next name.
    { answered: ["Felix", "Greta"], isReconnect: true },
  ]) {
    hub.forgetServerRequests();
    sent = [];
    const found: unknown[] = [];
    for (const name of names) {
      if (isReconnect && name === "Greta") session.change("open", "next session");
      search(name, ([person]) => found.push(person?.DISPLAYNAME));
    }
    const requests = sent.map((line) => String(line).split("\r"));
    for (const DISPLAYNAME of answered) {
      const Fields = hasFields && requests.find((request) => request.includes(DISPLAYNAME))?.at(-2);
      push(CMD.sc_find_users_list, { 7: { DISPLAYNAME }, Fields });
    }
    assert.deepEqual(found, ["Greta"]);
  }
});

test("reads a server record whatever its fields contain", () => {
  const values = [null, undefined, "", "x", "{", -1, 1e15, true, [], [null], {}];
  const get = (value: unknown) => (_: object, name: string | symbol) => (typeof name === "string" ? value : undefined);
  const records = values.map((value) => new Proxy({}, { get: get(value) }));
  for (const [code, read] of Object.entries(serverMessages)) {
    for (const data of [...values, ...records, records]) assert.doesNotThrow(() => read(data), code);
  }
});

test("reads all time formats of the search", () => {
  const wire = "05.03.2026.09.11.12.000";
  for (const DateUTC of [wire, "2026-03-05T09:11:12Z", "2026-03-05 09:11:12", "2026-03-05T11:11:12.0000001+02:00"]) {
    const { Items } = serverMessages[CMD.sc_search_history]({ Items: [{ DateUTC }] });
    assert.equal(Items[0]?.DateUTC, wire);
  }
});
