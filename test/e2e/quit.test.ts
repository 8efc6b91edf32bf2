import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer } from "../../demo/server.ts";
import { until } from "../until.ts";
import { startClient } from "./fixtures/client.ts";
import { hurry, logIn } from "./fixtures/session.ts";
import { confirm } from "./fixtures/talk.ts";

test("quits with Alt+X after a question, even if nothing can be stored", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  const { page } = client;
  await logIn(client, "ann");
  await page.waitForFunction(() => /^Orvane Client [\d.]+ - Ann Miller .*\(Online\)$/.test(document.title));
  await page.evaluate((save) => {
    const { invoke } = orvaneHost;
    orvaneHost.invoke = async (question, ...args) => {
      if ([args[0]].flat()[0] !== save) return invoke(question, ...args);
      if (JSON.stringify(args).includes("Some words")) throw new Error("The disk is full");
      return new Promise(() => {});
    };
    ovComponents.root.userStorage.set("draft", "Some words");
  }, CMD.ce_storage_save);

  await page.waitForFunction(() => ovComponents.root.userStorage.hasWriteFailed);
  // Tab leads to "No".
  await page.keyboard.press("Alt+KeyX");
  await page.locator("vaadin-confirm-dialog vaadin-button:focus").waitFor();
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await page.locator("vaadin-confirm-dialog").waitFor({ state: "detached" });
  // Pressed in one movement, with Alt held until the end.
  await page.keyboard.down("Alt");
  await page.keyboard.press("KeyX");
  await page.getByText("If you quit now, they are lost").waitFor();
  await page.getByText("Exit from chat?").waitFor();
  assert.equal(server.clients("ann").length, 1);
  await confirm(client);
  assert.equal(await client.exited, 0);
  await until("the end of the session", () => !server.clients("ann").length);
});

test("asks before quitting above the notice that the session has ended", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  const { page } = client;
  await logIn(client, "ann");
  await hurry(client);
  const question = page.locator("vaadin-confirm-dialog");
  const notice = page.getByRole("button", { name: "Close", exact: true });
  const decline = async () => {
    // Only the question has the focus, whether it came before or after the notice.
    await question.locator("vaadin-button:focus").waitFor();
    assert.equal(await notice.isVisible(), false);
    await page.keyboard.press("Escape");
    await question.waitFor({ state: "detached" }); // it fades out with the focus
    await notice.waitFor();
  };
  await page.keyboard.press("Alt+KeyX");
  await page.getByText("Exit from chat?").waitFor();
  server.refuseEverybody(4);
  server.cut("ann");
  await page.getByText("you do not have rights").last().waitFor({ state: "attached" });
  await decline();
  client.order("tray", "Exit from Orvane");
  await decline();
  await notice.click();
  await page.locator("#passwordField input").waitFor();
});

test("ends during a login, though the page has just asked to be hidden", async () => {
  await using client = await startClient();
  await client.page.evaluate((hide) => {
    addEventListener("beforeunload", () => window.orvaneHost.send("ce_CMD", [hide, false]));
  }, CMD.ce_hide_or_close_by_x);
  assert.equal(await client.quit(), 0);
});

test("ends the program while its page hangs", async () => {
  await using client = await startClient();
  await client.page.locator("#loginField").waitFor();
  await client.page.evaluate("void setTimeout(() => { for (;;); })");
  client.order("tray", "Exit from Orvane");
  assert.equal(await client.exited, 0);
});

test("starts a new client while the old one still ends", async () => {
  await using client = await startClient();
  await client.logged("Later starts call");
  // The client waits a while for a page that hangs.
  await client.page.evaluate("void setTimeout(() => { for (;;); })");
  const ended = client.quit();
  await using next = await startClient({ home: client.home });
  await next.page.locator("#loginField").waitFor();
  assert.equal(await ended, 0);
});

test("restores a crashed page, and ends its session with the server", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  await logIn(client, "ann");
  const devTools = await client.page.context().newCDPSession(client.page);
  await assert.rejects(devTools.send("Page.crash"));
  await client.logged("is loaded anew");
  // The test's connection to the page is lost for good after a crash.
  await client.openPage();
  await client.page.locator("#loginField").waitFor();
  assert.equal(server.clients("ann").length, 0);
  await logIn(client, "ann");
});

test("writes the length of a recording when the system shuts down", async () => {
  await using client = await startClient();
  // A video without a length.
  const film = Buffer.from("1a45dfa384428681011853806701ffffffffffffff1549a966872ad7b18307a1201f43b67583e78100", "hex");
  await client.command(CMD.ce_chunk_media, new Uint8Array(film), "call.webm", "video", client.home);
  assert.equal(await client.quit(), 0);
  assert.ok(readFileSync(join(client.home, "call.webm")).includes(Buffer.from("448988", "hex")));
});
