import assert from "node:assert/strict";
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer } from "../../demo/server.ts";
import { type Client, homeFolder, startClient } from "./fixtures/client.ts";
import { enter, hurry, loggedIn, logIn } from "./fixtures/session.ts";
import { BORIS, errorCard, holds, message, messages, open, row, write } from "./fixtures/talk.ts";

test("reports a wrong password, and accepts the next one", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  await enter(client, "ann", "nna");
  await client.page.getByText("incorrect user password").waitFor();
  await client.page.getByRole("button", { name: "Close" }).click();
  await client.page.getByText("incorrect user password").waitFor({ state: "detached" });
  await logIn(client, "ann");
  assert.equal(await client.page.evaluate(() => ovConst.UserInfo.Nick), "Ann Miller");
});

test("closes an error with a new Enter, even after a click beside it", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  const { keyboard, mouse } = client.page;
  for (const field of ["login", "password"]) await client.page.locator(`#${field}Field input`).fill("nobody");
  await keyboard.down("Enter");
  const box = client.page.locator("vaadin-confirm-dialog");
  await box.locator("vaadin-button:focus").waitFor();
  // The key that has sent the login is still held, and repeats.
  await keyboard.down("Enter");
  assert.equal(await box.getAttribute("opened"), "");
  await keyboard.up("Enter");
  // The next error doesn't cover it, and isn't lost either.
  await client.page.evaluate(() => void ovComponents.root.$broadcast("ErrorMsg", [5, "The next one"]));
  await errorCard(client).waitFor();
  await mouse.click(5, 5);
  await keyboard.press("Enter");
  await box.waitFor({ state: "detached" });
  await errorCard(client).click();
  await box.getByText("The next one").waitFor();
});

test("cancels a login to a silent server, and tries another one", async (t) => {
  const silent = createServer((socket) => void t.after(() => socket.destroy())).listen(0, "127.0.0.1");
  t.after(() => silent.close());
  await once(silent, "listening");
  await using server = await startServer();
  await using client = await startClient({ server: silent.address() as AddressInfo });
  await enter(client, "ann");
  await client.page.getByRole("dialog").getByText("Cancel").click();
  await client.page.getByText("Processing request").waitFor({ state: "detached" });
  await client.page.evaluate((port) => void Object.assign(ovConst.ServerInfo, { Port: port }), server.port);
  await logIn(client, "ann");
});

test("covers the page until the login is done, or the user cancels it", async (t) => {
  const home = homeFolder(t);
  await using server = await startServer();
  const cover = ({ page }: Client) => page.getByRole("heading", { name: "Processing request" });
  {
    await using client = await startClient({ server, home });
    await client.page.getByRole("checkbox", { name: "Connect automatically" }).check();
    server.delay(CMD.cs_get_fresh_users_data, 2000);
    await enter(client, "ann");
    await cover(client).waitFor();
    await cover(client).waitFor({ state: "detached" });
    assert.equal(await client.page.evaluate(() => ovConst.LoggedIn), true);
    await client.logged("stored password cleared");
    await client.quit();
  }
  server.delay(CMD.cs_login_done, 60_000);
  await using client = await startClient({ home });
  // The login has been accepted, so the page would begin with it again.
  await client.page.waitForFunction(() => ovConst.LoggedIn);
  await client.page.getByRole("button", { name: "Cancel" }).click();
  await client.page.locator("#passwordField input").waitFor();
});

