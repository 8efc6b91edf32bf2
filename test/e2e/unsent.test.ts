import assert from "node:assert/strict";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import type { FrameName } from "../../core/client/source/service/views.ts";
import { addConference } from "../../demo/conferences.ts";
import { startServer } from "../../demo/server.ts";
import { until } from "../until.ts";
import { type Client, homeFolder, startClient } from "./fixtures/client.ts";
import { hurry, logIn, reconnect } from "./fixtures/session.ts";
import { step } from "./fixtures/step.ts";
import {
  attach,
  BORIS,
  card,
  choose,
  holds,
  input,
  message,
  messages,
  OLENA,
  open,
  row,
  write,
} from "./fixtures/talk.ts";

/** Types until the client notices that the connection is lost. */
const typeUntilLost = ({ page }: Client) =>
  until("the lost connection", async () => {
    await page.keyboard.type(".");
    return page.evaluate(() => !ovConst.LoggedIn);
  });

test("returns texts sent on a dead connection", async (t) => {
  await using server = await startServer();
  for (const name of ["boris", "olena"]) server.say(name, "ann", "Hello!");
  await using ann = await startClient({ server });
  await logIn(ann, "ann");
  await hurry(ann);
  await open(ann, OLENA);

  await step(t, "returns each text to the input of its dialog", async () => {
    server.lose(CMD.cs_private_msg, 3);
    await write(ann, "For Olena");
    await open(ann, BORIS);
    await write(ann, "One");
    await write(ann, "Two");
    // The dead connection hasn't been noticed yet, so the texts stay visible as pending.
    await ann.page.locator("#lateTexts").getByText("Two").waitFor();
    const sent = Promise.withResolvers<void>();
    await reconnect(ann, () => {
      server.cut();
      // Messages in flight are lost with the connection. The next connection works.
      server.faults.clear();
      // The list of dialogs arrives late, so the next text is sent before the lost ones are known.
      server.delay(CMD.cs_get_private_dialogs, () => sent.promise);
    });
    await ann.page.getByText("Restoring connection!").waitFor({ state: "detached" });
    await input(ann).focus();
    await write(ann, "Three");
    await message(ann, "Three").waitFor();
    sent.resolve();
    await holds(ann, "One\nTwo");
    await ann.page.locator("#lateTexts").waitFor({ state: "detached" });
    // Another dialog is open, so a mark in the list and a message inform the user.
    await ann.page.getByText(`Not sent to ${OLENA}`).waitFor();
    await row(ann, OLENA).locator(".ov-unsent").waitFor();
    await open(ann, OLENA);
    await holds(ann, "For Olena");
    await row(ann, OLENA).locator(".ov-unsent").waitFor({ state: "detached" });
  });

  await step(t, "repeats a reaction or deletion without an error", async () => {
    await input(ann).press("Enter");
    await message(ann, "For Olena").waitFor();
    const had = Promise.withResolvers<void>();
    const [line] = server.clients("ann");
    const { ADM_DELETE_MESSAGE } = CMD.msgType;
    if (line) line.send = (_code, body) => void (Object(body).MsgType === ADM_DELETE_MESSAGE && had.resolve());
    await message(ann, "Hello!").click({ button: "right" });
    await ann.page.locator(".ov-menu-reactions [value='1F44D']").click();
    await choose(ann, message(ann, "For Olena"), "Delete");
    await ann.page.getByRole("button", { name: "Delete" }).click();
    await had.promise;
    const again = server.faults.order(CMD.cs_set_reaction, { late: 0 }, 2);
    await reconnect(ann, () => server.cut());
    await again;
    await ann.page.getByText("Restoring connection!").waitFor({ state: "detached" });
    await write(ann, "Well");
    await message(ann, "Well").waitFor();
    assert.equal(await message(ann, "Hello!").locator(".emjBlock.mine").count(), 1);
    assert.doesNotMatch(ann.log, /OVServer ERROR/);
  });

  await step(t, "repeats a deletion that was lost", async () => {
    server.lose(CMD.cs_delete_private_message);
    server.lose(CMD.cs_ping2, 9);
    await choose(ann, message(ann, "Hello!"), "Delete");
    await ann.page.getByRole("button", { name: "Delete" }).click();
    await reconnect(ann, () => {
      server.cut();
      server.faults.clear();
    });
    await message(ann, "Hello!").waitFor({ state: "detached" });
  });

  for (const when of ["before the loss is noticed", "during the next login", "right after the next login"]) {
    await step(t, `keeps the last state that was chosen ${when}`, async () => {
      const [moment] = when.split(" ");
      const chooseState = async (name: string) => {
        // Not with the mouse, which the notice of the lost connection blocks.
        await ann.page.locator("#ownHead").dispatchEvent("click");
        await ann.page.getByRole("menuitem", { name }).dispatchEvent("click");
        await ann.page.locator("#ownHead").getByText(name).waitFor();
      };
      server.lose(CMD.cs_set_state, 2);
      server.lose(CMD.cs_ping2, 9);
      await chooseState("Do not disturb");
      // Being away ends with the next login.
      if (moment === "before") await chooseState("Away");
      const chosen = Promise.withResolvers<void>();
      let resent: Promise<void> | undefined;
      await reconnect(ann, async () => {
        server.cut();
        server.faults.clear();
        // The client resends lost changes when it has loaded the dialogs.
        server.delay(CMD.cs_get_private_dialogs, () => chosen.promise);
        resent = server.faults.order(CMD.cs_set_state, { late: 0 }, 2);
        if (moment !== "during") return;
        server.delay(CMD.cs_login, async () => {
          await chooseState("Online");
          await ann.page.waitForFunction(() => ovConst.SessionID);
        });
      });
      await ann.page.getByText("Restoring connection!").waitFor({ state: "detached" });
      if (moment === "right") await chooseState("Online");
      chosen.resolve();
      await resent;
      // The server reads commands in order.
      await write(ann, when);
      await message(ann, when).waitFor();
      const { state } = server.hub.store.row<{ state: number }>(
        "SELECT state FROM people WHERE uin = ?",
        server.uin("ann"),
      )!;
      assert.equal(state, CMD.userStates.online);
    });
  }

  await step(t, "logs out before a lost change is sent again", async () => {
    server.lose(CMD.cs_set_state);
    server.lose(CMD.cs_ping2, 9);
    await ann.page.locator("#ownHead").click();
    await ann.page.getByRole("menuitem", { name: "Away" }).click();
    const leaving = Promise.withResolvers<void>();
    let left: Promise<void> | undefined;
    await reconnect(ann, () => {
      server.cut();
      server.faults.clear();
      server.delay(CMD.cs_get_private_dialogs, () => leaving.promise);
      // The list of dialogs arrives during the logout.
      left = server.lose(CMD.cs_quit);
    });
    await ann.page.evaluate(() => void ovComponents.root.$broadcast("logoutUser"));
    await left;
    leaving.resolve();
    await ann.page.locator("#loginField").waitFor();
  });
});

