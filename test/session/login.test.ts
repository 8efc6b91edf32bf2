import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import os from "node:os";
import { type TestContext, test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { acceptTrustedCertificates } from "../../core/service/host/windowHooks.ts";
import { GetConnection } from "../../core/service/session/ovconnect.ts";
import { getSentinel } from "../../core/service/session/tokenStore.ts";
import { type ServerOptions, startServer } from "../../demo/server.ts";
import { createAuthority } from "./certificates.ts";
import { HostClient } from "./hostClient.ts";
import { LineClient } from "./lineClient.ts";

async function start(t: TestContext, options: ServerOptions = {}) {
  const server = await startServer(options);
  t.after(() => server.close());
  return server;
}

/** Returns the parameter of the next error, which has to be the host's own network error. */
async function networkError(page: HostClient): Promise<string> {
  const { ErrNum, Params } = JSON.parse(await page.next<string>(CMD.sc_error));
  assert.equal(ErrNum, CMD.Errors.NetworkError);
  return Params[0];
}

test("logs in by password, and exchanges messages", async (t) => {
  const server = await start(t);
  const page = new HostClient(t);
  const asked = server.lose(CMD.cs_ping2);
  const [session, ...passwords] = page.login({ UIN: "ann", Port: server.port });
  assert.match(session, /^1\S{50}$/);
  assert.deepEqual(passwords, ["ann", ""]);
  assert.equal(page.send(CMD.Ping), undefined, "a ping before the login is neither sent nor answered");

  const login = await page.next(CMD.sc_login);
  assert.equal(login.UIN, server.uin("ann"));
  assert.equal(login.PortNode, server.webPort);
  assert.equal(login.useAltAddr, false);
  await asked; // without a ping of the page
  assert.match(String((await page.next(CMD.sc_get_all_rights)).RightsSet), /^[01]{313}$/);

  page.send(CMD.cs_login_done);
  const boris = await LineClient.login(server, "boris");
  page.send(CMD.cs_private_msg, JSON.stringify({ UIN: server.uin("boris"), Msg: "Їжак 😀 {", MsgType: 1 }));
  assert.equal((await boris.next(CMD.sc_private)).Msg, "Їжак 😀 {");
  await page.next(CMD.sc_private);
  boris.send(CMD.cs_private_msg, { UIN: server.uin("ann"), Msg: "привіт", MsgType: 1 });
  assert.equal((await page.next(CMD.sc_private)).Msg, "привіт");
  await boris.close();

  page.send(CMD.cs_quit);
  assert.equal(await page.dropped(), `${CMD.Ping}\r{"${CMD.sc_drop_connect}":{}}`);
});

test("logs in by nick, number or domain name", async (t) => {
  const server = await start(t, { serverPassword: "door" });
  const page = new HostClient(t);
  for (const UIN of ["ann", String(server.uin("ann")), "DEMO/ann", "DEMO\\ann"]) {
    page.login({ UIN, Pass: "ann", ServPass: "door", Port: server.port });
    assert.equal((await page.next(CMD.sc_login)).Nick, "Ann Miller", UIN);
  }
  page.login({ UIN: "ann", Port: server.port });
  assert.equal((await page.next(CMD.sc_error)).ErrNum, 80);
});

test("accepts a remembered password at each further login", async (t) => {
  const people = ["ann", ""].map((password) => ({ login: `user${password}`, password, name: "Ann", sex: 2 }));
  const server = await start(t, { people, serverPassword: "door" });
  const page = new HostClient(t);
  for (const { login, password } of people) {
    let [Pass, ServPass] = [password, "door"];
    for (const _ of ["typed", "kept", "kept again"]) {
      [, Pass, ServPass] = page.login({ UIN: login, Pass, ServPass, RM: true, Port: server.port });
      assert.notEqual(ServPass, "door");
      assert.equal((await page.next(CMD.sc_login)).Nick, "Ann");
    }
  }
  const [, , kept] = page.login({ UIN: "user", Pass: getSentinel(), ServPass: "as it came", RM: true, Port: 1 });
  assert.equal(kept, "as it came", "protected once more at each login, it would double in length");
});

test("trusts the profile's authority for the server's own address only", async (t) => {
  const authority = createAuthority();
  const tls = authority.issue("IP:127.0.0.1");
  const server = await start(t, { tls });
  const other = await start(t, { tls: authority.issue("DNS:OrvaneServer") });
  const page = new HostClient(t);

  page.login({ UIN: "ann", Port: server.port, Secured: true });
  assert.match(await networkError(page), /certificate$/);

  writeFileSync(`${page.folder}/ca.pem`, authority.ca);
  page.login({ UIN: "ann", Port: server.port, Secured: true });
  assert.equal((await page.next(CMD.sc_login)).Nick, "Ann Miller");
  await page.next(CMD.sc_get_all_rights);

  // The window trusts the certificate of that server only.
  const judged = (data: unknown, errorCode = -202) =>
    new Promise((resolve) => {
      const setCertificateVerifyProc = (judge: (request: object, answer: (verdict: number) => void) => void) =>
        judge({ hostname: "127.0.0.1", certificate: { data }, errorCode }, resolve);
      acceptTrustedCertificates({ webContents: { session: { setCertificateVerifyProc } } } as never);
    });
  assert.equal(await judged(tls.cert), 0);
  assert.equal(await judged(authority.issue("IP:127.0.0.1").cert), -3);
  assert.equal(await judged(tls.cert, -201), -3);

  page.login({ UIN: "ann", Port: other.port, Secured: true });
  assert.match(await networkError(page), /127\.0\.0\.1 is not .* DNS:OrvaneServer$/);
  assert.deepEqual(page.unread, []);

  const old = { ...tls, minVersion: "TLSv1", maxVersion: "TLSv1.1", ciphers: "ALL:@SECLEVEL=0" } as const;
  page.login({ UIN: "ann", Port: (await start(t, { tls: old })).port, Secured: true });
  assert.equal(await networkError(page), "tlsv1 alert protocol version");
});

test("connects to the alternate address if the first has no server", async (t) => {
  const server = await start(t);
  const dead = await startServer();
  await dead.close();
  const page = new HostClient(t);

  const alternate = { AltHost: "127.0.0.1", AltPort: server.port };
  page.login({ UIN: "ann", Port: dead.port, ...alternate });
  assert.equal((await page.next(CMD.sc_login)).useAltAddr, true);

  page.login({ UIN: "ann", Port: dead.port, AltHost: "127.0.0.1", AltPort: dead.port });
  assert.match(await networkError(page), new RegExp(`ECONNREFUSED.* & 127.0.0.1:${dead.port}$`));
  assert.equal(page.send(CMD.Ping), `${CMD.Ping}\r{"${CMD.sc_drop_connect}":{}}`);
});

test("reports why a server refuses the client, or is too old", async (t) => {
  const full = await start(t);
  full.refuseEverybody(209);
  const page = new HostClient(t);
  for (const alternate of [{}, { AltHost: "127.0.0.1", AltPort: 1 }]) {
    page.login({ UIN: "ann", Port: full.port, ...alternate });
    assert.equal(JSON.parse(await page.next<string>(CMD.sc_error)).ErrNum, 209);
  }

  const old = await start(t, { version: "2026.2.9" });
  page.login({ UIN: "ann", Port: old.port });
  assert.deepEqual(JSON.parse(await page.next<string>(CMD.sc_error)), {
    ErrNum: CMD.Errors.WrongServerVersion,
    Params: ["2026.3.0", "2026.2.9"],
  });
});

test("sends the page only the commands of the latest login", async (t) => {
  const server = await start(t);
  const page = new HostClient(t);
  const [asked, replaced] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  server.delay(CMD.cs_login, () => {
    asked.resolve();
    return replaced.promise;
  });
  page.login({ UIN: "ann", Port: server.port });
  await asked.promise;
  page.login({ UIN: "boris", Port: server.port });
  assert.equal((await page.next(CMD.sc_login)).UIN, server.uin("boris"));
  await page.next(CMD.sc_get_all_rights);
  replaced.resolve();
  await new Promise((resolve) => setTimeout(resolve, 50));
  assert.deepEqual(page.unread, []);

  page.login({ UIN: "ann", Port: server.port });
  assert.equal((await page.next(CMD.sc_login)).UIN, server.uin("ann"));
  assert.equal(server.clients("boris").length, 0, "nothing for the one before can reach the other");
});

for (const Secured of [false, true]) {
  const kind = Secured ? "secured" : "plain";
  test(`resets a ${kind} connection on the first command after a long sleep`, async (t) => {
    const authority = createAuthority();
    const server = await start(t, { tls: authority.issue("IP:127.0.0.1") });
    const page = new HostClient(t);
    writeFileSync(`${page.folder}/ca.pem`, authority.ca);
    page.login({ UIN: "ann", Port: server.port, Secured });
    await page.next(CMD.sc_get_all_rights);
    const reset = new Promise<NodeJS.ErrnoException>((resolve) =>
      server.clients("ann")[0]?.socket.once("error", resolve),
    );
    // Setting the clock must not affect the timeout.
    t.mock.timers.enable({ apis: ["Date"], now: Date.now() + 3_600_000 });
    const before = os.uptime();
    let slept = 150;
    t.mock.method(os, "uptime", () => before + slept);
    page.send(CMD.cs_ping2);
    await page.next(CMD.sc_pong);
    slept += 250;
    page.send(CMD.Ping);
    assert.match(await networkError(page), /timeout/);
    assert.equal(page.send(CMD.Ping), `${CMD.Ping}\r{"${CMD.sc_drop_connect}":{}}`);
    assert.equal((await reset).code, "ECONNRESET");
  });
}

test("closes a connection on which the server doesn't answer a probe", async (t) => {
  const server = await start(t);
  const page = new HostClient(t);
  page.login({ UIN: "ann", Port: server.port });
  await page.next(CMD.sc_get_all_rights);
  page.send(CMD.cs_ping2);
  await page.next(CMD.sc_pong);
  const before = os.uptime();
  let passed = 2;
  t.mock.method(os, "uptime", () => before + passed);
  assert.equal(await GetConnection()?.probe(), true);

  passed += 2;
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const asked = server.lose(CMD.cs_ping2);
  const isThere = GetConnection()?.probe();
  await asked;
  t.mock.timers.tick(5000);
  assert.equal(await isThere, false);
  assert.equal(page.send(CMD.Ping), `${CMD.Ping}\r{"${CMD.sc_drop_connect}":{}}`);
});

test("notices during the login that the computer has changed networks", async (t) => {
  const address = (change: "add" | "del", own: string) => execFileSync("ip", ["addr", change, own, "dev", "lo"]);
  address("add", "10.9.1.1/32");
  const server = await start(t, { host: "10.9.1.1" });
  const page = new HostClient(t);
  const asked = server.lose(CMD.cs_login);
  page.login({ UIN: "ann", Host: "10.9.1.1", Port: server.port });
  await asked;
  address("del", "10.9.1.1/32");
  address("add", "10.9.1.2/24");
  t.after(() => address("del", "10.9.1.2/24"));
  page.send(CMD.Ping);
  assert.match(await networkError(page), /connection timeout/);
});