test("reconnects to a lost server, or shows the login form on cancel", async (t) => {
  const file = join(homeFolder(t), "server.db");
  const server = await startServer({ file });
  t.after(() => server.close());
  await using client = await startClient({ server });
  const { page } = client;
  server.say("boris", "ann", "Hello");
  await logIn(client, "ann");
  await hurry(client);
  const lost = page.getByText("Restoring connection!");

  await open(client, BORIS);
  await page.keyboard.type("Half");
  const typing = page.keyboard.type(" a sen", { delay: 150 });
  await server.close();
  await typing;
  await lost.waitFor();
  await client.logged("Reconnect!");
  // Enter meant for a message doesn't log the user out. The text stays, and the next one begins on a new line.
  await page.keyboard.press("Enter");
  {
    await using _again = await startServer({ file, port: server.port });
    await loggedIn(client);
    await lost.waitFor({ state: "detached" });
    await page.keyboard.type("tence");
    await holds(client, "Half a sen\ntence");
    assert.equal(await page.locator("[role=alertdialog]").count(), 0);
    // An emoji picker that is left open doesn't block messages for long.
    await page.locator("#smileysButton").click();
    await page.locator("#smilesWindow").waitFor();
  }

  await lost.waitFor();
  await page.getByText("Break").click();
  await page.locator("#passwordField input").waitFor();
  assert.equal(await page.locator("#loginField input").inputValue(), "ann");
});

test("shows no dialogs or drafts of the old server after a reinstallation", async (t) => {
  const server = await startServer();
  t.after(() => server.close());
  server.say("boris", "ann", "Hello");
  await using client = await startClient({ server });
  await logIn(client, "ann");
  await hurry(client);
  await open(client, BORIS);
  await client.page.keyboard.type("Between us: ");
  await server.close();
  await using other = await startServer({ port: server.port });
  await logIn(client, "ann");
  assert.equal(await row(client, BORIS).count(), 0);
  other.say("boris", "ann", "Who are you?");
  await open(client, BORIS);
  await write(client, "Ann");
  await message(client, "Ann").waitFor();
  assert.deepEqual(await messages(client).locator(".messageText").allInnerTexts(), ["Who are you?", "Ann"]);
});

test("stops reconnecting if the server refuses the login", async () => {
  await using server = await startServer();
  server.say("boris", "ann", "Hello");
  await using client = await startClient({ server });
  let typed = "";
  for (const [error, reason] of [
    [14, "incorrect user password"],
    [15, "the user UIN 1 is blocked"],
    [17, "a user with this UIN (1) is not registered"],
  ] as const) {
    await logIn(client, "ann");
    await hurry(client);
    await open(client, BORIS);
    await holds(client, typed);
    server.refuse(CMD.cs_login, error, [1]);
    server.cut();
    await client.page.getByText(reason).waitFor();
    // A user who is still writing neither closes the error nor loses a word.
    await write(client, `${error}`);
    typed += `${error}\n`;
    await client.page.getByRole("button", { name: "Close", exact: true }).click();
    await client.page.locator("#passwordField input").waitFor();
  }
});

test("notices a lost connection as soon as the network is back", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  const { page } = client;
  await page.locator("#loginField").waitFor();
  // Without the regular pings, which would notice it later.
  await page.evaluate(() => void Object.assign(ovConst, { PingInterval: 3_600_000 }));
  await logIn(client, "ann");
  server.lose(CMD.cs_ping2, 99);
  // Repeated, because soon after other traffic the server isn't asked.
  await page.evaluate(() => void setInterval(() => dispatchEvent(new Event("online")), 500));
  await page.getByText("Restoring connection!").waitFor();
});

test("repeats a remembered login until the server is back", async (t) => {
  const home = homeFolder(t);
  const file = join(home, "server.db");
  const server = await startServer({ file });
  t.after(() => server.close());
  {
    await using client = await startClient({ server, home });
    await client.page.getByRole("checkbox", { name: "Connect automatically" }).check();
    // The login is also remembered if the connection breaks just before it is finished.
    const isNearlyDone = server.lose(CMD.cs_login_done);
    await enter(client, "ann");
    await isNearlyDone;
    await hurry(client);
    server.cut();
    await loggedIn(client);
    await client.logged("stored password cleared");
    await client.quit();
  }
  server.lose(CMD.cs_login_by_token);
  await using client = await startClient({ home });
  await client.logged("login by token");
  await hurry(client);
  await server.close();
  await client.page.getByText("Restoring connection!").waitFor();
  await client.logged("network error");
  await using _again = await startServer({ file, port: server.port });
  await loggedIn(client);
});