test("loses no keystroke if the connection breaks while typing", async () => {
  await using server = await startServer();
  server.say("boris", "ann", "Hello!");
  await using ann = await startClient({ server });
  const { page } = ann;
  await logIn(ann, "ann");
  await open(ann, BORIS);
  await page.keyboard.type("Are");
  await server.close();
  await typeUntilLost(ann);
  await write(ann, " you there?");
  await page.keyboard.type("Hm");
  assert.match(await input(ann).inputValue(), /^Are\.* you there\?\nHm$/);
  await page.getByText("Restoring connection!").waitFor();
  // Nor the first keystroke after a pause.
  await page.waitForTimeout(800);
  await page.keyboard.type("m");
  assert.match(await input(ann).inputValue(), /\nHmm$/);
});

test("names the dialog of an unsent reply after a reconnect", async () => {
  await using server = await startServer();
  for (const name of ["boris", "olena"]) server.say(name, "ann", "Hello!");
  await using ann = await startClient({ server });
  await logIn(ann, "ann");
  await open(ann, OLENA);
  // The notice of the outage waits while the user types.
  await ann.page.keyboard.type("Oh");
  await reconnect(ann, async () => {
    server.cut();
    await typeUntilLost(ann);
    await write(ann, "Yes");
    await open(ann, BORIS);
  });
  await ann.page.getByText(`Not sent to ${OLENA}`).waitFor();
  await row(ann, OLENA).locator(".ov-unsent").waitFor();
});

