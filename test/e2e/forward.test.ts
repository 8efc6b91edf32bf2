import assert from "node:assert/strict";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer } from "../../demo/server.ts";
import { startClient } from "./fixtures/client.ts";
import { logIn } from "./fixtures/session.ts";
import { BORIS, choose, holds, input, message, messages, OLENA, open } from "./fixtures/talk.ts";

test("forwards a message with the draft as its comment, without losing it", async () => {
  await using server = await startServer();
  server.say("boris", "ann", "The key is under the mat");
  server.say("olena", "ann", "Hello!");
  await using ann = await startClient({ server });
  await logIn(ann, "ann");
  await open(ann, BORIS);
  const picker = ann.page.locator("#ForwardPicker");
  const forward = async (...people: string[]) => {
    await message(ann, "under the mat").click({ button: "right" });
    await ann.page.getByRole("menuitem", { name: "Forward" }).click();
    for (const [chosen, name] of people.entries()) {
      await picker.locator("#fwdSearch input").fill(name);
      // The keys select no row before the results arrive.
      await picker.locator("#fwdSearch").evaluate((search) => {
        search.dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowDown" }));
        document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key: " ", bubbles: true }));
      });
      await picker
        .getByRole("option")
        .nth(chosen + 1)
        .waitFor({ state: "detached" });
      await picker.getByRole("option", { name }).waitFor();
      if (chosen) await picker.getByRole("option", { name }).click();
      else await picker.locator("#fwdSearch input").press("Enter");
    }
    // Text typed after the selection goes to the comment, and keeps the selection.
    await ann.page.keyboard.type(", too");
    await picker.getByRole("button", { name: "Forward" }).click();
    await picker.waitFor({ state: "detached" });
  };

  await input(ann).fill("For you");
  server.refuse(CMD.cs_make_forward, 412);
  await forward(BORIS, OLENA);
  await ann.page.getByText("Failed to forward").waitFor();
  await holds(ann, "For you, too");

  await forward(BORIS, OLENA);
  await ann.page.getByText("Forwarded to recipients: 2").waitFor();
  await holds(ann, "");
  await open(ann, OLENA);
  await message(ann, "For you, too, too").waitFor();
  assert.match(await messages(ann).nth(1).innerText(), /Forwarded from .*The key is under the mat/s);

  // An unsent comment is kept for its message, and not sent with another one.
  const comment = picker.locator("#fwdComment");
  for (const [text, begun] of [
    ["Hello!", ""],
    ["For you, too, too", ""],
    ["Hello!", "Only for Boris"],
  ] as const) {
    await choose(ann, message(ann, text), "Forward");
    await picker.locator(":focus").waitFor();
    assert.equal(await comment.inputValue(), begun);
    if (text === "Hello!") await comment.fill("Only for Boris");
    await ann.page.keyboard.press("Escape");
    await picker.waitFor({ state: "detached" });
  }
});
