import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { notificationDurationMs } from "../../core/client/source/ui/cards.ts";
import { broadcast } from "../../demo/broadcasts.ts";
import { addConference } from "../../demo/conferences.ts";
import { greetings } from "../../demo/organisation/crowd.ts";
import { startOrganisation } from "../../demo/organisation/start.ts";
import { startServer } from "../../demo/server.ts";
import { until } from "../until.ts";
import { type Client, homeFolder, startClient } from "./fixtures/client.ts";
import { logIn, reconnect, stored } from "./fixtures/session.ts";
import { step } from "./fixtures/step.ts";
import { attachFiles, card, choose, confirm, errorCard, message, open, openBroadcast, write } from "./fixtures/talk.ts";

/** Simulated users are silent during the test. */
const quiet = { pace: 1000 };

/** The demo's conference "Everyone". */
const EVERYONE = 1;

const row = (page: Page, name: string) => page.locator(".ov-rows .ov-item", { hasText: name });
const openRow = (page: Page, name: string) => row(page, name).and(page.locator("[aria-selected=true]"));
const unread = async (page: Page, name: string) =>
  Number((await row(page, name).locator(".ov-badge").allTextContents())[0] ?? 0);
const width = async (page: Page, id: string) => (await page.locator(id).boundingBox())?.width;

/** Any tool will do. */
async function logInWithTool(client: Client): Promise<void> {
  await client.page.locator("#Login").waitFor();
  await client.page.evaluate(() => ovComponents.root.$on("showCommonContacts", () => {}));
  await logIn(client, "ann");
  await row(client.page, "Everyone").waitFor();
}

test("raises unread counters with messages, and clears them on opening", async (t) => {
  await using server = await startOrganisation(quiet);
  await using client = await startClient({ server });
  const { page } = client;
  await logIn(client, "ann");
  await row(page, "Everyone").waitFor();
  const before = await unread(page, "Everyone");
  const badge = page.locator("#arcChannelsListDialogs .ov-badge");

  await step(t, "counts a new message", async () => {
    server.say("maya", EVERYONE, "Is <b>anybody</b> there?");
    await row(page, "Everyone").getByText("Is <b>anybody</b> there?").waitFor();
    assert.equal(await unread(page, "Everyone"), before + 1);
  });

  await step(t, "counts no messages of the open dialog", async () => {
    await row(page, "Everyone").click();
    await openRow(page, "Everyone").waitFor();
    server.say("maya", EVERYONE, "I see you read this");
    await row(page, "Everyone").getByText("I see you read this").waitFor();
    assert.equal(await unread(page, "Everyone"), 0);
  });

  await step(t, "clears the counter when a key opens the dialog", async () => {
    await page.keyboard.press("Control+Tab");
    await openRow(page, "Everyone").waitFor({ state: "detached" });
    assert.equal(await page.locator(".ov-rows [aria-selected=true]").count(), 1);
    server.say("maya", EVERYONE, "And this you don't");
    await row(page, "Everyone").locator(".ov-badge").getByText("1", { exact: true }).waitFor();
    // Steps within a short time are stored as one.
    await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 100)));
    await page.keyboard.press("Control+PageUp");
    await openRow(page, "Everyone").waitFor();
    await badge.first().waitFor({ state: "detached" });
  });

  await step(t, "keeps messages behind a broadcast unread", async () => {
    broadcast(server.hub, server.uin("maya"), { people: [server.uin("ann")], type: 0, text: "Lunch!" });
    await openBroadcast(client);
    await page.locator("#BroadcastWindow").getByText("Lunch!").waitFor();
    server.say("maya", EVERYONE, "Are you coming?");
    await badge.first().waitFor();
    await page.locator("#closeBroadcast").click();
    await badge.first().waitFor({ state: "detached" });
  });

  await step(t, "keeps messages behind the form of a new conference unread", async () => {
    await page.locator("#createChannel").click();
    server.say("maya", EVERYONE, "Nor this");
    await badge.first().waitFor();
    await page.locator("#crtConfName input").fill("Budget");
    await page.locator("#crtConfCreate").click();
    await openRow(page, "Budget").waitFor();
    assert.equal(await unread(page, "Everyone"), 1);
    await row(page, "Everyone").click();
    await badge.first().waitFor({ state: "detached" });
  });

  await step(t, "keeps messages unread while the window has no focus", async () => {
    client.order("focus", false);
    await page.waitForFunction(() => !ovConst.isWindowFocused);
    server.say("maya", EVERYONE, "Where are you?");
    await badge.first().waitFor();
    await reconnect(client, () => server.cut("ann"));
    server.say("maya", EVERYONE, "Hello?");
    await badge.getByText("2", { exact: true }).first().waitFor();
    // A dialog that opens by itself meanwhile stays unread.
    await page.evaluate(
      (dialogs) => {
        for (const dialog of dialogs) ovComponents.root.$broadcast("selectDialog", [dialog]);
      },
      [`UIN-${server.uin("maya")}`, `UID-${EVERYONE}`],
    );
    await openRow(page, "Everyone").waitFor();
    assert.equal(await unread(page, "Everyone"), 2);
    client.order("focus", true);
    await badge.first().waitFor({ state: "detached" });
  });
});

