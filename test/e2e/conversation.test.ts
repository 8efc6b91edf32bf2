import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { addConference } from "../../demo/conferences.ts";
import { startServer } from "../../demo/server.ts";
import { homeFolder, startClient } from "./fixtures/client.ts";
import { hurry, loggedIn, logIn, reconnect } from "./fixtures/session.ts";
import { step } from "./fixtures/step.ts";
import {
  ANN,
  attach,
  attachFiles,
  BORIS,
  causeEvent,
  choose,
  confirm,
  input,
  message,
  messages,
  OLENA,
  open,
  write,
} from "./fixtures/talk.ts";

test("syncs marks, replies, edits, reactions and deletions of two people", async (t) => {
  await using server = await startServer();
  server.say("boris", "ann", "Hello!");
  await using ann = await startClient({ server });
  // Her computer's clock is ahead.
  await ann.page.evaluate(() => {
    const { now } = Date;
    Date.now = () => now() + 7_200_000;
  });
  await logIn(ann, "ann");
  await open(ann, BORIS);
  const asked = messages(ann).nth(1);

  await step(t, "shows that a message was sent", async () => {
    await write(ann, "Tea 🙂 at five?");
    await asked.locator(".messageSend").waitFor();
  });

  await using boris = await startClient({ server });
  await logIn(boris, "boris");
  const changed = message(boris, "Or six?");
  const answer = message(ann, "Six.").locator(".messageText");

  await step(t, "shows that it was received, then read", async () => {
    await asked.locator(".messageGot").waitFor();
    await open(boris, ANN);
    await asked.locator(".messageRead").waitFor();
  });

  await step(t, "shows the partner's local time, even if an earlier request got no answer", async () => {
    void server.lose(CMD.cs_get_remote_uin_current_time);
    await boris.page.evaluate(() => {
      for (const tool of ["CommonContacts", "PrivateInfo", "CommonContacts", "PrivateInfo"] as const)
        ovComponents.root.$broadcast("toggleTool", [tool]);
    });
    // Her computer reports its local time, which goes on with the clock.
    const clock = boris.page.locator(`#userCurrentTime-${server.uin("ann")}`);
    const [before, after] = await clock.evaluate(async (element, UIN) => {
      const { now } = Date;
      const before = element.textContent;
      Date.now = () => now() + 3_600_000;
      ovComponents.root.$broadcast("onTypingNotify", [{ UIN }]);
      await Promise.resolve();
      Date.now = now;
      return [before, element.textContent].map((text) => text.trim().slice(0, 2));
    }, server.uin("ann"));
    assert.notEqual(after, before);
  });

  await step(t, "edits the last message with the up arrow", async () => {
    await ann.page.keyboard.press("ArrowUp");
    await asked.locator(".messageText").click();
    await ann.page.keyboard.press("Escape");
    assert.equal(await input(ann).inputValue(), "");
    await ann.page.keyboard.press("ArrowUp");
    assert.equal(await input(ann).inputValue(), "Tea 🙂 at five?");
    await write(ann, " Or six?");
    await changed.locator(".emojiSize[alt='🙂']").waitFor();
    // Esc hides the window if there is nothing to close.
    const devTools = await ann.page.context().newCDPSession(ann.page);
    assert.equal((await devTools.send("Browser.getWindowForTarget")).bounds.windowState, "normal");
  });

  await step(t, "adds and removes a reaction", async () => {
    await changed.click({ button: "right" });
    await boris.page.locator(".ov-menu-reactions [value='1F44D']").click();
    await asked.locator(".emjBlock [code='1F44D']").waitFor();
    await changed.locator(".emjBlock.mine .emjClick").click();
    await asked.locator(".emjBlock").waitFor({ state: "detached" });
  });

  await step(t, "keeps the list of reactions open when the other person reacts", async () => {
    const heart = changed.locator(".emjAllSmiles [code='2764']");
    for (const place of [changed, changed.locator(".emjFirstSelect"), heart]) await place.hover();
    const handled = boris.page.evaluate(
      () => new Promise<void>((resolve) => void ovComponents.root.$on("addChatMessage", () => resolve())),
    );
    await asked.click({ button: "right" });
    await ann.page.locator(".ov-menu-reactions [value='1F44D']").click();
    await handled;
    assert.ok(await heart.isVisible());
    await input(boris).hover();
    await changed.locator(".emjBlock [code='1F44D']").waitFor();
    for (const place of [changed, changed.locator(".emjPlusWrap")]) await place.hover();
    await heart.click();
    await asked.locator(".emjBlock [code='2764']").waitFor();
    for (const { page } of [ann, boris]) await page.locator(".emjBlock.mine .emjClick").click();
    await asked.locator(".emjBlock").waitFor({ state: "detached" });
  });

  await step(t, "quotes a message chosen by keyboard", async () => {
    await input(boris).press("Control+ArrowUp");
    await boris.page.keyboard.press("Enter");
    await boris.page.getByRole("menuitem", { name: "Answer" }).click();
    await write(boris, "Six.");
    assert.match(await answer.locator(".quoteMessage").innerText(), /Ann Miller.*\n.*Or six\?/);
  });

  await step(t, "sends nothing while Enter is still held down", async () => {
    // Enter has answered a question, and is still held down.
    await input(ann).fill("And n");
    await input(ann).blur();
    await ann.page.keyboard.down("Enter");
    await input(ann).focus();
    await ann.page.keyboard.down("Enter");
    await ann.page.keyboard.up("Enter");
    assert.equal(await input(ann).inputValue(), "And n");
  });

  await step(t, "deletes a message on both sides", async () => {
    await choose(ann, asked, "Delete");
    // The second click of a double click on the entry doesn't answer the question.
    await ann.page.getByRole("button", { name: "Delete" }).dispatchEvent("click", { detail: 2 });
    await confirm(ann);
    await boris.page.locator(".messageUser .msgWrap").waitFor({ state: "detached" });
    assert.deepEqual(await messages(ann).locator(".messageText").allInnerTexts(), ["Hello!", await answer.innerText()]);
  });
});

