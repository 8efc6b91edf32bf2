import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import { pathToFileURL } from "node:url";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer } from "../../demo/server.ts";
import { startClient } from "./fixtures/client.ts";
import { logIn } from "./fixtures/session.ts";

test("loads content only from the chat server, and no harmful images", async (t) => {
  const asked: string[] = [];
  const web = createServer((socket) => {
    socket.once("data", (request) => {
      const kind = /GET \/(\w+)/.exec(request.toString())?.[1] ?? "";
      asked.push(kind);
      const type = { svg: "image/svg+xml", parts: "multipart/x-mixed-replace; boundary=b" }[kind] ?? "text/plain";
      const encoding = kind === "br" ? "Content-Encoding: br\r\n" : "";
      const headers = `Access-Control-Allow-Origin: *\r\nContent-Type: ${type}\r\n${encoding}Content-Length: 0`;
      socket.end(`HTTP/1.1 200 OK\r\nConnection: close\r\n${headers}\r\n\r\n`);
    });
  }).listen(0, "127.0.0.1");
  t.after(() => web.close());
  await once(web, "listening");
  const base = `http://127.0.0.1:${(web.address() as AddressInfo).port}`;

  await using server = await startServer();
  await using client = await startClient({ server });
  const load = (url: string): Promise<string> =>
    client.page.evaluate(async (url) => {
      const answer = await fetch(url).catch(() => undefined);
      return answer?.ok ? answer.text() : "refused";
    }, url);

  assert.equal(await load(`${base}/early`), "refused");
  await client.page.evaluate((url) => void new WebSocket(url), `${base.replace("http", "ws")}/socket`);
  await logIn(client, "ann");
  assert.equal(await load(`${base}/text`), "");
  for (const kind of ["svg", "parts", "br"]) assert.equal(await load(`${base}/${kind}`), "refused", kind);
  assert.deepEqual(asked, ["text", "svg", "parts", "br"]);
  await client.logged(`CVE-2026-111497 guard: host ${new URL(base).host}`);

  const dot = "R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7";
  const file = await server.addFile("dot.gif", Buffer.from(dot, "base64"));
  const link = `http://127.0.0.1:${server.webPort}/files/${file.hash}`;
  assert.equal((await fetch(`${link}?sid=old&uin=1&cid=2`)).ok, false);
  const show = (login: string) =>
    client.page.evaluate((src) => Object.assign(new Image(), { src }).decode(), `${link}?sid=${login}&uin=1&cid=2`);
  await show("old");
  // One server uses another path for files, the next one the default.
  server.push("ann", CMD.sc_web_services_info, { AliasFiles: "store" });
  await client.page.waitForFunction(() => ovConst.pathAliases.AliasFiles === "store");
  const left = client.page.waitForEvent("load");
  await client.page.keyboard.press("Alt+A");
  await left;
  await logIn(client, "ann");
  await show("older");
});

test("opens links to folders outside the window", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  await logIn(client, "ann");
  server.say("boris", "ann", "local://srv/share/doc.txt");
  server.say("boris", "ann", "", CMD.msgType.FTP_PUBLIC);
  await client.page.evaluate((uin) => void ovComponents.root.$broadcast("OpenPrivate", [uin]), server.uin("boris"));
  // Only the user can judge whether the address is trustworthy.
  for (const answer of ["Cancel", "Open"]) {
    await client.page.locator(".messageText a[href^='local:']").click();
    await client.page.locator("orvane-box").getByText(answer, { exact: true }).click();
  }
  assert.deepEqual((await client.called("shell.openExternal")).args, ["smb://srv/share/"]);
  await client.page.locator(".messageText a[href^='ftp:']").click();
  assert.match(String((await client.called("shell.openExternal", 2)).args[0]), /^ftp:\/\/ftp_public_token_/);
  const folder = join(client.home, "plans #1");
  mkdirSync(folder);
  writeFileSync(join(folder, "run.exe"), "");
  // The first link would run a program: desktops ignore the separator at the end.
  for (const path of ["run.exe/a.txt", "a.txt"])
    await client.page.evaluate((link) => void open(link), `folder:${folder}/${path}`);
  assert.deepEqual((await client.called("shell.openExternal", 3)).args, [pathToFileURL(`${folder}/`).href]);
  await client.page.evaluate((link) => void open(link), `folder:${folder}/gone/a.txt`);
  await client.page.getByText("gone/: the file or its folder is not there any more").waitFor();
});