test("opens no other dialog while typing when a conference is closed", async () => {
  await using server = await startOrganisation(quiet);
  await using client = await startClient({ server });
  const { page } = client;
  const ann = server.uin("ann");
  const standup = addConference(server.hub.store, { name: "Standup", owner: ann, members: [ann] });
  await logIn(client, "ann");
  const end = (UID: number) => server.push("ann", CMD.sc_kill_txt_ch, { UID });
  // Nor does it open while the mouse is moving.
  await row(page, "Standup").click();
  await openRow(page, "Standup").waitFor();
  await page.locator(".ov-frame:not([data-away])").click();
  end(standup.id);
  await row(page, "Standup").waitFor({ state: "detached" });
  assert.equal(await page.locator(".ov-rows [aria-selected=true]").count(), 0);

  await row(page, "Maya Lindqvist").click();
  await openRow(page, "Maya Lindqvist").waitFor();
  end(EVERYONE);
  await row(page, "Everyone").waitFor({ state: "detached" });
  assert.equal(await openRow(page, "Maya Lindqvist").count(), 1);

  await row(page, "Alder").click();
  await openRow(page, "Alder").waitFor();
  await write(client, "Hello");
  await message(client, "Hello").waitFor();
  // The message is still in flight when the conference is closed.
  server.lose(CMD.cs_put_msg2txt_channel);
  await write(client, "See you");
  server.disturb("uploading", { late: 600_000 });
  await attachFiles(client, "File", import.meta.filename);
  await page.locator("#chatTransfers").waitFor();
  await page.keyboard.type("Between ");
  await choose(client, message(client, "Hello"), "Modify message");
  await page.keyboard.type(" all");
  const ended = await page.locator(".ov-rows .ov-item", { hasText: "Alder" }).getAttribute("id");
  end(Number(ended?.match(/\d+/)));
  await row(page, "Alder").waitFor({ state: "detached" });
  await page.keyboard.type("us");
  assert.equal(await page.locator(".ov-rows [aria-selected=true]").count(), 0);
  assert.equal(await page.locator("textarea:visible").count(), 0);
  // The dialog is gone, so its draft is offered to the user.
  await card(client, "You were writing there").click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Copy" }).click();
  await row(page, "Maya Lindqvist").click();
  await page.locator("#chatTransfers").getByText("Alder: The server refused it").waitFor();
  await page.locator("#enterChatTextChatFrame").press("Control+V");
  assert.equal(await page.locator("#enterChatTextChatFrame").inputValue(), "See you\nBetween \nHello all");

  // Nor does it close the page that the user has opened since.
  await row(page, "Кава").click();
  const last = await openRow(page, "Кава").getAttribute("id");
  await page.evaluate(() => void ovComponents.root.$broadcast("setChatViewAndTools", [{ frame: "SendBroadcast" }]));
  end(Number(last?.match(/\d+/)));
  await row(page, "Кава").waitFor({ state: "detached" });
  assert.ok(await page.locator("#SendBroadcast").isVisible());
});

