import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { DbWork } from "../../core/service/DbWork.ts";
import { DublicateToFile, logLevel, SetLogLevel } from "../../core/service/quorlConsole.ts";
import { KILL_ALL_CONNECTION } from "../../core/service/session/ovconnect.ts";
import { profileKey } from "../../core/service/session/profileKey.ts";
import {
  decrypt,
  encrypt,
  expiresFrom,
  getMode,
  getSentinel,
  parseServerDT,
} from "../../core/service/session/tokenStore.ts";
import type { DemoServer } from "../../demo/control.ts";
import { startServer } from "../../demo/server.ts";
import { until } from "../until.ts";
import { HostClient } from "./hostClient.ts";

const { reconnectToken, system } = DbWork.do;

/** Logs in with "remember me" and waits until the host has stored a token. */
async function remember(page: HostClient, server: DemoServer, login = "ann"): Promise<void> {
  system.savePwd("stored", "stored", "", "");
  page.login({ UIN: login, RM: true, Port: server.port });
  const { UIN } = await page.next(CMD.sc_login);
  await until("the token", () => reconnectToken.get()[0]?.uin === UIN);
}

test("logs a remembered user in by token, and deletes the password", async (t) => {
  const server = await startServer();
  t.after(() => server.close());
  const page = new HostClient(t);
  await remember(page, server);
  assert.equal(system.loadPrvPwd()?.pwd, "");
  const token = reconnectToken.get()[0]?.token;

  for (const _ of [1, 2]) {
    KILL_ALL_CONNECTION(true);
    const [, kept] = page.login({ UIN: "ann", Pass: getSentinel(), RM: true, Port: server.port });
    assert.equal(kept, getSentinel(), "the page must know the sentinel again");
    assert.equal((await page.next(CMD.sc_login)).UIN, server.uin("ann"));
  }
  assert.equal(reconnectToken.get()[0]?.token, token, "a good token is kept, not replaced");

  // The page's own tokens look the same, but must not be taken for the host's.
  page.send(CMD.cs_create_token, "chat", "", "0");
  assert.equal((await page.next(CMD.sc_token_created)).Type, 0);

  await remember(page, server, "boris");
  assert.equal(reconnectToken.get().length, 1, "only the last user is remembered");
  assert.equal(page.restarts, 0);
});

test("drops a token at a login on another server, but not at a refused one or a reconnect", async (t) => {
  const server = await startServer();
  t.after(() => server.close());
  const stranger = await startServer();
  t.after(() => stranger.close());
  const page = new HostClient(t);
  await remember(page, server);
  const stored = reconnectToken.get();
  system.saveAutoconnect(true, 1, "ann");
  server.cut();
  await page.dropped();
  page.login({ UIN: "ann", RM: true, Port: server.port });
  await page.next(CMD.sc_login);
  assert.deepEqual(reconnectToken.get(), stored);

  stranger.hub.store.fact("server id", () => stored[0]!.serv_id);
  stranger.refuse(CMD.cs_login, CMD.Errors.WrongPassword);
  page.login({ UIN: "ann", Port: stranger.port });
  await page.next(CMD.sc_error);
  assert.deepEqual(reconnectToken.get(), stored);
  assert.ok(system.loadPrvPwd()?.autoconnect);
  page.login({ UIN: "ann", Port: stranger.port });
  await page.next(CMD.sc_login);
  assert.deepEqual(reconnectToken.get(), []);
  // If the client ended now, the next start would send the token of this server to the last one.
  assert.ok(!system.loadPrvPwd()?.autoconnect);
});

test("restarts once to ask for the password if a token is invalid", async (t) => {
  const server = await startServer();
  t.after(() => server.close());
  const stranger = await startServer();
  t.after(() => stranger.close());
  const cases: [what: string, port: number, spoil: () => void][] = [
    ["expired", server.port, () => setExpiry("01.01.2020.00.00.00")],
    ["refused", server.port, () => server.hub.store.run("DELETE FROM tokens")],
    ["of another server", stranger.port, () => {}],
    ["unreadable", server.port, () => setExpiry(undefined, "v1|broken")],
  ];
  for (const [what, Port, spoil] of cases) {
    await t.test(what, async (t) => {
      const page = new HostClient(t);
      await remember(page, server);
      spoil();
      page.login({ UIN: "ann", Pass: getSentinel(), RM: true, Port });
      await until("the restart", () => page.restarts);
      await new Promise((resolve) => setTimeout(resolve, 50));
      assert.equal(page.restarts, 1);
      assert.deepEqual(reconnectToken.get(), []);
      assert.deepEqual(page.unread, [CMD.sc_get_all_rights], "the page hears nothing of it");
    });
  }
});

