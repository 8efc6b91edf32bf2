import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer } from "../../demo/server.ts";
import { startClient } from "./fixtures/client.ts";
import { enter, loggedIn, logIn } from "./fixtures/session.ts";

const servers = (page: Page) => page.locator(".ov-servers .ov-item");
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).last().click();
const fill = (page: Page, field: string, text: string | number) => page.locator(`#${field} input`).fill(String(text));

test("tests, adds, changes and deletes servers, and refuses duplicates", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  const { page } = client;
  await page.locator("#toggleServerInfo").click();
  await press(page, "Add");
  // Pasted with surrounding spaces.
  await fill(page, "servHost", " 127.0.0.1 ");
  await fill(page, "servPort", `${server.port} `);
  await press(page, "Test");
  await page.getByText("The test was completed successfully!").waitFor();
  await press(page, "Save");
  await page.getByText("already exists!").waitFor();
  await press(page, "OK");

  // The refusal keeps the form, and the next response belongs to the next request.
  await fill(page, "servPort", 1);
  await press(page, "Test");
  await page.getByText("the server does not answer").waitFor();
  await fill(page, "servPort", 70_000);
  await fill(page, "servName", "Old <b>office</b>");
  await press(page, "Save");
  const added = servers(page).and(page.locator("[aria-selected=true]"));
  await added.getByText("127.0.0.1: 2004").waitFor();

  await press(page, "Change");
  await fill(page, "servHost", "Office.LAN");
  await page.keyboard.press("Enter");
  await added.getByText("office.lan: 2004").waitFor();
  assert.equal(await servers(page).count(), 2);
  await press(page, "Delete");
  await page.getByText("Old <b>office</b>, office.lan: 2004").waitFor();
  await press(page, "Delete");
  await added.getByText("Demo").waitFor();
  assert.equal(await servers(page).count(), 1);

  await page.locator("#applyServerBtnServerManager").press("Escape");
  await logIn(client, "ann");
  await page.waitForFunction(() => ovConst.ClientSettings.ServID);

  // A command to switch to no server, or to the current one, is ignored.
  server.push("ann", CMD.sc_change_server, { Immediately: true });
  const order = { IP1: "127.0.0.1", Port1: server.port, ServName: "Here", Immediately: true };
  server.push("ann", CMD.sc_change_server, order);
  await page.waitForFunction(() => JSON.stringify(ovComponents.root.acConfig.serversInfo).includes("Here"));
  assert.equal(await page.evaluate(() => ovConst.LoggedIn), true);
  await page.reload();

  // The server of the last login is selected until the user chooses another one.
  await page.locator("#toggleServerInfo").click();
  await press(page, "Add");
  await fill(page, "servHost", "new.lan");
  await press(page, "Save");
  await page.locator("#applyServerBtnServerManager").press("Escape");
  await page.getByRole("button", { name: "українська" }).click();
  await page.getByRole("tab", { name: "Вхід" }).waitFor();
  assert.equal(await page.evaluate(() => ovConst.ServerInfo.Host), "new.lan");
});

test("saves a server found on the network after the first login", async () => {
  await using _server = await startServer({ name: "Found", discovery: true, serverPassword: "gate" });
  const env = { NODE_OPTIONS: `--import=${import.meta.resolve("./fixtures/loopbackNetwork.ts")}` };
  await using client = await startClient({ env });
  const { page } = client;
  await page.locator("#loginSelectServerLogin.linkColor", { hasText: "Found" }).waitFor();
  for (const password of ["wrong", "gate"]) {
    await enter(client, "ann");
    await page.locator(".ov-window[opened] input").fill(password);
    await page.keyboard.press("Enter");
    if (password === "wrong") await press(page, "Close");
  }
  await loggedIn(client);
  await page.waitForFunction(() => ovConst.ClientSettings.ServID);
  await page.reload();
  await page.locator("#loginSelectServerLogin.green", { hasText: "Found" }).waitFor();
});