test("restores a draft after a restart, and shows who is typing", async (t) => {
  await using server = await startServer();
  const home = homeFolder(t);
  server.say("boris", "ann", "Hello!");
  server.say("olena", "ann", "Hi!");
  {
    await using ann = await startClient({ server, home });
    await using boris = await startClient({ server });
    await Promise.all([logIn(ann, "ann"), logIn(boris, "boris")]);
    await open(boris, ANN);
    await open(ann, BORIS);
    await ann.page.keyboard.type("I wanted to say");
    await boris.page.locator("#framePrivateTypingTextNotify").getByText(`${ANN} typing...`).waitFor();

    await choose(ann, message(ann, "Hello!"), "Answer");
    // The menu of a message closes with its dialog, because it would act on another message.
    await message(ann, "Hello!").click({ button: "right" });
    const entry = ann.page.getByRole("menuitem", { name: "Answer" });
    await entry.waitFor();
    await ann.page.evaluate(
      (id) => void ovComponents.root.$broadcast("selectDialog", [id]),
      `UIN-${server.uin("olena")}`,
    );
    await entry.waitFor({ state: "detached" });
    await open(ann, "Олена");
    assert.equal(await input(ann).inputValue(), "");
    // The message that she replies to is removed from the page.
    for (let i = 1; i <= 110; i++) server.say("boris", "ann", `More ${i}.`);
    await ann.page.getByText("More 110.").first().waitFor({ state: "attached" });
    await open(ann, BORIS);
    assert.equal(await input(ann).inputValue(), "I wanted to say");
    await ann.page.locator("#replyBlockWrapper").getByText("Hello!").waitFor();
    await ann.page.keyboard.type(" that");
    await ann.quit();
  }
  await using ann = await startClient({ server, home });
  await logIn(ann, "ann");
  await open(ann, BORIS);
  await ann.page.waitForFunction(() => document.querySelector("textarea")?.value === "I wanted to say that");
});

