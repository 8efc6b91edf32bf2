import assert from "node:assert/strict";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { test } from "node:test";
import { gzipSync } from "node:zlib";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { localRows } from "../../core/service/session/clientCMD/local.ts";
import { buildCommand, ClientToServCMD } from "../../core/service/session/clientCMD.ts";
import { makeLoginContext } from "../../core/service/session/loginContext.ts";
import { ClientConnect } from "../../core/service/session/ovconnect.ts";
import {
  commandLine,
  convertToEntities,
  LineSplitter,
  maxLineLength,
  numberLine,
} from "../../core/service/session/wireLine.ts";
import { startServer } from "../../demo/server.ts";
import { until } from "../until.ts";
import { HostClient } from "./hostClient.ts";

test("returns whole lines wherever the stream is cut", () => {
  const lines = ["800B00{}", "", "й€😀", "a lone \n and \r inside", "80000012"];
  const stream = Buffer.from(`${lines.join("\r\n")}\r\nunfinished`);
  for (let size = 1; size <= stream.length; size++) {
    const cutter = new LineSplitter();
    const read: string[] = [];
    for (let at = 0; at < stream.length; at += size) read.push(...cutter.push(stream.subarray(at, at + size)));
    assert.deepEqual(read, lines, `in pieces of ${size}`);
  }
});

test("inserts the line's number into the first record of the payload", () => {
  const cases: [payload: string, sent: string][] = [
    ["", '{"i":7}'],
    ["{}", '{"i":7}'],
    ['{"UIN":"12"}', '{"i":7,"UIN":"12"}'],
    ['[{"A":1}]', '[{"i":7,"A":1}]'],
    ['"a {quoted} text"', '"a {quoted} text"'],
    ['["\\"{", {"A":"é€😀"}]', '["\\"{", {"i":7,"A":"\\u00e9\\u20ac\\ud83d\\ude00"}]'],
  ];
  for (const [payload, sent] of cases) {
    assert.equal(convertToEntities(numberLine(commandLine("0017", payload), 7)), commandLine("0017", sent));
  }
});

test("processes the commands after an invalid line", async (t) => {
  const server = await startServer();
  t.after(() => server.close());
  const page = new HostClient(t);
  page.login({ UIN: "ann", Port: server.port });
  await page.next(CMD.sc_login);

  const line = (code: string, flags: string, payload: string) => `\u0017\u0006${code}${flags}${payload}\r\n`;
  const packed = gzipSync('{"Msg":"packed"}').toString("base64");
  server.pushRaw("ann", line("800B", "80", packed) + line("FFFF", "00", "{}") + line("800b", "00", "{}"));
  server.pushRaw("ann", `\r\nx\r\n${line(CMD.sc_login, "00", "{broken")}${line("800B", "00", "")}`);
  server.pushRaw("ann", line(CMD.sc_get_all_rights, "00", "null") + line("800B", "00", '{"Msg":"last"}'));
  assert.deepEqual(await page.next(CMD.sc_private), { Msg: "packed" });
  assert.equal(await page.next(CMD.sc_private), "");
  assert.deepEqual(await page.next(CMD.sc_private), { Msg: "last" });
  assert.equal(await page.next(CMD.sc_login), "{broken");
});

test("closes the connection on a line that is corrupt or too long", async (t) => {
  const server = await startServer();
  t.after(() => server.close());
  const page = new HostClient(t);
  const packed = (payload: string) => `\u0017\u0006${CMD.sc_private}80${payload}\r\n\u0017\u0006${CMD.sc_pong}00\r\n`;
  const cases: [what: string, sent: string][] = [
    ["not packed at all", packed("bm8gZ3ppcA==")],
    ["no end", "x".repeat(maxLineLength + 2 ** 20)],
  ];
  for (const [what, sent] of cases) {
    page.login({ UIN: "ann", Port: server.port });
    await page.next(CMD.sc_get_all_rights);
    server.pushRaw("ann", sent);
    await page.dropped();
    assert.ok(!page.unread.includes(CMD.sc_private) && !page.unread.includes(CMD.sc_pong), what);
  }
  assert.match(await page.next<string>(CMD.sc_error), /a line without an end/);
});

test("truncates the strings of a payload that decompresses to a flood", async (t) => {
  const server = await startServer();
  t.after(() => server.close());
  const page = new HostClient(t);
  page.login({ UIN: "ann", Port: server.port });
  await page.next(CMD.sc_get_all_rights);
  const send = (record: object) => {
    const packed = gzipSync(JSON.stringify(record)).toString("base64");
    server.pushRaw("ann", `\u0017\u0006${CMD.sc_private}80${packed}\r\n`);
  };
  const files = Array.from({ length: 10_000 }, (_, index) => ({ Name: `picture${index}.jpg`, Path: "holidays/2026" }));
  const texts = ["a", 'é"\\', "\u0001é", "😀"].map((unit) => unit.repeat(2 ** 22));
  send(texts.map((text) => [text.slice(0, 2 ** 10), text, "\\"]));
  send({ files });
  assert.deepEqual(await page.next(CMD.sc_private), { files });
  for (const [index, [whole, cut, last]] of (await page.next<string[][]>(CMD.sc_private)).entries()) {
    assert.equal(whole, texts[index]?.slice(0, 2 ** 10));
    assert.ok(cut?.endsWith("…") && texts[index]?.startsWith(cut.slice(0, -1)));
    assert.equal(last, "\\");
  }
});

