import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startOrganisation } from "../../demo/organisation/start.ts";
import { type ServerOptions, startServer } from "../../demo/server.ts";
import { LineClient } from "./lineClient.ts";

const { msgType, msgMods, Errors } = CMD;

async function start(t: TestContext, options: ServerOptions = {}) {
  const server = await startServer({ log: (line) => t.diagnostic(line), ...options });
  t.after(() => server.close());
  return server;
}

test("delivers messages with marks, edits, reactions and deletions", async (t) => {
  const server = await start(t);
  const [ann, boris] = [await LineClient.login(server, "ann"), await LineClient.login(server, "boris")];
  const [annUin, borisUin] = [server.uin("ann"), server.uin("boris")];

  for (const text of ["one", "two", "три"]) {
    ann.send(CMD.cs_private_msg, { UIN: String(borisUin), Msg: text, MsgType: "1" });
    const [sent, received] = [await ann.next(CMD.sc_private), await boris.next(CMD.sc_private)];
    assert.equal(received.Msg, text);
    assert.equal(sent.Idx, received.Idx);
  }
  const list = await boris.ask(CMD.cs_get_private_dialogs, {}, CMD.sc_private_dialogs);
  assert.equal((list.Data[0]?.IDMsgLast ?? 0) - (list.Data[0]?.IDMsgRead ?? 0), 3);

  assert.deepEqual(await boris.ask(CMD.cs_private_msg_read, { UIN: annUin, ID: 3 }, CMD.sc_private_read), {
    UIN: annUin,
    ID: 3,
  });
  assert.deepEqual(await ann.next(CMD.sc_private_read_notify), { UIN: borisUin, ID: 3 });

  ann.send(CMD.cs_try_to_change_private_message, { UIN: borisUin, ID: 1, Msg: "uno" });
  assert.deepEqual(JSON.parse((await boris.next(CMD.sc_private)).Msg), { Idx: 1, Type: 0, MsgNew: "uno" });
  boris.send(CMD.cs_set_reaction, { Place: "1", ID: annUin, Idx: "2", What: "1F44D" });
  const reaction = await boris.next(CMD.sc_private);
  assert.equal(reaction.MsgType, msgType.REACTION);
  ann.send(CMD.cs_delete_private_message, { UINWith: borisUin, Idx: 3, Type: 0 });
  assert.equal((await boris.next(CMD.sc_private)).MsgType, msgType.ADM_DELETE_MESSAGE);

  const page = { UINWith: annUin, Ranges: "1-3,999999949-999999999" };
  const { Data } = await boris.ask(CMD.cs_sync_private_history, page, CMD.sc_sync_private_history);
  assert.deepEqual(
    Data.map(({ Msg, Mod }) => [Msg, Mod]),
    [
      ["uno", msgMods.MODIFIED],
      ["two", msgMods.NONE],
      ["", msgMods.DELETED],
    ],
  );
  assert.deepEqual(Data[1]?.Reactions, { Total: ["1F44D-1"], Details: { [borisUin]: "1F44D-" } });
});

test("lets only members use a conference, and only authors edit", async (t) => {
  const server = await start(t);
  const people = await Promise.all(["ann", "boris", "olena"].map((login) => LineClient.login(server, login)));
  const [ann, boris, olena] = people as [LineClient, LineClient, LineClient];
  const invited = { Name: "План", Topic: "", Pass: "secret", ConfType: "2", JoinUsers: String(server.uin("boris")) };
  const { UID } = await ann.ask(CMD.cs_create_txt_channel, invited, CMD.sc_join_txt_channel);
  assert.equal((await boris.next(CMD.sc_join_txt_channel)).ConfName, "План");
  await boris.next(CMD.sc_put_msg2txt_channel);
  ann.send(CMD.cs_put_msg2txt_channel, { UID, Msg: "hello", MsgType: 1 });
  const { Idx } = await boris.next(CMD.sc_put_msg2txt_channel);

  const forged = JSON.stringify({ Idx, Type: 0, MsgNew: "mine now" });
  const refusals = [
    [olena, CMD.cs_sync_conf_history, { UID, Ranges: "1-9" }, 279],
    [olena, CMD.cs_put_msg2txt_channel, { UID, Msg: "let me in", MsgType: 1 }, 279],
    [olena, CMD.cs_join_txt_channel, { UID, Pass: "wrong" }, 8],
    [boris, CMD.cs_try_to_change_conf_message, { UID, ID: Idx, Msg: "mine now" }, 279],
    [boris, CMD.cs_put_msg2txt_channel, { UID, Msg: forged, MsgType: msgType.TEXT_MODIFY }, 279],
    [boris, CMD.cs_private_msg, { UIN: server.uin("ann"), Msg: forged, MsgType: msgType.TEXT_MODIFY }, 279],
  ] as const;
  for (const [client, code, payload, error] of refusals) {
    assert.equal((await client.ask(code, payload, CMD.sc_error)).ErrNum, error);
  }
  // A refused request also gets an empty answer. Otherwise the next answer would be assigned to it.
  assert.deepEqual(await olena.next(CMD.sc_sync_conf_history), {});

  await olena.ask(CMD.cs_join_txt_channel, { UID, Pass: "secret" }, CMD.sc_join_txt_channel);
  assert.equal((await ann.next(CMD.sc_join_newbies_to_txt_conf)).UINS, String(server.uin("olena")));
  const history = await olena.ask(CMD.cs_sync_conf_history, { UID, Ranges: "1-9" }, CMD.sc_sync_conf_history);
  assert.equal(history.Data.at(-1)?.Msg, "hello");
});