test("adds older messages once, above the visible ones", async (t) => {
  await using server = await startServer();
  for (let i = 1; i <= 120; i++) server.say("boris", "ann", `number ${i}.`);
  server.say("ann", "olena", "Long ago");
  // With a scaled screen.
  await using ann = await startClient({ server, env: { ORVANE_SWITCHES: "--force-device-scale-factor=1.25" } });
  const { page } = ann;
  await logIn(ann, "ann");
  await open(ann, BORIS);
  await message(ann, "number 120.").waitFor();
  await page.locator(".ov-frame:not([data-away])").hover();

  const atEnd = () => {
    const frame = document.querySelector(".ov-frame:not([data-away])") as HTMLElement;
    return frame.scrollHeight - frame.scrollTop - frame.clientHeight < 2;
  };
  /** After a scroll down, the last pixels follow within this time. */
  const snapped = () => page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 1500)));

  await step(t, "stays above the end when older messages are added", async () => {
    const { width, height } = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
    const frame = page.locator(".ov-frame:not([data-away])");
    // Almost all messages fit into the view.
    const hidden = await frame.evaluate(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight);
    await page.setViewportSize({ width, height: height + hidden - 100 });
    await page.waitForFunction(atEnd);
    const count = await messages(ann).count();
    await page.mouse.wheel(0, -100);
    await page.waitForFunction((count) => document.querySelectorAll(".msgWrap").length > count, count);
    await snapped();
    assert.equal(await page.evaluate(atEnd), false);
    await page.setViewportSize({ width, height });
  });

  await step(t, "adds older messages above the visible ones", async () => {
    const first = message(ann, "number 1.");
    while (!(await first.count())) {
      const oldest = messages(ann).first();
      const text = await oldest.innerText();
      const count = await messages(ann).count();
      await page.mouse.wheel(0, -100_000);
      await page.waitForFunction((count) => document.querySelectorAll(".msgWrap").length > count, count);
      const frame = await page.locator(".ov-output").boundingBox();
      const place = await message(ann, text.split("\n")[0] ?? "").boundingBox();
      assert.ok(frame && place && Math.abs(place.y - frame.y) < 120, `${text} went away: ${place?.y}`);
    }
    const numbers = await messages(ann).locator(".messageText").allInnerTexts();
    assert.deepEqual(
      numbers,
      Array.from({ length: 120 }, (_, i) => `number ${i + 1}.`),
    );
  });

  await step(t, "scrolls to new messages only if the end is visible", async () => {
    server.say("boris", "ann", "Are you there?");
    await message(ann, "Are you there?").waitFor();
    await page.locator("#btn_MainMenu").click();
    await page.locator("#menuSettings").click();
    await page.locator("#ChatFrame").waitFor({ state: "hidden" });
    server.say("boris", "ann", "Anybody?");
    const change = { Idx: 120, Type: 0, MsgNew: "the last number." };
    server.say("boris", "ann", JSON.stringify(change), CMD.msgType.TEXT_MODIFY);
    await page.locator(".msgWrap", { hasText: "the last number." }).waitFor({ state: "attached" });
    await page.locator("#btn_MainMenu").click();
    await page.locator("#ChatFrame").waitFor();
    assert.equal(await page.evaluate(atEnd), false);
    // Nor are the messages below marked as read.
    const marks = "SELECT read FROM members WHERE uin = ?";
    assert.equal(server.hub.store.row<{ read: number }>(marks, server.uin("ann"))?.read, 120);
    const unread = page.locator(`#dUIN-${server.uin("boris")} .ov-badge`);
    await unread.waitFor();
    await page.locator("#scrollDownButton").click();
    await page.locator("#scrollDownButton").waitFor({ state: "hidden" });
    await unread.waitFor({ state: "detached" });
    server.say("boris", "ann", "Hello?");
    await message(ann, "Hello?").waitFor();
    await page.waitForFunction(atEnd);
  });

  await step(t, "keeps text in place while it is selected", async () => {
    const place = () => message(ann, "Hello?").boundingBox();
    await message(ann, "Hello?").hover();
    await causeEvent(ann, "mousedown", () => page.mouse.down());
    const before = await place();
    await server.flood("boris", "ann", 30, 12);
    await message(ann, "message 12").waitFor();
    assert.deepEqual(await place(), before);
    await page.mouse.up();
    await page.waitForFunction(atEnd);
  });

  await step(t, "keeps an open menu in place", async () => {
    const entry = page.getByRole("menuitem", { name: "Mention" });
    server.say("ann", "boris", "Soon");
    server.say("boris", "ann", "Then I wait");
    await message(ann, "Then I wait").waitFor();
    await page.waitForFunction(atEnd);
    await page.locator("._messageUserName:visible").last().click();
    await page.mouse.move(0, 0);
    const shown = await entry.boundingBox();
    server.say("boris", "ann", "Where?");
    await message(ann, "Where?").waitFor();
    await page.waitForFunction(atEnd);
    assert.deepEqual(await entry.boundingBox(), shown);
    await page.keyboard.press("Escape");
  });

  await step(t, "stays where the user scrolls when messages arrive", async () => {
    await page.locator(".ov-frame:not([data-away])").hover();
    const talk = server.flood("boris", "ann", 30, 12);
    for (let turns = 0; turns < 8; turns++) await page.mouse.wheel(0, -100);
    await talk;
  });

  await step(t, "scrolls to the end when something is sent", async () => {
    await page.locator("#scrollDownButton").waitFor();
    await attach(ann, "Code");
    await page.getByRole("textbox", { name: "Code" }).fill("go();");
    await page.locator("#codeSnippet").getByRole("button", { name: "Send" }).click();
    await message(ann, "go();").waitFor();
    await page.waitForFunction(atEnd);
    await page.locator(".ov-frame:not([data-away])").hover();
    for (let turns = 0; turns < 8; turns++) await page.mouse.wheel(0, -100);
    await page.locator("#scrollDownButton").waitFor();
    await attachFiles(ann, "File", import.meta.filename);
    await message(ann, "conversation.test.ts").waitFor();
    await page.waitForFunction(atEnd);
    await page.setViewportSize({ width: 1000, height: 400 });
    await page.waitForFunction(atEnd);
  });

  await step(t, "scrolls by keyboard after messages have moved", async () => {
    server.say("boris", "ann", "Still here?");
    await message(ann, "Still here?").waitFor();
    await page.waitForFunction(atEnd);
    // Resizes during the scroll don't lead back.
    const resize = async () => {
      for (const height of [410, 420, 430]) await page.setViewportSize({ width: 1000, height });
    };
    // While a button is held down, the scroll may begin late, as it does on a busy computer.
    await input(ann).hover();
    await page.mouse.down();
    await Promise.all([page.keyboard.press("PageUp"), resize()]);
    await page.locator("#scrollDownButton").waitFor();
    await page.mouse.up();
  });

  await step(t, "finds the end in view after a resize", async () => {
    // The end may be visible again in a larger window.
    await page.setViewportSize({ width: 1000, height: 702 });
    await page.locator("#scrollDownButton").waitFor({ state: "hidden" });
    // The text needs fewer lines on a page with the width of the window.
    server.say("boris", "ann", "word ".repeat(30));
    await message(ann, "word word").waitFor();
    await page.evaluate(() => void ovComponents.root.$broadcast("setChatViewAndTools", [{ frame: "Settings" }]));
    await page.locator("#ChatFrame").waitFor({ state: "hidden" });
    await open(ann, BORIS);
    assert.ok(await page.evaluate(atEnd));
  });

  await step(t, "returns to the same line of a long message after a resize", async () => {
    const mark = messages(ann).getByText("example.com");
    const words = "longer ".repeat(750);
    server.say("boris", "ann", `${words} https://example.com ${words}`);
    await mark.waitFor();
    await page.waitForFunction(atEnd);
    await mark.evaluate((element) => element.scrollIntoView());
    await page.locator("#scrollDownButton").waitFor();
    const before = await mark.boundingBox();
    await page.evaluate(() => void ovComponents.root.$broadcast("setChatViewAndTools", [{ frame: "Settings" }]));
    await page.locator("#ChatFrame").waitFor({ state: "hidden" });
    await page.setViewportSize({ width: 1400, height: 702 });
    await open(ann, BORIS);
    const after = await mark.boundingBox();
    // Lines are rewrapped unevenly.
    assert.ok(before && after && Math.abs(after.y - before.y) < 60, `From ${before?.y} to ${after?.y}`);
  });

  await step(t, "stays in place when the next part of a long text is drawn", async () => {
    await page.locator("#scrollDownButton").click();
    server.say("boris", "ann", "word ".repeat(5000));
    const more = message(ann, "word word").locator(".ov-more");
    await more.click();
    await page.locator("#scrollDownButton").waitFor();
    const before = await more.boundingBox();
    await page.evaluate(() => void ovComponents.root.$broadcast("setChatViewAndTools", [{ frame: "Settings" }]));
    await page.locator("#ChatFrame").waitFor({ state: "hidden" });
    await open(ann, BORIS);
    assert.deepEqual(await more.boundingBox(), before);
  });

  await step(t, "stays a little above the end", async () => {
    await page.locator("#scrollDownButton").click();
    await page.waitForFunction(atEnd);
    server.say("boris", "ann", "A short one");
    await message(ann, "A short one").waitFor();
    await page.waitForFunction(atEnd);
    const frame = page.locator(".ov-frame:not([data-away])");
    await frame.hover();
    // As with the scroll bar.
    await causeEvent(ann, "mousedown", () => page.mouse.down());
    await snapped();
    await frame.evaluate(async (element) => {
      const scrolled = new Promise((resolve) => element.addEventListener("scroll", resolve, { once: true }));
      element.scrollBy(0, -50);
      await scrolled;
    });
    await page.mouse.up();
    await snapped();
    assert.equal(await page.evaluate(atEnd), false);
    await page.mouse.wheel(0, -50);
    await snapped();
    assert.equal(await page.evaluate(atEnd), false);
  });

  await step(t, "scrolls with Space after a click on a message", async () => {
    await message(ann, "A short one").click();
    await page.keyboard.press("Shift+Space");
    await page.locator("#scrollDownButton").waitFor();
    assert.equal(await input(ann).inputValue(), "");
  });

  await step(t, "marks messages as read once they are in view", async () => {
    const unread = page.locator(`#dUIN-${server.uin("boris")} .ov-badge`);
    await page.mouse.wheel(0, -500);
    await page.locator("#scrollDownButton").waitFor();
    for (const text of ["One more", "And another", "The last one"]) server.say("boris", "ann", text);
    await unread.waitFor();
    await message(ann, "The last one").waitFor();
    // Messages that arrive during a scroll are shown after it, if the end is near then.
    await snapped();
    const frame = page.locator(".ov-frame:not([data-away])");
    const rest = await frame.evaluate((frame) => frame.scrollHeight - frame.scrollTop - frame.clientHeight);
    await page.mouse.wheel(0, rest - 100);
    await page.locator("#scrollDownButton").waitFor({ state: "hidden" });
    await page.mouse.wheel(0, -15);
    await snapped();
    assert.equal(await unread.count(), 1);
    await page.mouse.wheel(0, 200);
    await unread.waitFor({ state: "detached" });
  });

  await step(t, "keeps a cleared dialog empty", async () => {
    await page.locator("#btnTopContextMenu").click();
    await page.getByRole("menuitem", { name: "Clear chat window" }).click();
    await messages(ann).first().waitFor({ state: "detached" });
    await page.waitForTimeout(500);
    assert.equal(await messages(ann).count(), 0);
  });

  await step(t, "loads the history again from its end", async () => {
    await page.locator(".ov-frame:not([data-away])").hover();
    await page.mouse.wheel(0, -100);
    await message(ann, "Hello?").waitFor();
    await page.waitForFunction(atEnd);
  });

  await step(t, "offers earlier messages if the history is turned off", async () => {
    await page.evaluate(() => void Object.assign(ovConst.ClientSettings, { SysEventsLoadHistoryType: 0 }));
    await open(ann, OLENA);
    await page.getByRole("button", { name: "Show earlier messages" }).click();
    await message(ann, "Long ago").waitFor();
  });
});

