import assert from "node:assert/strict";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer, TRIAL_PEOPLE } from "../../demo/server.ts";
import { startClient } from "./fixtures/client.ts";
import { hurry, logIn, reconnect } from "./fixtures/session.ts";
import { step } from "./fixtures/step.ts";
import { BORIS, confirm, errorCard, holds, input, message, open } from "./fixtures/talk.ts";

/** The browser needs minutes to lay them out. */
const marks = `a${"\u0301".repeat(100_000)}`;

test("finds old messages, and shows them in their context", async (t) => {
  const people = TRIAL_PEOPLE.map((person) => ({ ...person, profile: { WorkPosition: marks } }));
  await using server = await startServer({ people });
  server.say("boris", "ann", `apples ${marks}`);
  for (let i = 2; i <= 100; i++) server.say("boris", "ann", `${i % 20 ? "pears" : "apples"} ${i}`);
  // She has deleted this message on her phone, for herself only.
  server.say("ann", "boris", JSON.stringify({ Idx: 18, Type: 1 }), CMD.msgType.ADM_DELETE_MESSAGE);
  await using ann = await startClient({ server });
  await logIn(ann, "ann");
  await hurry(ann);
  await open(ann, BORIS);
  const { page } = ann;
  await page.locator("#PrivateInfo").getByText("Position").waitFor({ state: "attached" });
  await input(ann).fill("I think");

  await step(t, "repeats a search that was lost with the connection", async () => {
    await page.keyboard.press("Control+Shift+F");
    // A refused request takes no later response.
    server.refuse(CMD.cs_search_history, 279);
    await page.locator("#HistorySearch input").fill("plums");
    await errorCard(ann).click();
    await confirm(ann);
    // A request lost with the connection is repeated.
    const asked = Promise.withResolvers<void>();
    server.delay(CMD.cs_search_history, () => {
      asked.resolve();
      return new Promise(() => {});
    });
    await page.locator("#HistorySearch input").fill("apples");
    await asked.promise;
    await reconnect(ann, () => server.cut());
  });

  await step(t, "shows found messages in their context", async () => {
    await page.getByRole("option", { name: "apples 20" }).waitFor();
    assert.equal(await page.locator(".ov-hits [role=option]").count(), 6);
    for (const key of ["ArrowDown", "ArrowDown", "Enter"]) await page.keyboard.press(key);
    await page.locator(".ovMsgFlash", { hasText: "apples 80" }).waitFor();
    await page.locator(".ov-history-context").getByText("pears 71").waitFor();
    // The menu of a found message works, although its dialog isn't open.
    const context = page.locator(".ov-history-context .msgWrap");
    await page.getByRole("option", { name: "apples 20" }).click();
    await context.filter({ hasText: "pears 19" }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Delete" }).click();
    await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
    await context.filter({ hasText: "pears 19" }).waitFor({ state: "detached" });
    assert.equal(await context.filter({ hasText: "pears 18" }).count(), 0);
  });

  await step(t, "returns to the unchanged conversation", async () => {
    await page.keyboard.press("Escape");
    await page.keyboard.type(" so");
    await holds(ann, "I think so");
  });

  await step(t, "answers a message found in the search", async () => {
    await page.keyboard.press("Control+Shift+F");
    await page.keyboard.type("apples 20");
    await page.getByRole("option", { name: "apples 20" }).click();
    await page.locator(".ovMsgFlash", { hasText: "apples 20" }).waitFor();
    for (const key of ["Tab", "ArrowDown", "Enter"]) await page.keyboard.press(key);
    await page.getByRole("menuitem", { name: "Answer" }).click();
    await page.locator("#replyBlockWrapper", { hasText: "pears 21" }).waitFor();
    // The answer is still attached after another page was open.
    await page.keyboard.press("Control+Shift+F");
    await page.locator("#HistorySearch input:focus").waitFor();
    await page.keyboard.press("Escape");
    await page.keyboard.type(" too");
    await page.keyboard.press("Enter");
    await message(ann, "I think so too").filter({ hasText: "pears 21" }).waitFor();
  });

  await step(t, "mentions the author of a message found in the search", async () => {
    await page.keyboard.press("Control+Shift+F");
    await page.keyboard.type("apples 20");
    await page.getByRole("option", { name: "apples 20" }).first().click();
    await page.locator(".ov-history-context ._messageUserName").first().click({ button: "right" });
    await page.getByRole("menuitem", { name: "Mention" }).click();
    await holds(ann, `@${BORIS} `);
    await page.locator("#enterChatTextChatFrame:focus").waitFor();
  });
});