test("keeps the server's data and identity over a restart", async (t) => {
  const folder = await mkdtemp(join(tmpdir(), "demo-test-"));
  t.after(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, "server.db");
  const first = await startServer({ file });
  const identity = first.hub.store.fact("server id", () => "");
  const ann = await LineClient.login(first, "ann");
  const order = { Where: "chat", Link: "", Type: 1, Expired: "01.01.3000.00.00.00", BindIP: false, BindCID: false };
  const { Token } = await ann.ask(CMD.cs_create_token, order, CMD.sc_token_created);
  await ann.ask(CMD.cs_private_msg, { UIN: first.uin("boris"), Msg: "keep me", MsgType: 1 }, CMD.sc_private);
  const kept = await first.addFile("a.txt", Buffer.from("content"));
  await first.close();

  const second = await start(t, { file });
  assert.equal(
    second.hub.store.fact("server id", () => ""),
    identity,
  );
  for (const _ of [1, 2]) {
    const again = await LineClient.greet(second);
    const login = await again.ask(CMD.cs_login_by_token, { Token, Client: "chat" }, CMD.sc_login);
    const asked = { UINWith: second.uin("boris"), Count: "50" };
    const { Data } = await again.ask(CMD.cs_sync_private_history_last, asked, CMD.sc_sync_private_history);
    assert.equal(Data[0]?.Msg, "keep me");
    const [device] = second.clients("ann");
    const address = `http://127.0.0.1:${second.webPort}/files/${kept.hash}/a.txt?uin=${login.UIN}&cid=${device?.cid}`;
    assert.equal(await (await fetch(`${address}&sid=${login.sid}`)).text(), "content");
    assert.equal((await fetch(`${address}&sid=stale`)).status, 403);
    await again.close();
  }
  const other = await LineClient.greet(second);
  const refused = await other.ask(CMD.cs_login_by_token, { Token, Client: "linux" }, CMD.sc_error);
  assert.equal(refused.ErrNum, Errors.InvalidTokenAppType);
});

test("accepts repeated chunks, and restarts an upload with lost state", async (t) => {
  const server = await start(t);
  const ann = await LineClient.login(server, "ann");
  const [device] = server.clients("ann");
  const pieces = ["first ", "second ", "third"].map((text) => new Blob([text]));
  const hash = createHash("sha1").update("first second third").digest("hex");
  const keys = `sid=${device?.sid}&uin=${device?.uin}&cid=${device?.cid}&hash=${hash}`;
  const send = async (chunk: number) => {
    const form = new FormData();
    form.append("upload", pieces[chunk] as Blob, "letter.txt");
    const address = `http://127.0.0.1:${server.webPort}/uploading/?${keys}&chunk=${chunk}&chunks=3`;
    return (await (await fetch(address, { method: "POST", body: form })).json()) as object;
  };
  assert.deepEqual(await send(0), { status: "ok", received: 1 });
  server.forgetUploads();
  assert.match(JSON.stringify(await send(1)), /start from chunk 0/);
  for (const [chunk, received] of [
    [0, 1],
    [1, 2],
    [1, 2],
    [2, 3],
  ] as const) {
    assert.deepEqual(await send(chunk), { status: "ok", received });
  }
  const asked = { Hash: hash, FileName: "letter.txt", MsgType: 45, Where: 1, ID: 2, Size: 18 };
  assert.equal((await ann.ask(CMD.cs_is_file_exists, asked, CMD.sc_file_exists)).Present, true);
});

test("lets a colleague of the demo organisation read and answer", async (t) => {
  const server = await startOrganisation({ discovery: false, pace: 0.02 });
  t.after(() => server.close());
  const ann = await LineClient.login(server, "ann");
  const maya = server.uin("maya");
  const { Data } = await ann.ask(CMD.cs_get_private_dialogs, {}, CMD.sc_private_dialogs);
  assert.equal(Data[0]?.UIN, maya);
  ann.send(CMD.cs_private_msg, { UIN: maya, Msg: "Привіт, як справи?", MsgType: 1 });
  const { Idx } = await ann.next(CMD.sc_private);
  assert.equal((await ann.next(CMD.sc_private_read_notify)).ID, Idx);
  await ann.next(CMD.sc_typing_notify);
  assert.match((await ann.next(CMD.sc_private)).Msg, /[іїє]/);

  const { UID } = await ann.next(CMD.sc_join_txt_channel);
  ann.send(CMD.cs_put_msg2txt_channel, { UID, Msg: "Hello everyone", MsgType: 1 });
  await ann.next(CMD.sc_put_msg2txt_channel);
  assert.equal((await ann.next(CMD.sc_put_msg2txt_channel)).MsgType, msgType.REACTION);
});

test("answers in the order of the requests, even after a delay", async (t) => {
  const server = await start(t);
  const ann = await LineClient.login(server, "ann");
  server.delay(CMD.cs_get_private_info, 30);
  for (const login of ["boris", "olena", "ann"])
    ann.send(CMD.cs_get_private_info, { UIN: server.uin(login), What: "" });
  for (const login of ["boris", "olena", "ann"]) {
    assert.equal((await ann.next(CMD.sc_private_info)).UIN, server.uin(login));
  }
});
