import assert from "node:assert/strict";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer } from "../../demo/server.ts";
import { createAuthority } from "../session/certificates.ts";
import { until } from "../until.ts";
import { type Client, homeFolder, startClient } from "./fixtures/client.ts";
import { enter, hurry, loggedIn } from "./fixtures/session.ts";

for (const secured of [false, true]) {
  const way = secured ? "over TLS" : "in the clear";
  test(`keeps a remembered login over restarts of client and server, ${way}`, async (t) => {
    const home = homeFolder(t);
    const authority = createAuthority();
    const options = { file: join(home, "server.db"), ...(secured && { tls: authority.issue("IP:127.0.0.1") }) };
    const server = await startServer(options);
    t.after(() => server.close());

    const first = await startClient({ server, home });
    t.after(() => first.end());
    if (secured) {
      writeFileSync(join(first.profile, "ca.pem"), authority.ca);
      await secure(first);
    }
    for (const field of ["login", "password"]) await first.page.locator(`#${field}Field input`).fill("ann");
    await first.page.getByRole("checkbox", { name: "Connect automatically" }).check();
    await first.page.keyboard.press("Enter");
    await loggedIn(first);
    await first.logged("stored password cleared");
    await first.quit();

    const second = await startClient({ home });
    t.after(() => second.end());
    await loggedIn(second);
    await second.logged("OK, login by token");
    // The window trusts the same certificates as the host.
    await second.page.evaluate(() => void ovComponents.root.$broadcast("setChatViewAndTools", [{ frame: "Kanban" }]));
    await second.page.frameLocator("#Kanban iframe").getByText("To do").waitFor();

    await hurry(second);
    await server.close();
    await second.page.waitForFunction(() => !ovConst.LoggedIn);
    if (secured) {
      const tls = authority.issue("DNS:elsewhere");
      await using _other = await startServer({ ...options, port: server.port, tls });
      await second.page.getByText("does not match certificate").waitFor();
    }
    const next = await startServer({ ...options, port: server.port });
    t.after(() => next.close());
    await loggedIn(second);
  });
}

test("registers and logs in a new user, without the password in the log", async () => {
  await using server = await startServer();
  await using client = await startClient({ server, env: { ORVANE_LOG: "full" } });
  const { page } = client;
  // A domain login requires a password. The refusal doesn't affect the next attempt.
  await enter(client, "office/ann", "");
  await page.locator("#passwordField[data-wrong]").waitFor();
  await page.getByRole("tab", { name: "Registration" }).click();
  await page.keyboard.type("Ni<n>a");
  await page.keyboard.press("Tab");
  await page.keyboard.type("hush-");
  await page.locator("#regPasswordField .ov-eye").click();
  await page.keyboard.type("hush");
  await page.keyboard.press("Enter");
  // The field also has its message as a second text for screen readers.
  const refusal = page.locator("#regEmailField [role=alert]");
  await refusal.getByText("Field cannot be empty").waitFor();
  await page.getByRole("button", { name: "українська" }).click();
  await refusal.getByText("Поле не може бути порожнім").waitFor();
  await page.locator("#regEmailField input").fill("nina@office.lan");
  // Pressed twice by mistake: the second registration would find the name taken.
  await page.keyboard.press("Enter");
  await page.keyboard.press("Enter");
  await loggedIn(client);
  assert.equal(client.log.match(/Test connect/g)?.length, 2);
  assert.equal(await page.evaluate(() => ovConst.UserInfo.Nick), "Nina");
  assert.match(client.log, /Received from server: /);
  assert.doesNotMatch(client.log, /hush-hush/);
});

test("keeps shown passwords out of the browser's session files", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  const { page } = client;
  await page.locator("#Login").waitFor();
  await page.evaluate(() => {
    const manager = ovComponents.root.UNIT.ctrlServersManager;
    const entry = manager.getServerInfoByID(ovConst.ServerInfo.ID ?? "");
    if (entry) manager.addServerInfo({ ...entry, ServPass: true });
  });
  await page.locator("#passwordField .ov-eye").click();
  await enter(client, "ann", "hush-ann");
  const serverPassword = page.locator("vaadin-password-field");
  await serverPassword.locator("[slot=reveal]").click();
  await serverPassword.locator("input").fill("hush-server");
  // The browser saves all fields at once, so it must have seen the passwords when this text is on the disk.
  await page.evaluate(() => document.body.append(Object.assign(document.createElement("input"), { id: "saved" })));
  await page.locator("#saved").fill("saved text");
  const folder = join(client.profile, "browser/Default/Sessions");
  // Texts are stored in UTF-16, at any offset.
  const read = () => readdirSync(folder).map((name) => readFileSync(join(folder, name), "latin1").replaceAll("\0", ""));
  const stored = await until("the text on the disk", () => read().find((text) => text.includes("saved text")));
  assert.doesNotMatch(stored, /hush/);
});

/** Enables TLS for the only listed server. */
async function secure(client: Client): Promise<void> {
  const servers = await client.command(CMD.ce_get_server_list);
  const [{ ServHost = "", Port = 0, ServerID = 0 } = {}] = Object.values(servers);
  const values = [ServHost, Port, "Demo", null, null, null, null, true] as const;
  await client.command(CMD.ce_modify_server, ...values, ServerID);
  await client.page.evaluate("location.reload()");
  await client.page.waitForFunction(() => globalThis.ovConst?.ServerInfo.Secured);
}
