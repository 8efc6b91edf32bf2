/**
 * What each event leads to in each phase of a session. The command hub is real; host, server and login form are
 * simulated.
 */
import assert from "node:assert/strict";
import { mock, test } from "node:test";
import type { HostBridge } from "../../core/client/modules/cmd/bridge.ts";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { CtrlServersManager } from "../../core/client/modules/controllers/ctrlServersManager.ts";
import { OvConnect } from "../../core/client/modules/controllers/ovConnect.ts";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../core/client/modules/ovtools/ovService/ovServices.ts";
import { createCommandGateway } from "../../core/client/source/components/main/commandGateway.ts";
import { keepAlive, repeatLogin } from "../../core/client/source/components/main/keepAlive.ts";
import { rightsHooks } from "../../core/client/source/components/main/rightsHooks.ts";
import { OvCmdParser } from "../../core/client/source/service/ovCmdParser/index.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";
import { session } from "../../core/client/source/service/session.ts";
import { atOnce } from "./atOnce.ts";

/**
 * "again": the client logs in again by itself. "box": an error is shown, and after the comma stands what follows when
 * the user has closed it. "by hand": the next start doesn't log in by itself.
 */
const table = `
phase           | line gone  | 224 network | 279 denied   | 3, 21, 23, 24, 44, 60 | 4, 14, 15, 71, 79-82, 92 | 17, 209      | sleep      | cancel        | update
form            | stays      | stays       | stays        | stays                 | stays                    | stays        | stays      | -             | -
registering     | box, form  | box, form   | box, form    | box, form             | box, form                | box, form    | box, form  | form          | waits
registered      | again      | again       | again        | again                 | again                    | again        | again      | -             | -
typed           | box, form  | box, form   | box, form    | box, form             | box, form                | box, form    | box, form  | form          | waits
remembered      | again      | again       | box, form    | box, form             | box, form                | box, form    | again      | anew, by hand | waits
accepted        | box, anew  | box, anew   | box, stays   | box, anew             | box, anew                | box, stays   | box, anew  | anew, by hand | -
accepted, rem.  | again      | again       | box, stays   | box, anew             | box, anew                | box, stays   | again      | anew, by hand | -
loaded          | again      | stays       | box, stays   | box, anew             | box, anew                | box, stays   | again      | anew, by hand | -
open            | again      | stays       | box, stays   | box, anew             | box, anew                | box, stays   | again      | -             | -
lost            | again      | again       | again        | again                 | again                    | again        | again      | -             | -
asleep          | stays      | stays       | stays        | stays                 | stays                    | stays        | again      | -             | -
coming back     | again      | again       | again        | again                 | box, anew                | box, anew    | again      | -             | waits
accepted again  | again      | again       | box, stays   | box, anew             | box, anew                | box, stays   | again      | -             | -
loaded again    | again      | stays       | box, stays   | box, anew             | box, anew                | box, stays   | again      | -             | -
ended           | stays      | stays       | stays        | stays                 | stays                    | stays        | stays      | -             | -
refused         | stays      | stays       | stays        | stays                 | stays                    | stays        | stays      | -             | -
leaving         | stays      | stays       | stays        | stays                 | stays                    | stays        | stays      | -             | -
`;

const { root } = ovComponents;
const listeners: Record<string, (message: unknown) => void> = {};
const stored = new Map<string, string>();
let sent: string[] = [];
let boxes: { code: unknown; closed?: (() => void) | undefined }[] = [];
let reloads = 0;
let hasScreen = false;
let cancel: (() => void) | undefined;
let openDatabase = () => {};

mock.timers.enable({ apis: ["setTimeout", "setInterval"] });
const tick = (ms: number) => mock.timers.tick(ms);

Object.assign(globalThis, {
  orvaneHost: {
    send: (_channel: string, message: unknown) => void sent.push(String(message)),
    on: (channel: string, listener: (message: never) => void) => {
      listeners[channel] = listener as (message: unknown) => void;
    },
    fixZoom() {},
  } as unknown as HostBridge,
  document: { activeElement: null, hasFocus: () => true, querySelector: () => null, querySelectorAll: () => [] },
  getSelection: () => null,
  location: { reload: () => reloads++ },
  localStorage: {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  },
});

const connect = new OvConnect(root);
const hub = new OvCmdParser(connect, root, { pace: atOnce });
const showForm = () => {
  hasScreen = true;
  root.loginFormHidden = false;
  return undefined;
};
Object.assign(root, createCommandGateway(root, hub), rightsHooks(), {
  ErrorActions: { 14: showForm, 17: showForm, 80: showForm, 81: showForm },
  HostErrors: {},
  visibleFrame: () => "ChatFrame",
  UNIT: { ctrlServersManager: new CtrlServersManager(root) },
});
const stopReconnect = keepAlive(root, { connect, hub });
root.$broadcast("prepareHost");
root.$on("showLogin", (_event, [lang]) => {
  if (hasScreen || lang === undefined) return void showForm();
  root.loginFormHidden = true;
  setTimeout(repeatLogin, 10, root);
});
root.$on("hideLogin", () => {
  root.loginFormHidden = true;
});
root.$on("ErrorMsg", (_event, [code, , , closed]) => void boxes.push({ code, closed }));
root.$on("hideAllErrors", () => {
  boxes = [];
});
root.$on("lockInterface", (_event, [, onCancel]) => {
  cancel = onCancel;
});
root.$on("initDB", (_event, [, done]) => {
  openDatabase = done;
  return true;
});