test("restores the window's columns, lists and tools", async (t) => {
  const home = homeFolder(t);
  await using server = await startOrganisation(quiet);
  {
    await using client = await startClient({ server, home });
    const { page } = client;
    await page.setViewportSize({ width: 1000, height: 600 });
    await logInWithTool(client);
    await page.locator("#leftSideResizer").focus();
    await page.keyboard.press("ArrowRight");
    await page.locator("#rightSideResizer").focus();
    for (let step = 0; step < 12; step++) await page.keyboard.press("ArrowLeft");
    assert.ok(((await width(page, "#wrapperCenter")) ?? 0) > 290, "the conversation keeps the room that it needs");
    await page.locator("#btn_CommonContacts[aria-pressed=true]").click();
    await page.locator("#arcChannelsListDialogs [aria-expanded]").click();
    await row(page, "Everyone").waitFor({ state: "detached" });
    assert.equal(await width(page, "#leftSide"), 280);
    for (const part of ['"leftWidth":280', '"notShowRightSide":true']) await stored(client, "MAIN_OPTIONS", part);
    await stored(client, "DIALOGOPT", '"conf":false');
  }
  await using client = await startClient({ home });
  const { page } = client;
  await page.locator("#Login").waitFor();
  await page.evaluate(() => ovComponents.root.$on("showCommonContacts", () => {}));
  await logIn(client, "ann");
  await page.locator("#arcChannelsListDialogs [aria-expanded=false]").waitFor();
  await page.locator("#btn_CommonContacts[aria-pressed=false]").waitFor();
  assert.equal(await width(page, "#leftSide"), 280);
  // The window itself never scrolls.
  assert.equal(await page.evaluate(() => document.documentElement.scrollHeight - innerHeight), 0);
});

test("hides the tool below a page or in a narrow window, and restores it", async () => {
  await using server = await startOrganisation(quiet);
  await using client = await startClient({ server });
  const { page } = client;
  const tool = page.locator("#rightSide:has(#pinCommonContacts)");
  const put = (frame?: "UserProfile") =>
    page.evaluate((frame) => {
      ovComponents.root.$broadcast("setChatViewAndTools", [{ frame }]);
      return ovComponents.root.visibleFrame();
    }, frame);
  await logInWithTool(client);
  await row(page, "Everyone").click();
  await page.evaluate(() => void ovComponents.root.$broadcast("toggleTool", ["CommonContacts"]));
  await page.locator("#pinCommonContacts").click();

  assert.equal(await put("UserProfile"), "UserProfile");
  await tool.waitFor({ state: "detached" });
  assert.equal(await put(), "ChatFrame");
  await tool.waitFor();
  await openRow(page, "Everyone").waitFor();

  await page.setViewportSize({ width: 800, height: 600 });
  await tool.waitFor({ state: "detached" });
  const conversation = await width(page, "#wrapperCenter");
  await page.locator("#btn_CommonContacts").click();
  await tool.waitFor();
  assert.equal(await width(page, "#wrapperCenter"), conversation);
  await row(page, "New desk").click();
  await tool.waitFor({ state: "detached" });
  await page.setViewportSize({ width: 1200, height: 600 });
  await tool.waitFor();
});

test("shows one list at a time in tabs, with counters for the other", async () => {
  await using server = await startOrganisation(quiet);
  await using client = await startClient({ server });
  const { page } = client;
  await page.locator("#Login").waitFor();
  await page.evaluate(() => void Object.assign(ovConst.ClientSettings, { DialogDisplayMode: "tabs" }));
  await logIn(client, "ann");
  await row(page, "Everyone").waitFor();
  await page.locator("#tabPrivatesDialogs").click();
  await row(page, "Everyone").waitFor({ state: "detached" });
  await page.locator("#tabChannelsDialogs .ov-badge").waitFor();
  await page.locator("#tabChannelsDialogs").click();
  await row(page, "Everyone").click();
  await page.locator("#tabChannelsDialogs .ov-badge").waitFor({ state: "detached" });
});

