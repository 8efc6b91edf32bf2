import assert from "node:assert/strict";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { addConference } from "../../demo/conferences.ts";
import { startServer, TRIAL_PEOPLE } from "../../demo/server.ts";
import { startClient } from "./fixtures/client.ts";
import { logIn } from "./fixtures/session.ts";
import { BORIS, choose, holds, input, message, OLENA, open } from "./fixtures/talk.ts";

test("forwards a message with the draft as its comment, without losing it", async () => {
  const oleh = { login: "oleh", password: "oleh", name: "Олег Бондар", sex: 1 };
  const profile = { WorkDept: "Левада 19" };
  const department = Array.from({ length: 15 }, (_, n) => ({ login: `dept${n}`, name: "Гість", profile }));
  await using server = await startServer({ people: [...TRIAL_PEOPLE, oleh, ...department] });
  server.say("boris", "ann", "The key is under the mat");
  server.say("olena", "ann", "Hello!");
  addConference(server.hub.store, { name: "Збори", owner: server.uin("ann"), members: [server.uin("ann")] });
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
      // Enter selects the person of that name as soon as they are listed.
      if (!chosen) await picker.locator("#fwdSearch input").press("Enter");
      await picker
        .getByRole("option")
        .nth(chosen + 1)
        .waitFor({ state: "detached" });
      await picker.getByRole("option", { name }).waitFor();
      if (chosen) await picker.getByRole("option", { name }).click();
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
  assert.match(await message(ann, "The key is under the mat").innerText(), /Forwarded from/);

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

  // Enter before the results selects a person only if exactly one name matches, and never a conference.
  await choose(ann, message(ann, "Hello!"), "Forward");
  await picker.locator(":focus").waitFor();
  const selected = picker.getByRole("option", { selected: true });
  const missed = picker.getByRole("status");
  // Several people begin with "ол". With "лев", the server may know more people than it lists.
  for (const [name, state] of [
    ["ол", "visible"],
    ["лев", "detached"],
  ] as const) {
    await ann.page.keyboard.type(name);
    await ann.page.keyboard.press("Enter");
    await missed.getByText(name).waitFor();
    await picker.getByRole("option", { name: oleh.name }).waitFor({ state });
    // Pressed again, the key doesn't select the first of them.
    await ann.page.keyboard.press("Enter");
  }
  // Neither does Enter just after the results have appeared.
  await ann.page.keyboard.type("оле");
  await ann.page.waitForFunction((name) => {
    const rows = [...document.querySelectorAll("#ForwardPicker [role=option]")];
    const areListed = rows.length === 2 && rows.some(({ textContent }) => textContent?.includes(name));
    const enter = new KeyboardEvent("keydown", { key: "Enter" });
    return areListed && document.querySelector("#fwdSearch")?.dispatchEvent(enter);
  }, oleh.name);
  await missed.getByText("оле").waitFor();
  assert.equal(await selected.count(), 0);
  // A person's number works like a name.
  await ann.page.keyboard.type(String(server.uin("boris")));
  await ann.page.keyboard.press("Enter");
  await selected.waitFor();
  assert.equal(await missed.innerText(), "Not selected: ол, оле");
  // Pressing Enter again doesn't add the next result.
  await ann.page.keyboard.press("Enter");
  assert.match(await selected.innerText(), RegExp(BORIS));

  // Names entered while the server is slow are all selected. Until then, Ctrl+Enter sends nothing.
  const answer = Promise.withResolvers<void>();
  server.delay(CMD.cs_find_users, () => answer.promise);
  for (const name of ["бонд", "коваль"]) {
    await ann.page.keyboard.type(name);
    await ann.page.keyboard.press("Enter");
  }
  await ann.page.keyboard.press("Control+Enter");
  answer.resolve();
  await selected.nth(2).waitFor();

  // Enter again selects the only person found, here by their login.
  await ann.page.keyboard.type("dept3");
  await ann.page.keyboard.press("Enter");
  await picker.getByRole("option", { name: "Гість" }).waitFor();
  await ann.page.keyboard.press("Enter");
  await selected.nth(3).waitFor();
  // Only one person has an entered number, even if the server knows more results than it lists.
  await ann.page.keyboard.type(String(server.uin("dept14")));
  await ann.page.keyboard.press("Enter");
  await selected.nth(4).waitFor();
  assert.equal(await missed.innerText(), "");

  // If the server doesn't answer, the user clears the name, and Ctrl+Enter works again.
  const lost = server.lose(CMD.cs_find_users);
  await ann.page.keyboard.type("xyz");
  await ann.page.keyboard.press("Enter");
  await lost;
  await ann.page.keyboard.press("Backspace");
  await picker.getByRole("option", { name: "Збори" }).waitFor();
  await ann.page.keyboard.press("Control+Enter");
  await ann.page.getByText("Not selected: xyz").waitFor();
  await picker.waitFor({ state: "detached" });

  // On a busy page, the menu's timers run when the user is already writing in the window.
  await ann.page.evaluate(() => {
    const schedule = setTimeout;
    const late = (act: () => void, ms = 0, ...args: []) => schedule(act, 200 + ms * 50, ...args);
    globalThis.setTimeout = late as typeof setTimeout;
  });
  await choose(ann, message(ann, "Hello!"), "Forward");
  await picker.locator(":focus").waitFor();
  await ann.page.keyboard.type("Boris Two", { delay: 60 });
  assert.equal(await picker.locator("#fwdSearch input").inputValue(), "Boris Two");
});