const push = (code: string, data: unknown = {}) => listeners.sc_CMD?.({ [code]: data });
const hear = (code: string, data: unknown = {}) => listeners.ec_CMD?.([code, data]);
const answer = (...fields: string[]) => listeners.scPostParser?.(fields.join("\r"));
const drop = () => answer(CMD.Ping, '{"9999":{}}');
const refuse = (number: number) => push(CMD.sc_error, { ErrNum: number, Params: [""] });
const fallAsleep = () => {
  hear(CMD.ec_system_suspend);
  hear(CMD.ec_drop_connect);
};

const steps = {
  register() {
    root.SendCMDToServer([ovConst.lockInterface, CMD.Register, "ann", "ann", "", false, "ann@office.lan", 0]);
    answer(CMD.Register, "S0");
  },
  registered: () => push(CMD.sc_registered, { UIN: 12 }),
  type() {
    root.SendCMDToServer([ovConst.lockInterface, CMD.Login, "ann", "ann", "", false]);
    answer(CMD.Login, "S1");
  },
  remember() {
    hasScreen = false;
    root.$broadcast("showLogin", ["en"]);
    tick(10);
    answer(CMD.Login, "S1");
  },
  accept: () => push(CMD.sc_login, { UIN: 12, UsersID: 5, ServID: "srv" }),
  load() {
    openDatabase();
    push(CMD.sc_users_changeid_data, []);
  },
  finish: () => push(CMD.sc_login_finish),
  lose: drop,
  sleep: fallAsleep,
  comeBack() {
    tick(10_000);
    answer(CMD.Login, "S2");
  },
  block: () => refuse(15),
  quit: () => root.SendCMDToServer([CMD.cs_quit, ovConst.SessionID]),
};
const login = ["type", "accept", "load", "finish"] as const;
const phases: Record<string, readonly (keyof typeof steps)[]> = {
  form: [],
  registering: ["register"],
  registered: ["register", "registered"],
  typed: ["type"],
  remembered: ["remember"],
  accepted: ["type", "accept"],
  "accepted, rem.": ["remember", "accept"],
  loaded: ["type", "accept", "load"],
  open: login,
  lost: [...login, "lose"],
  asleep: [...login, "sleep"],
  "coming back": [...login, "lose", "comeBack"],
  "accepted again": [...login, "lose", "comeBack", "accept"],
  "loaded again": [...login, "lose", "comeBack", "accept", "load"],
  ended: [...login, "block"],
  refused: ["remember", "block"],
  leaving: [...login, "quit"],
};

const refusals = (...numbers: number[]) => numbers.map((number) => () => refuse(number));
const events: Record<string, (() => void)[]> = {
  "line gone": [drop],
  "224 network": refusals(CMD.Errors.NetworkError),
  "279 denied": refusals(279),
  "3, 21, 23, 24, 44, 60": refusals(3, 21, 23, 24, 44, 60),
  "4, 14, 15, 71, 79-82, 92": refusals(4, 14, 15, 71, 79, 80, 81, 82, 92),
  "17, 209": refusals(17, 209),
  sleep: [
    () => {
      fallAsleep();
      tick(60_000);
      hear(CMD.ec_system_resume);
    },
  ],
  cancel: [() => cancel?.()],
  // The server closes the connection while the update is downloaded.
  update: [
    () => {
      hear(CMD.ec_download_update);
      drop();
    },
  ],
};

/** Returns what the event leads to in this phase, in the words of the table. */
function outcome(phase: string, happen: () => void): string {
  stopReconnect();
  session.change("out");
  hear(CMD.ec_system_resume);
  Object.assign(ovConst.LoginInfo, { login: "ann", pwd: "ann", servPwd: "", rm: false });
  stored.clear();
  showForm();
  for (const step of phases[phase] ?? []) steps[step]();
  const { id } = session;
  sent = [];
  boxes = [];
  reloads = 0;
  happen();
  tick(11_000);
  const error = boxes.find(({ code }) => code !== CMD.Errors.Disconnected);
  const words = error ? ["box"] : [];
  if (sent.some((text) => text.startsWith("login\r"))) return [...words, "again"].join(", ");
  error?.closed?.();
  if (reloads) words.push("anew");
  else if (session.id === id) words.push("stays");
  else words.push(root.loginFormHidden ? "waits" : "form");
  if (ovService.storage.get(ovConst.storageFields.AutoRld)) words.push("by hand");
  return words.join(", ");
}

const [names = [], ...rows] = table
  .trim()
  .split("\n")
  .map((line) => line.split("|").map((cell) => cell.trim()));
for (const [phase = "", ...cells] of rows) {
  test(`leads where it should for each event in the phase "${phase}"`, () => {
    const seen = cells.map((cell, column) => {
      if (cell === "-") return cell;
      const outcomes = events[names[column + 1] ?? ""]?.map((happen) => outcome(phase, happen));
      return [...new Set(outcomes)].join(" / ");
    });
    assert.deepEqual(seen, cells);
  });
}

test("keeps a new session when the error of the last login closes late", () => {
  outcome("form", steps.type);
  refuse(14);
  const [error] = boxes;
  for (const step of login) steps[step]();
  assert.ok(root.loginFormHidden);
  error?.closed?.();
  assert.ok(root.loginFormHidden);
});