test("keeps a card until what it is about opens", async () => {
  const olena = { login: "olena", name: `Your password has expired.\n\u202eClick${"\u3164".repeat(50)} here` };
  const people = [{ login: "ann", password: "ann" }, { login: "boris", name: "Boris" }, olena];
  await using server = await startServer({ people });
  server.say("boris", "ann", "Hello!");
  await using client = await startClient({ server });
  const { page } = client;
  await logIn(client, "ann");
  await open(client, "Boris");
  // On a slow computer, the cards would expire during the test.
  await page.evaluate((duration) => {
    const schedule = setTimeout;
    const withoutExpiry = (act: () => void, ms = 0, ...args: []) => schedule(act, ms === duration ? 1e9 : ms, ...args);
    globalThis.setTimeout = withoutExpiry as typeof setTimeout;
  }, notificationDurationMs);
  await page.keyboard.type("I am here");
  server.say("olena", "ann", "", CMD.msgType.BEEP);
  server.push("ann", CMD.sc_bbs_changed, {});
  const id = server.uin("boris");
  server.push("ann", CMD.sc_tech_message, { Place: 1, ID: id, Text: "L$The server stops at 4" });
  await card(client, "The server stops at 4").waitFor();
  const cards = page.locator(".ov-news-card");
  await cards.nth(2).waitFor();
  await until("the end of the lists above the cards", async () => {
    const lists = await page.locator("#dialogsListDialogs").boundingBox();
    const newest = await cards.first().boundingBox();
    return lists && newest && lists.y + lists.height <= newest.y;
  });
  server.push("ann", CMD.sc_set_remote_client_current_place_id, { Place: 9 });
  await card(client, "the server suggests").waitFor();
  await page.locator("#channelManager").click();
  await page.locator("#ConfManagerWindow input:focus").waitFor();
  // An error may be about what the user does in a window.
  server.push("ann", CMD.sc_error, { ErrNum: 279 });
  await errorCard(client).click();
  await confirm(client);
  await page.keyboard.press("Escape");
  await card(client, "the server suggests").waitFor({ state: "detached" });
  await card(client, "announcements board").click();
  await page.locator("#BBS").waitFor();
  await open(client, "Boris");
  await cards.nth(1).waitFor({ state: "detached" });
  // A name writes no line of its own.
  const signal = cards.getByRole("button");
  assert.equal(await signal.innerText(), "Signal from Your password has expired. Click here");
  await signal.click();
  await page.locator("#displayNameChatFrame").getByText("expired").waitFor();
});

test("shows hundreds of errors on one card, and the latest of hundreds of toasts", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  const { page } = client;
  await logIn(client, "ann");
  for (let n = 0; n < 100; n++) server.push("ann", CMD.sc_error, { ErrNum: n % 2 ? 5 : 8 });
  server.say("boris", "ann", "After all of them");
  await page.locator("#dialogsListDialogs").getByText("After all of them").waitFor();
  // The first error opens as a box, because the user is idle.
  await page.getByRole("alertdialog").getByRole("button").click();
  for (const error of ["(50) +1", "(49)"]) {
    await card(client, error).click();
    await confirm(client);
  }
  await page.locator(".ov-news-card").waitFor({ state: "detached" });

  await page.evaluate(() => {
    for (let n = 1; n <= 300; n++) ovComponents.root.$broadcast("shortErrorMsg", [`Trouble ${n}`]);
  });
  const seen = page.locator("vaadin-notification-card");
  await seen.nth(4).waitFor();
  assert.equal(await seen.count(), 5);
  // The margins around them let clicks through to the buttons behind.
  const margins = page.locator("vaadin-notification-container").locator("[region=top-center]");
  assert.equal(await margins.evaluate((region) => getComputedStyle(region).pointerEvents), "none");
  await seen.getByText("Trouble 300").waitFor();
});

test("scrolls the list of dialogs to the top with the open dialog", async () => {
  await using server = await startOrganisation({ ...quiet, crowd: 20 });
  greetings(server.hub, "ann", 20);
  await using client = await startClient({ server });
  await logIn(client, "ann");
  const { page } = client;
  const scroll = (to: number) =>
    page.evaluate(async (to) => {
      document.getElementById("dialogsListDialogs")?.scrollTo(0, to);
      await new Promise(requestAnimationFrame); // the list has heard of it
    }, to);
  const atTop = () => page.waitForFunction(() => document.getElementById("dialogsListDialogs")?.scrollTop === 0);
  await row(page, "number 20").waitFor();
  await scroll(9999);
  await row(page, "Samuel").click();
  await write(client, "Are you there?");
  await atTop();
  await scroll(20);
  server.say("maya", "ann", "Good morning");
  await atTop();
});

test("limits the list of dialogs to its part of the window during a login", async () => {
  await using server = await startOrganisation({ ...quiet, crowd: 20 });
  greetings(server.hub, "ann", 20);
  await using client = await startClient({ server });
  const { page } = client;
  // While the mouse moves, most changes of the lists' heights wait.
  await page.evaluate(() => void setInterval(() => dispatchEvent(new PointerEvent("pointermove")), 50));
  await logIn(client, "ann");
  await row(page, "number 20").waitFor();
  const height = await page.locator("#dialogsListDialogs").evaluate(({ clientHeight }) => clientHeight);
  assert.ok(height < 600, `${height} pixels`);
});