test("loses and doubles no message if the connection breaks while sending", async (t) => {
  const file = join(homeFolder(t), "demo.db");
  const server = await startServer({ file });
  t.after(() => server.close());
  server.say("boris", "ann", "Hello!");
  const { id: team } = addConference(server.hub.store, { name: "Team", owner: 1, members: [2] });
  for (const text of ["One", "Two", "Three"]) server.say("boris", team, text);
  await using ann = await startClient({ server });
  const { page } = ann;
  await logIn(ann, "ann");
  await hurry(ann);
  await open(ann, BORIS);
  await write(ann, "This arrives");
  await message(ann, "This arrives").waitFor();

  // The server receives the next message, but its echo is lost. The messages after that are lost completely.
  const [line] = server.clients("ann");
  assert.ok(line);
  const taken = new Promise<void>((resolve) => {
    line.send = (code) => void (code === CMD.sc_private && resolve());
  });
  await write(ann, "So does this");
  await taken;
  server.lose(CMD.cs_private_msg, 2);
  await write(ann, "Not this");
  await write(ann, "nor this");
  await server.close();
  await page.getByText("Restoring connection!").waitFor();

  await using again = await startServer({ file, port: server.port });
  await loggedIn(ann);
  await message(ann, "So does this").waitFor();
  await page.waitForFunction(() => document.querySelector("textarea")?.value === "Not this\nnor this");
  await page.keyboard.press("Enter");
  await message(ann, "nor this").waitFor();
  assert.deepEqual(await messages(ann).locator(".messageText").allInnerTexts(), [
    "Hello!",
    "This arrives",
    "So does this",
    "Not this\nnor this",
  ]);

  // A server restored from a backup assigns lost message indexes again.
  await reconnect(ann, () => {
    again.hub.store.run("DELETE FROM messages WHERE idx > 1");
    again.hub.store.run("UPDATE dialogs SET last = 1");
    again.cut();
  });
  again.say("boris", "ann", "Where was I?");
  again.say("boris", team, "Everybody here?");
  await message(ann, "Where was I?").waitFor();
  await page.locator(".ov-rows").getByText(`${BORIS}: Everybody here?`).waitFor();
});