function setExpiry(expired?: string, token?: string): void {
  const [row] = reconnectToken.get();
  const { serv_id, uin, enc } = row!;
  reconnectToken.set([serv_id, uin], { enc, expired: expired ?? row!.expired, token: token ?? row!.token });
}

test("encrypts a stored token with a key of this installation", (t) => {
  new HostClient(t);
  assert.equal(getMode(), "hwid");
  const { data, enc } = encrypt("the token");
  assert.notEqual(encrypt("the token").data, data);
  assert.equal(decrypt(data, enc), "the token");
  assert.throws(() => decrypt(data, "safe"), /enc mode mismatch/);
  const fields = data.split("|");
  const [version, salt, nonce, tag = "", text] = fields;
  const changed = (tag[0] === "A" ? "B" : "A") + tag.slice(1);
  assert.throws(() => decrypt([version, salt, nonce, changed, text].join("|"), enc));
  assert.throws(() => decrypt([version, salt, nonce, "AAAA", text].join("|"), enc), /bad envelope/);
});

test("parses valid server times only", () => {
  assert.equal(parseServerDT("26.11.2012.09.18.31.785")?.toISOString(), "2012-11-26T09:18:31.785Z");
  assert.equal(parseServerDT("26.11.2012.09.18.31")?.toISOString(), "2012-11-26T09:18:31.000Z");
  for (const text of ["31.02.2026.00.00.00", "01.13.2026.00.00.00", "01.01.26.00.00.00", "01.01.2026.00.00", "", 7]) {
    assert.equal(parseServerDT(text), undefined, String(text));
  }
  assert.equal(expiresFrom("31.01.2026.23.59.59.001", 30), "02.03.2026.23.59.59");
  assert.equal(expiresFrom(undefined, 30), "");
});

test("logs no password, token or key, even at the highest level", async (t) => {
  const secrets = ["PASSWORD-a", "PASSWORD-door", "PASSWORD-new", "PASSWORD-conf"];
  const people = [{ login: "ann", password: "PASSWORD-a", name: "Ann", sex: 2 }];
  const server = await startServer({ people, serverPassword: "PASSWORD-door" });
  t.after(() => server.close());
  const page = new HostClient(t);
  const log = `${page.folder}/all.log`;
  DublicateToFile(log);
  SetLogLevel(logLevel.L_Full);
  t.after(() => SetLogLevel(logLevel.ERROR));

  const record = { UIN: "ann", Pass: "PASSWORD-a", ServPass: "PASSWORD-door", RM: true, Port: server.port };
  const kept = page.login(record);
  await page.next(CMD.sc_login);
  await until("the token", () => reconnectToken.get().length);
  const [row] = reconnectToken.get();
  const token = decrypt(row!.token, row!.enc);
  page.send(CMD.cs_login_done);
  page.send(CMD.cs_create_txt_channel, "room", "", "PASSWORD-conf", "2", "");
  await page.next(CMD.sc_join_txt_channel);
  server.pushRaw("ann", `\u0017\u0006${CMD.sc_token_created}00{"Token":PASSWORD-new\r\n`);
  server.pushRaw("ann", `\u0017\u0006${CMD.sc_change_server}00{"Pass":"PASSWORD-new"}\r\n`);
  await page.next(CMD.sc_change_server);
  page.login({ ...record, Pass: getSentinel() });
  await page.next(CMD.sc_login);
  page.send(CMD.cs_set_account_password, "PASSWORD-a", "PASSWORD-new");
  page.send(CMD.Login, "PASSWORD-a");
  SetLogLevel(logLevel.ERROR);

  const lines = readFileSync(log, "utf8");
  assert.match(lines, /Sending Data To Server: CMD 0155, length \d+ \(hidden\)/);
  for (const secret of [...secrets, ...kept.slice(1), token, getSentinel(), profileKey()]) {
    assert.ok(
      !lines.includes(secret),
      lines.split("\n").find((line) => line.includes(secret)),
    );
  }
});