test("moves no row away from a moving mouse", async (t) => {
  await using server = await startServer();
  addConference(server.hub.store, { name: "Alpha", owner: 1, members: [1, 2, 3] });
  await using client = await startClient({ server });
  await logIn(client, "ann");
  const { page } = client;
  server.say("olena", "ann", "First");
  server.say("boris", "ann", "Second");
  const row = (at: number, hasText: string) =>
    page.locator(`#dialogsListDialogs [role=option]:nth-child(${at + 1})`, { hasText });
  await row(0, "Second").waitFor();
  await page.waitForTimeout(400);
  const moveMouse = (type = "pointermove") =>
    page.evaluate((type) => {
      const move = () => dispatchEvent(new PointerEvent(type));
      move();
      return setInterval(move, 50) as unknown as number;
    }, type);
  const stopMouse = (hand: number) => page.evaluate((hand) => clearInterval(hand), hand);
  const member = (at: number, uin: number) => page.locator(`#member-${uin}:nth-child(${at})`);
  let hand = await moveMouse();

  await step(t, "keeps the order of dialogs", async () => {
    server.say("olena", "ann", "Third");
    await row(1, "Third").waitFor();
    await row(0, "Second").waitFor();
  });

  await step(t, "adds no row above the dialogs", async () => {
    const top = async () => (await page.locator("#dialogsListDialogs").boundingBox())?.y ?? 0;
    const before = await top();
    const { id: UID } = addConference(server.hub.store, { name: "Beta", owner: 1, members: [] });
    server.push("ann", CMD.sc_join_txt_channel, { UID, ConfName: "Beta", ConfType: CMD.confType.STANDARD });
    await page.locator("#channelsListDialogs").getByText("Beta").waitFor();
    assert.equal(await top(), before);
  });

  await step(t, "keeps the order of members", async () => {
    await page.locator("#dUID-1").click();
    await member(2, 2).waitFor();
    await page.evaluate(() => {
      ovComponents.root.$broadcast("changeUserState", [{ UIN: 3, State: 0 }]);
      ovComponents.root.$broadcast("removeUserFromConf", ["1"]);
    });
    await page.waitForTimeout(1200);
    assert.ok((await member(1, 1).isVisible()) && (await member(2, 2).isVisible()));
    await stopMouse(hand);
    await row(0, "Third").waitFor();
    await member(1, 3).waitFor();
  });

  await step(t, "opens the person selected by keyboard", async () => {
    // Enter opens the person selected by keyboard, even if their row has moved.
    await page.locator("[role=listbox]", { has: member(1, 3) }).focus();
    await page.keyboard.press("ArrowDown");
    await page.evaluate(() => void ovComponents.root.$broadcast("removeUserFromConf", ["3"]));
    await member(1, 2).waitFor();
    await page.keyboard.press("Enter");
    await page.locator("#dUIN-2[aria-selected=true]").waitFor();
  });

  await step(t, "keeps search results in place", async () => {
    const found = (hasText: string) => page.locator("#Search .ov-item", { hasText });
    await page.locator("#btn_Search").click();
    await page.keyboard.type("boris");
    await found("UIN: 2").waitFor();
    hand = await moveMouse("wheel");
    await page.locator("#globalSearch input").fill("olena");
    await page.waitForTimeout(1200);
    assert.ok(await found("UIN: 2").isVisible());
    await stopMouse(hand);
    await found("UIN: 3").waitFor();
  });

  await step(t, "keeps the recipients of a broadcast in place", async () => {
    await page.evaluate(() => void ovComponents.root.$broadcast("setChatViewAndTools", [{ frame: "SendBroadcast" }]));
    hand = await moveMouse();
    server.delay(CMD.cs_get_users_list, () => page.waitForTimeout(400));
    await page.getByText("All registered").click();
    await page.keyboard.press("ArrowDown");
    await page.waitForTimeout(800);
    const third = page.locator(".ov-recipient:nth-child(3)");
    assert.equal(await third.innerText(), "Common contact list");
    await stopMouse(hand);
    await third.getByText("Борис").waitFor();
    await page.locator(".ov-recipient[data-active]", { hasText: "Common contact list" }).waitFor();
  });
});
