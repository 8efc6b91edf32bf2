import assert from "node:assert/strict";
import { existsSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer } from "../../demo/server.ts";
import { startClient } from "./fixtures/client.ts";
import { logIn } from "./fixtures/session.ts";

test("browses the server's files by keyboard, and retries a download", async () => {
  await using server = await startServer();
  await server.putIntoFileArea(undefined, "/Plans/<b>2027.txt", Buffer.from("a plan"));
  await server.putIntoFileArea("ann", "/own.txt", Buffer.from("hers"));
  await using client = await startClient({ server });
  const { page } = client;
  await logIn(client, "ann");
  const area = page.locator("#CommonFiles");
  server.lose(CMD.cs_create_token);
  await page.locator("#btn_CommonFiles").click();
  await area.getByText("For everybody").click();
  await area.getByText("The server doesn't answer").waitFor();
  await area.getByText("Try again").click();

  await area.getByRole("option", { name: "Plans" }).waitFor();
  await page.keyboard.press("Enter");
  await area.getByText("<b>2027.txt").waitFor();
  const saved = join(client.home, "plan.txt");
  client.order("dialog", { filePath: "", canceled: true });
  await page.keyboard.press("Enter");
  await client.called("dialog.showSaveDialog");
  client.order("dialog", { filePath: saved });
  await page.locator("#areaFiles[aria-disabled=false]").waitFor();
  await page.keyboard.press("Enter");
  await area.getByRole("button", { name: "Show in folder" }).waitFor();
  assert.equal(readFileSync(saved, "utf8"), "a plan");

  // The server has ended the session of the file area.
  await page.evaluate((code) => window.orvaneHost.send("ce_CMD", [code]), CMD.ce_ftp_quit);
  rmSync(saved);
  client.order("dialog", { filePath: saved });
  await page.locator("#areaFiles").press("Enter");
  await area.getByRole("button", { name: "Show in folder" }).waitFor();
  assert.ok(existsSync(saved));

  for (const _ of ["Plans", "For everybody"]) await area.getByRole("button", { name: "Back" }).click();
  await area.getByRole("button", { name: "Open in file manager" }).first().dblclick();
  await client.called("shell.openExternal");
  await area.getByText("Only for me").click();
  await area.getByText("own.txt").waitFor();
  client.order("dialog", { filePath: saved });
  await area.getByLabel("Find...").fill("own");
  await page.keyboard.press("Enter");
  await area.getByRole("button", { name: "Show in folder" }).waitFor();
  assert.equal(readFileSync(saved, "utf8"), "hers");
  assert.equal(client.calls.filter(({ call }) => call === "shell.openExternal").length, 1);
});