test("keeps a text in one place when the program is killed", async (t) => {
  await using server = await startServer();
  const home = homeFolder(t);
  for (const name of ["boris", "olena"]) server.say(name, "ann", "Hello!");
  {
    await using ann = await startClient({ server, home });
    await logIn(ann, "ann");
    await open(ann, OLENA);
    server.lose(CMD.cs_private_msg);
    await write(ann, "Lost");
    await open(ann, BORIS);
    const [line] = server.clients("ann");
    const taken = new Promise<void>((resolve) => {
      if (line) line.send = (code) => void (code === CMD.sc_private && resolve());
    });
    await write(ann, "Arrived");
    await taken;
    await ann.page.keyboard.type("Begun");
    const draft = () =>
      ann.page.evaluate((id) => ovComponents.root.Storage.COMMON.read(`_templ_UIN-${id}-`), server.uin("boris"));
    await until("the stored draft", async () => String(await draft()).includes("Begun"));
  } // the program is killed
  await using ann = await startClient({ home });
  await logIn(ann, "ann");
  await row(ann, OLENA).locator(".ov-unsent").waitFor();
  await open(ann, BORIS);
  await holds(ann, "Begun");
  assert.equal(await message(ann, "Arrived").count(), 1);
  await open(ann, OLENA);
  await holds(ann, "Lost");
});

test("returns texts written for a dialog that no longer exists", async (t) => {
  await using server = await startServer();
  const home = homeFolder(t);
  const { store } = server.hub;
  const boris = server.uin("boris");
  const { id } = addConference(store, { name: "Team", owner: boris, members: [server.uin("ann")] });
  server.say("boris", "ann", "Hello!");
  const words = ({ page }: Client) => page.getByRole("alertdialog").filter({ hasText: "You were writing there" });
  {
    await using ann = await startClient({ server, home });
    await logIn(ann, "ann");
    await ann.page.locator(`#dUID-${id}`).click();
    server.lose(CMD.cs_put_msg2txt_channel);
    await write(ann, "See this:");
    await attach(ann, "Code");
    await ann.page.getByRole("textbox", { name: "Code" }).fill("go();");
    await ann.page.evaluate(() => ovComponents.root.userStorage.flush());
  }
  store.run("DELETE FROM members WHERE dialog = ?", id);
  await using ann = await startClient({ home });
  await logIn(ann, "ann");
  assert.match(await words(ann).innerText(), /See this:\s+go\(\);/);
  await words(ann).getByRole("button", { name: "Copy" }).click();

  // The partner's account has been removed.
  await open(ann, BORIS);
  server.refuse(CMD.cs_private_msg, 17, [boris]);
  await write(ann, "Lunch?");
  await card(ann, "Lunch?").waitFor();
});