test("builds a valid line for every command of the page", async () => {
  // The type keeps the compiler out of the page's code, which it can't check with the settings of this folder.
  const requests: string = "../../core/client/source/service/serverMessages/index.ts";
  const { responseOf } = await import(requests);
  for (const code of Object.keys(responseOf)) {
    assert.ok(ClientToServCMD.has(code), `clientCMD/ lacks a row for the request ${code}`);
  }
  const connection = new ClientConnect(makeLoginContext(CMD.Login, {}));
  const args = Array.from({ length: 10 }, (_, index) => `{"argument":${index + 1}}`);
  for (const code of ClientToServCMD.keys()) {
    if (Object.hasOwn(localRows, code)) continue;
    const line = numberLine(buildCommand(code, args, connection) ?? "", 1);
    assert.equal(line.slice(0, 8) + line.slice(-2), `\u0017\u0006${code}00\r\n`);
    JSON.parse(line.slice(8));
  }
});

test("stores a user's new picture only in the profile's folder", async (t) => {
  const server = await startServer();
  t.after(() => server.close());
  const page = new HostClient(t);
  page.login({ UIN: "ann", Port: server.port });
  await page.next(CMD.sc_login);
  const picture = `data:image/jpeg;base64,${Buffer.from("picture").toString("base64")}`;
  page.send(CMD.NewFoto, "../../12", picture);
  page.send(CMD.NewFoto, "13");
  page.send(CMD.NewFoto, "12", picture);
  const folder = `${page.folder}/node/uploads`;
  const stored = `${folder}/profile-foto-12.jpg`;
  await until("the picture", () => existsSync(stored));
  assert.equal(readFileSync(stored, "utf8"), "picture");
  assert.deepEqual(readdirSync(folder), ["profile-foto-12.jpg"]);
});

test("builds each payload from the arguments of the page", () => {
  const connection = new ClientConnect(makeLoginContext(CMD.Login, {}));
  const cases: [code: string, args: (string | boolean)[], payload: string][] = [
    [CMD.cs_login_done, [], ""],
    [CMD.cs_set_user_online_notify, ["7", false], '{"UIN":"7","On":false}'],
    [CMD.cs_media_call, ["7", "0", "linux"], '{"UIN":"7","CallType":"0","ClientType":"linux"}'],
    [CMD.cs_find_users, ["ann", "UIN", "30"], '{"GoogleStyle":true,"SeachSt":"ann","Fields":"UIN","Limit":"30"}'],
    [CMD.cs_create_txt_channel, [true, false], '{"Name":"true","Topic":"false"}'],
    [CMD.cs_get_user_computer_info, ["42"], '{"UIN":42}'],
    [CMD.cs_get_user_computer_info, [""], '{"UIN":null}'],
    [CMD.cs_private_request, ["17", "ru"], '{"UIN":17,"Task":0,"Lang":"RU"}'],
    [CMD.cs_private_msg, ['{"UIN":5}'], '{"UIN":5}'],
    [CMD.cs_private_msg, ["5", "hi", "1"], '{"UIN":"5","Msg":"hi","MsgType":"1"}'],
    [CMD.cs_sync_private_history, ["5", "1-9", ""], '{"UINWith":"5","Ranges":"1-9"}'],
    [CMD.cs_get_conf_user_list, ["12"], '{"UID":"12","Ranges":false}'],
    [
      CMD.cs_is_file_exists,
      ["h", "1", "n", "2", "3", "t", "9"],
      '{"Hash":"h","MsgType":"1","FileName":"n","Where":"2","Size":"9","ID":"3","UTCWriteTime":"t"}',
    ],
    [CMD.cs_adm_role_add, ["admins", "0"], '{"Name":"admins","ID":"0"}'],
    [CMD.cs_adm_role_add, ["admins"], '{"Name":"admins","ID":-1}'],
    [CMD.cs_adm_create_user, ["n", "e", "p"], '{"Nick":"n","Email":"e","Pass":"p","Filters":""}'],
    [CMD.cs_adm_delete_blocked_ip, ["::1"], '{"IP":"::1","ClientType":"common"}'],
    [CMD.cs_adm_get_bbs_msg_list, ["0"], '{"Actual":true}'],
    [
      CMD.cs_create_token,
      ["forum"],
      '{"Where":"forum","Link":"","Type":0,"Expired":"01.01.3000.00.00.00","BindIP":true,"BindCID":true}',
    ],
  ];
  for (const [code, args, payload] of cases) {
    assert.equal(buildCommand(code, args, connection), commandLine(code, payload));
  }
});