test("restores a lost edit as an edit, apart from other texts", async () => {
  await using server = await startServer();
  server.say("boris", "ann", "Hello!");
  await using ann = await startClient({ server });
  const { page } = ann;
  await logIn(ann, "ann");
  await hurry(ann);
  await open(ann, BORIS);
  await write(ann, "Tea at five?");
  await message(ann, "five").locator(".statusItem").waitFor();
  server.lose(CMD.cs_try_to_change_private_message);
  server.lose(CMD.cs_private_msg);
  await page.keyboard.press("ArrowUp");
  await write(ann, " Or six?");
  await write(ann, "Well");
  // A returned text waits until the current edit is done.
  await choose(ann, message(ann, "five"), "Modify message");
  await reconnect(ann, () => server.cut());
  await page.getByText("Restoring connection!").waitFor({ state: "detached" });
  await holds(ann, "Tea at five?");
  await input(ann).press("Escape");
  await holds(ann, "Well");
  await page.keyboard.press("Enter");
  await message(ann, "Well").waitFor();
  await page.locator("#waitingChange button").first().click();
  await holds(ann, "Tea at five? Or six?");
  await choose(ann, message(ann, "five"), "Modify message");
  await page.keyboard.press("Enter");
  await message(ann, "Or six?").waitFor();
  assert.deepEqual(await messages(ann).locator(".messageText").allInnerTexts(), [
    "Hello!",
    "Tea at five? Or six?",
    "Well",
  ]);

  // Text typed while an edit is lost or can't be sent becomes a message of its own.
  server.lose(CMD.cs_try_to_change_private_message);
  await page.keyboard.press("ArrowUp");
  await write(ann, " done");
  await reconnect(ann, () => server.cut());
  const waiting = page.locator("#waitingChange");
  await waiting.getByText("Well done").waitFor();
  await write(ann, "Good");
  await message(ann, "Good").locator(".statusItem").waitFor();
  const written = Promise.withResolvers<void>();
  server.delay(CMD.cs_login, () => written.promise);
  await reconnect(ann, async () => {
    server.cut();
    await page.waitForFunction(() => !ovConst.LoggedIn);
    await page.keyboard.press("ArrowUp");
    await write(ann, " night");
    await waiting.getByText("Good night").waitFor();
    await write(ann, "Bye");
    written.resolve();
  });
  await page.getByText("Restoring connection!").waitFor({ state: "detached" });
  await holds(ann, "Bye\n");
  await page.keyboard.press("Enter");
  await message(ann, "Bye").waitFor();
  assert.equal(await message(ann, "Good").locator(".messageText").innerText(), "Good");
});

test("restores a form that was sent but not received when the program ended", async (t) => {
  await using server = await startServer();
  const home = homeFolder(t);
  server.say("boris", "ann", "Hello!");
  const openPage = ({ page }: Client, frame: FrameName) =>
    page.evaluate((frame) => void ovComponents.root.$broadcast("setChatViewAndTools", [{ frame }]), frame);
  const name = ({ page }: Client) => page.locator("#upNick input");
  const broadcasts = () => server.hub.store.rows("SELECT id FROM broadcasts").length;
  {
    await using ann = await startClient({ server, home });
    const { page } = ann;
    await logIn(ann, "ann");
    await openPage(ann, "UserProfile");
    await name(ann).fill("Ann Stone");
    server.lose(CMD.cs_set_uin_info);
    await page.locator("#saveProfile").click();
    await openPage(ann, "SendBroadcast");
    await page.getByText("All registered").click();
    await page.locator(".ov-recipient", { hasText: BORIS }).first().click();
    await page.locator("#broadcastText").fill("The lift is out of order");
    for (const line of server.clients("ann")) line.send = () => {};
    await page.locator("#sendBroadcast").click();
    await until("the broadcast", broadcasts);
  }
  await using ann = await startClient({ home });
  const { page } = ann;
  await logIn(ann, "ann");
  await openPage(ann, "SendBroadcast");
  await page.getByText("Broadcast sent").waitFor();
  assert.equal(await page.locator("#broadcastText").inputValue(), "");
  await openPage(ann, "UserProfile");
  await page.locator("#saveProfile").click();
  await page.locator("#saveProfile").waitFor({ state: "detached" });
  assert.equal(await name(ann).inputValue(), "Ann Stone");
  assert.equal(broadcasts(), 1);
});
