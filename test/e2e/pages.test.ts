import assert from "node:assert/strict";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import type { FrameName } from "../../core/client/source/service/views.ts";
import { broadcast } from "../../demo/broadcasts.ts";
import { addContact, addGroup } from "../../demo/contacts.ts";
import { startServer } from "../../demo/server.ts";
import { until } from "../until.ts";
import { type Client, homeFolder, startClient } from "./fixtures/client.ts";
import { hurry, loggedIn, logIn, reconnect } from "./fixtures/session.ts";
import { step } from "./fixtures/step.ts";
import { BORIS, errorCard, input, OLENA, open, openBroadcast } from "./fixtures/talk.ts";

/** A text that would run a script if it became markup. */
const hostile = `<img src=x onerror="window.hit=1"><b>today</b>`;

const openPage = ({ page }: Client, frame: FrameName) =>
  page.evaluate((name) => void ovComponents.root.$broadcast("setChatViewAndTools", [{ frame: name }]), frame);

test("opens every page of the main menu", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  const { page } = client;
  const faults: string[] = [];
  page.on("pageerror", (fault) => faults.push(String(fault)));
  await logIn(client, "ann");
  // The second click of a double click doesn't reach the button behind the page.
  await page.locator("#CommonContacts:visible").waitFor();
  await openPage(client, "Settings");
  await page.locator("#Settings #closePage").dblclick();
  assert.ok(await page.locator("#CommonContacts").isVisible());
  const frames: FrameName[] = ["UserProfile", "ViewLogs", "Settings", "Terminal", "PluginManager", "HistoryBroadcast"];
  frames.push("CreateConf", "Important", "BBS", "SendBroadcast", "Kanban", "Forum", "Admin");
  for (const frame of frames) {
    await openPage(client, frame);
    await page.locator(`#${frame}:visible > *`).first().waitFor();
    assert.equal(await page.getByText("This view could not be loaded").count(), 0, frame);
  }
  // The menu gets the focus immediately.
  await page.evaluate(() => void ovComponents.root.$broadcast("showHideMenu", [true]));
  await page.locator("#menuSettings").waitFor();
  for (const key of ["Tab", "Tab", "Tab", "Tab", "Enter"]) await page.keyboard.press(key);
  await page.locator("#Settings:visible").waitFor();
  assert.deepEqual(faults, []);
});

test("keeps a broadcast open until it has the required reply", async (t) => {
  await using server = await startServer();
  await using client = await startClient({ server });
  await using colleague = await startClient({ server });
  const { page } = client;
  const neighbours = addGroup(server.hub.store, server.uin("ann"), "Next door");
  addContact(server.hub.store, server.uin("ann"), neighbours, server.uin("olena"));
  await Promise.all([logIn(client, "ann"), logIn(colleague, "boris")]);
  const box = colleague.page.locator("#BroadcastWindow");

  await step(t, "selects recipients with the menus of groups and people", async () => {
    await openPage(client, "SendBroadcast");
    await page.getByText("All registered").click();
    await page.getByText("Personal contact list").click();
    // The menu of a group applies to its people.
    for (const [action, button] of [
      ["Select all", "Send broadcast (1)"],
      ["Remove selection", "Send broadcast"],
    ] as const) {
      await page.locator(".ov-recipient", { hasText: "Next door" }).click({ button: "right" });
      await page.getByRole("menuitem", { name: action }).click();
      await page.getByRole("button", { name: button, exact: true }).waitFor();
    }
    // The menu key opens the menu of the focused row.
    await page.getByText("Next door").click();
    await page.keyboard.press("ContextMenu");
    await page.getByRole("menuitem", { name: "Select all" }).click();
    await page.getByRole("button", { name: "Send broadcast (1)", exact: true }).waitFor();
    await page.locator(".ov-recipient", { hasText: OLENA }).last().click();
    // The menu of a person applies to visible people, not to closed groups.
    await page.locator(".ov-recipient", { hasText: BORIS }).waitFor();
    await page.getByText("All registered").click();
    await page.locator(".ov-recipient", { hasText: OLENA }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Select all" }).click();
    await page.getByRole("button", { name: "Send broadcast (1)", exact: true }).waitFor();
    await page.locator(".ov-recipient", { hasText: OLENA }).click();
    // Nor to a list that arrives while the menu is open.
    const isMenuOpen = Promise.withResolvers<void>();
    server.delay(CMD.cs_get_users_list, () => isMenuOpen.promise);
    await page.getByText("All online").click();
    await page.locator(".ov-recipient", { hasText: OLENA }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Select all" }).waitFor();
    isMenuOpen.resolve();
    await page.locator(".ov-recipient", { hasText: BORIS }).waitFor();
    await page.getByRole("menuitem", { name: "Select all" }).click();
    await page.getByRole("button", { name: "Send broadcast (1)", exact: true }).waitFor();
    await page.locator(".ov-recipient", { hasText: OLENA }).click();
    await page.getByText("All registered").click();
    // Only the people found are selected, even if the others were still listed before the click.
    await page.locator("#filterRecipients input").fill("борис");
    await page.locator(".ov-recipient", { hasText: "Борис" }).first().click({ button: "right" });
    await page.getByRole("menuitem", { name: "Select all" }).click();
  });

  await step(t, "keeps the selection while other pages are open", async () => {
    await openPage(client, "UserProfile");
    // There, a space is part of the typed country.
    const country = page.locator("#upHomeCountry");
    await country.focus();
    await page.keyboard.type("new z");
    await country.locator("option:checked", { hasText: "New Zealand" }).waitFor({ state: "attached" });
    await page.locator("#UserProfile #closePage").click();
    // Opening this page again or a change of the board keeps it, too.
    await openPage(client, "SendBroadcast");
    server.push("ann", CMD.sc_bbs_changed, {});
    await page.getByText("New message on the announcements board").waitFor();
    await page.getByRole("button", { name: "Send broadcast (1)" }).waitFor();
  });

  await step(t, "corrects a typed date", async () => {
    // An invalid date is replaced by the current one.
    const day = page.locator("#actualTo vaadin-date-picker input");
    const today = await day.inputValue();
    await day.fill("31.02.2027");
    await page.keyboard.press("Enter");
    await until("the current date", async () => (await day.inputValue()) === today);
    // A date without a year is the next such day.
    await day.fill("1.1");
    await page.keyboard.press("Enter");
    const newYear = `01.01.${new Date(Date.now() - 86_400_000).getFullYear() + 1}`;
    await until("the next New Year", async () => (await day.inputValue()) === newYear);
    // After typing a date, Tab moves to the next field, not into the calendar.
    await day.fill(today);
    await page.keyboard.press("Tab");
    await page.locator("#actualTo .ov-input input:focus").waitFor();
  });

  await step(t, "closes an open list with Esc, but not the window", async () => {
    await page.locator("#broadcastKind").dblclick();
    await page.locator("#broadcastKind option:focus").waitFor();
    await page.keyboard.press("Escape");
    await page.locator("#broadcastKind:focus").waitFor();
    await page.locator("#broadcastKind").selectOption("2");
    await page.locator("#broadcastKind > button", { hasText: "Reply required" }).waitFor();
  });

  await step(t, "pastes the text of copied cells if their picture is declined", async () => {
    await page.locator("#broadcastText").evaluate((area) => {
      const clipboardData = new DataTransfer();
      clipboardData.items.add(new File(["cells"], "image.png", { type: "image/png" }));
      clipboardData.setData("text/plain", "Olena\t1234");
      area.dispatchEvent(new ClipboardEvent("paste", { clipboardData, cancelable: true }));
    });
    await page.locator(".ov-question img").waitFor({ state: "attached" });
    await page.getByRole("alertdialog").getByText("Cancel", { exact: true }).click();
    await until(
      "the text of the cells",
      async () => (await page.locator("#broadcastText").inputValue()) === "Olena\t1234",
    );
    await page.locator("#broadcastText").fill(hostile);
  });

  await step(t, "keeps text and recipients while a dialog is open", async () => {
    await page.evaluate((uin) => void ovComponents.root.$broadcast("OpenPrivate", [uin]), server.uin("olena"));
    await input(client).waitFor();
    await openPage(client, "SendBroadcast");
    await page.getByText("Current list").waitFor();
    await page.locator(".ov-recipient[aria-selected=true]", { hasText: "Борис" }).first().waitFor();
    await page.locator("#sendBroadcast", { hasText: "(1)" }).waitFor();
  });

  await step(t, "sends nothing while a file is on its way", async () => {
    const isThere = Promise.withResolvers<void>();
    server.disturb("uploading", { late: () => isThere.promise });
    const host = Number(client.pids.host);
    process.kill(host, "SIGSTOP");
    await client.chooseFiles("#SendBroadcast input[type=file]", fileURLToPath(import.meta.url));
    await page.locator("#sendBroadcast").click();
    await page.getByText("A file is still on its way").waitFor();
    process.kill(host, "SIGCONT");
    await page.locator("#SendBroadcast .ov-transfer").waitFor();
    await page.locator("#sendBroadcast").click();
    isThere.resolve();
    await page.getByRole("button", { name: "Remove item" }).waitFor();
  });

  await step(t, "sends a refused broadcast again", async () => {
    server.refuse(CMD.cs_send_broadcast, 279);
    await page.locator("#sendBroadcast").click();
    await page.getByRole("alertdialog").getByRole("button").click();
    // After choosing a file or a person, the user can type and send without a click.
    await page.locator("#SendBroadcast input[type=file]").focus();
    await page.keyboard.type("I");
    await page.locator(".ov-recipient[aria-selected=true]").first().click();
    await page.keyboard.type(" do");
    assert.equal(await page.locator("#broadcastText").inputValue(), `${hostile}I do`);
    await page.locator(".ov-recipient", { hasText: "Борис" }).first().click();
  });

  await step(t, "begins the next broadcast without recipients", async () => {
    const answer = Promise.withResolvers<void>();
    server.delay(CMD.cs_send_broadcast, () => answer.promise);
    await page.keyboard.press("Control+Enter");
    await page.locator("#filterRecipients input").fill("");
    await openPage(client, "HistoryBroadcast");
    await open(client, OLENA);
    // While the server is still sending it, its history doesn't contain the broadcast.
    await openPage(client, "SendBroadcast");
    await open(client, OLENA);
    answer.resolve();
    await page.getByText("Broadcast sent").waitFor();
    assert.equal(await page.getByText("Your broadcast was not sent").count(), 0);
    await openPage(client, "SendBroadcast");
    assert.equal(await page.locator("#broadcastText").inputValue(), "");
    await page.getByText("Current list").waitFor();
    await page.getByRole("button", { name: "Send broadcast", exact: true }).waitFor();
    await page.locator(".ov-recipient[aria-selected=false]", { hasText: "Борис" }).first().waitFor();
  });

  await step(t, "closes the broadcast only after the required reply", async () => {
    await box.getByText("onerror").waitFor();
    await box.locator("#closeBroadcast").click();
    const refusal = colleague.page.getByRole("alertdialog").getByRole("button");
    await refusal.click();
    await box.locator("textarea:focus").waitFor();
    broadcast(server.hub, server.uin("olena"), { people: [server.uin("boris")], type: 0, text: "Lunch!" });
    await box.getByRole("option").nth(1).waitFor();
    await box.locator("textarea").fill("I do");
    // The second click of a double click doesn't close the next broadcast.
    await box.locator("#closeBroadcast").click();
    await box.locator("#closeBroadcast").dispatchEvent("click", { detail: 2 });
    await refusal.click();
    await box.getByText("Lunch!").waitFor();
    await box.locator("#closeBroadcast").click();
    await box.waitFor({ state: "detached" });
    assert.equal(await colleague.page.evaluate(() => "hit" in window), false);
  });

  await step(t, "shows the sender the reply and the receipt", async () => {
    await page.locator("#Dialogs").getByText("I do").waitFor();
    // The robot reports who has read a broadcast, in a dialog that wasn't open before.
    server.push("ann", CMD.sc_broadcast_read_notify, { ID: 1, ReadedCount: 1, TotalCount: 1, UserNick: "Boris" });
    const robot = page.locator("#dUIN-0");
    await robot.locator(".ov-badge").waitFor();
    await robot.click();
    await page.locator("#ChatFrame").getByText("Broadcast #1 (1/1) received: Boris").waitFor();
  });

  await step(t, "keeps the drafts of all replies over a restart", async () => {
    const [ann, boris] = [server.uin("ann"), server.uin("boris")];
    for (const text of ["Who?", "When?"]) broadcast(server.hub, ann, { people: [boris], type: 2, text });
    await openBroadcast(colleague);
    await box.getByRole("option").last().click();
    await colleague.page.keyboard.type("Tomorrow at ten");
    await colleague.page.reload();
    await logIn(colleague, "boris");
    await box.locator("textarea").fill("Me");
    await box.getByRole("option").last().click();
    assert.equal(await box.locator("textarea").inputValue(), "Tomorrow at ten");
  });
});

test("recovers pages from refusals, double keys and lost connections", async (t) => {
  await using server = await startServer();
  await using client = await startClient({ server });
  const { page } = client;
  server.say("boris", "ann", "Hello!");
  await logIn(client, "ann");
  await hurry(client);

  await step(t, "shows other profiles after a refused request", async () => {
    server.refuse(CMD.cs_get_uin_info, 5);
    const profileOf = (login: string) =>
      page.evaluate(
        (params) => void ovComponents.root.$broadcast("setChatViewAndTools", [{ frame: "UserProfile", params }]),
        server.uin(login),
      );
    await profileOf("boris");
    await page.getByRole("alertdialog").getByRole("button").last().click();
    for (const [login, name] of [
      ["boris", BORIS],
      ["olena", OLENA],
    ] as const) {
      await profileOf(login);
      await page.locator("#upNick", { hasText: name }).waitFor();
    }
    assert.equal(await page.locator("#upBirthday").count(), 0);
  });

  await step(t, "publishes a notice once after a double Enter", async () => {
    const pressed = Promise.withResolvers<void>();
    server.delay(CMD.cs_add_new_bbs, () => pressed.promise);
    await openPage(client, "BBS");
    await page.locator("#newNotice").click();
    // Notices of others don't change a half-typed time.
    const time = page.locator("#expires .ov-input input");
    await time.fill("2");
    const sql = "INSERT INTO board (uin, text, sticky, time, expires) VALUES (?, 'Coffee is back', 0, ?, ?)";
    server.hub.store.run(sql, server.uin("boris"), Date.now(), Date.now() + 60_000);
    server.push("ann", CMD.sc_bbs_changed, {});
    await page.locator(".ov-notice-card", { hasText: "Coffee" }).waitFor();
    assert.equal(await time.inputValue(), "2");
    // A time that has passed today means tomorrow.
    await time.fill("0");
    const midnight = new Date().setHours(24, 0, 0, 0);
    await page.locator("#BBS textarea").fill("Lunch is at one");
    await page.keyboard.press("Enter");
    await page.keyboard.press("Enter");
    pressed.resolve();
    await page.locator("#newNotice").waitFor();
    await page.locator(".ov-notice-card", { hasText: "Lunch" }).waitFor();
    assert.equal(await page.locator(".ov-notice-card").count(), 2);
    const lunch = server.hub.store.row<{ expires: number }>("SELECT expires FROM board WHERE text LIKE 'Lunch%'");
    assert.equal(lunch?.expires, midnight);
    // If Enter was meant as a new line, the next space doesn't begin a second notice.
    await page.keyboard.type("And tea");
    assert.ok(await page.locator("#newNotice").isVisible());
  });

  await step(t, "keeps the focus when the board changes", async () => {
    await open(client, BORIS);
    await input(client).fill("I am");
    server.push("ann", CMD.sc_bbs_changed, {});
    await page.getByText("New message on the announcements board").waitFor();
    await page.keyboard.type(" here");
    assert.equal(await input(client).inputValue(), "I am here");
  });

  await step(t, "returns from a page to the dialog and the hidden list", async () => {
    await page.locator("#hideMainMenu").click();
    await page.locator("#leftSide").waitFor({ state: "hidden" });
    await openPage(client, "BBS");
    await page.locator("#leftSide").waitFor();
    await page.locator("#BBS #closePage").click();
    await input(client).waitFor();
  });

  await step(t, "loads a failed page again with the next click", async () => {
    await page.route("**/admin/**", (route) => route.abort(), { times: 1 });
    await openPage(client, "Admin");
    const admin = page.frameLocator("#Admin iframe");
    // The browser's error page. While it is loading, the browser would drop the next request.
    await admin.locator(".neterror").waitFor({ state: "attached" });
    await openPage(client, "Admin");
    await admin.getByText("Here now").waitFor();
  });

  const written = page.frameLocator("#Kanban iframe").getByText("Written");
  await step(t, "keeps a page of the server with typed text open", async () => {
    // The request that the page needs may be lost with the connection.
    const isOpening = server.lose(CMD.cs_create_token);
    await openPage(client, "Kanban");
    await isOpening;
    await reconnect(client, () => server.cut("ann"));
    const board = page.frameLocator("#Kanban iframe").getByText("To do");
    await board.waitFor();
    await reconnect(client, () => server.cut("ann"));
    // Incoming messages don't close the page, because text typed there isn't stored.
    await board.click();
    await board.evaluate((head) => head.append(" Written"));
    await openPage(client, "Kanban");
    server.say("boris", "ann", "", CMD.msgType.BEEP);
    await page.locator("#dialogsListDialogs .ov-badge").waitFor();
    await reconnect(client, () => server.cut("ann"));
    assert.ok(await written.isVisible());
    await page.evaluate(() => Object.assign(ovConst, { serviceFrameCloseAfter: 0 }));
    await openPage(client, "Settings");
    await page.locator("#Settings h3").first().click();
    await reconnect(client, () => server.cut("ann"));
    await written.waitFor();
    await openPage(client, "Settings");
    await page.getByRole("button", { name: "Tools" }).click();
    await page.locator("#Kanban-tool").dblclick();
    // A service that the server lacks has no button.
    await page.locator("#Forum-tool").waitFor();
    server.push("ann", CMD.sc_web_services_info, { ForumEnable: false });
    await page.locator("#Forum-tool").waitFor({ state: "detached" });
  });

  await step(t, "closes a page without input after an outage", async () => {
    await openPage(client, "Settings");
    await page.locator("#Settings h3").first().click();
    await reconnect(client, () => server.cut("ann"));
    await page.locator("#Settings").waitFor({ state: "hidden" });
    assert.equal(await written.count(), 1);
    // The user connects by the server's alternate address.
    await page.evaluate(() => void Object.assign(ovConst.ServerInfo, { Host: "localhost" }));
    await reconnect(client, () => server.cut("ann"));
    for (const _time of [1, 2]) await openPage(client, "Kanban");
    await page.locator("#Kanban iframe[src^='http://localhost:']").waitFor();
  });

  await step(t, "creates a conference once, from a form that stays open", async () => {
    // Forms stay open, even if the user has been idle for a while.
    await openPage(client, "CreateConf");
    const name = page.locator("#crtConfName input");
    // Text typed after selecting the type doesn't change the selection.
    await page.locator("#crtConfType").click();
    await page.locator("#crtConfType option").first().click();
    await page.keyboard.press("Backspace");
    await page.keyboard.type("Budget");
    // Enter adds the person marked with an arrow key, even if the list has only just appeared.
    await page.locator("#crtSearchField input").fill("o");
    await page.waitForFunction(() => document.querySelector("#findList .ov-item"));
    await page.keyboard.press("ArrowDown");
    await page.keyboard.press("Enter");
    await page.locator("#crtConfUsersList .ov-item").getByRole("button").click();
    // It adds none of several people, even if it is pressed again.
    await page.locator("#crtSearchField input").fill("o");
    await page.keyboard.press("Enter");
    await page.getByText("Not selected: o").waitFor();
    await page.locator("#findList .ov-item").first().waitFor();
    await page.keyboard.press("Enter");
    assert.equal(await page.locator("#crtConfUsersList .ov-item").count(), 0);
    await page.keyboard.press("Escape");
    // A double click adds a person, and doesn't remove them again. Then the search field is ready for the next name.
    await page.locator("#crtSearchField input").fill(BORIS);
    await page.locator("#findList .ov-item").dblclick();
    await page.locator("#crtConfUsersList").getByText(BORIS).waitFor();
    await page.locator("#crtSearchField input:focus").waitFor();
    // Enter before the result adds the only person of that name, even if the user goes on with the next name.
    const isNextTyped = Promise.withResolvers<void>();
    server.delay(CMD.cs_find_users, () => isNextTyped.promise);
    await page.keyboard.type(OLENA);
    await page.keyboard.press("Enter");
    await page.keyboard.type("noah");
    isNextTyped.resolve();
    await page.locator("#crtConfUsersList").getByText(OLENA).waitFor();
    await reconnect(client, () => server.cut("ann"));
    assert.equal(await name.inputValue(), "Budget");
    assert.ok(await name.isVisible());
    // The server has created the conference, but its response was lost. It must not be created twice.
    const [isAsked, isCut] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    server.delay(CMD.cs_create_txt_channel, () => {
      isAsked.resolve();
      return isCut.promise;
    });
    // The button stays under the pointer, although the last result arrives during the click.
    const isPressed = Promise.withResolvers<void>();
    server.delay(CMD.cs_find_users, () => isPressed.promise);
    await page.locator("#crtSearchField input").fill("zoe");
    await page.keyboard.press("Enter");
    await page.locator("#crtConfCreate").hover();
    await page.mouse.down();
    isPressed.resolve();
    await page.getByText("Not selected: zoe").waitFor();
    await page.mouse.up();
    await isAsked.promise;
    await reconnect(client, () => {
      server.cut("ann");
      isCut.resolve();
    });
    await name.waitFor({ state: "hidden" });
    await openPage(client, "CreateConf");
    assert.equal(await name.inputValue(), "");
    // The form remembers the last type.
    const kind = page.locator("#crtConfType");
    await kind.selectOption({ label: "Hidden conference" });
    await page.locator("#CreateConf #closePage").click();
    await openPage(client, "CreateConf");
    assert.equal(await kind.inputValue(), String(CMD.confType.HIDDEN));
    await page.locator("#CreateConf #closePage").click();

    // People can be dragged into the list of members. A text field doesn't take them.
    await page.getByRole("button", { name: "Create conference" }).click();
    const person = page.locator("#dialogsListDialogs .ov-item").first();
    for (const target of ["#crtConfName input", "#crtConfUsersList"]) await person.dragTo(page.locator(target));
    await page.locator("#crtConfUsersList .ov-item").waitFor();
    assert.equal(await name.inputValue(), "");
  });

  await step(t, "requests a lost list again", async () => {
    const asked = server.lose(CMD.cs_get_channels_list);
    await page.locator("#channelManager").click();
    await asked;
    await reconnect(client, () => server.cut("ann"));
    await page.locator("#ConfManagerWindow").getByText("Budget").click();
  });

  await step(t, "never shows a lost broadcast as sent", async () => {
    await openPage(client, "SendBroadcast");
    await page.getByText("All registered").click();
    await page.locator(".ov-recipient", { hasText: BORIS }).first().click();
    await page.locator("#broadcastText").fill("Fire drill at three");
    const isSending = server.lose(CMD.cs_send_broadcast);
    await page.locator("#sendBroadcast").click();
    await isSending;
    await openPage(client, "BBS");
    await reconnect(client, () => server.cut("ann"));
    await page.getByText("Your broadcast was not sent").waitFor();
  });

  await step(t, "saves a profile changed during an outage", async () => {
    await page.locator("#btn_MainMenu").click();
    await page.locator("#menuUserProfile").click();
    const email = page.locator("#upEmail input");
    await email.fill("ann@example.org");
    const street = page.locator("#upWorkStreetAddress input");
    await street.pressSequentially("Main Street");
    await street.press("Control+Backspace");
    await street.pressSequentially("Road");
    await page.locator("#upBirthday input").fill("6.6.80");
    await page.keyboard.press("Enter");
    // A signal doesn't open its dialog over unsaved changes.
    await page.locator("#UserProfile h3").first().click();
    server.say("boris", "ann", "", CMD.msgType.BEEP);
    await page.locator("#dialogsListDialogs .ov-badge", { hasText: "2" }).waitFor({ state: "attached" });
    for (const code of [CMD.cs_set_uin_foto, CMD.cs_get_uin_foto]) server.lose(code);
    server.lose(CMD.cs_ping2, 9);
    await client.chooseFiles("#uploadPhoto", fileURLToPath(new URL("../../demo/pictures/ann.jpg", import.meta.url)));
    await page.locator(".ov-profile-picture img").waitFor();
    await reconnect(client, () => {
      server.cut("ann");
      server.faults.clear();
    });
    await page.locator("#saveProfile").click();
    await page.getByText("Changes were saved").waitFor();
    await openPage(client, "UserProfile");
    await page.waitForFunction(() =>
      document.querySelector<HTMLInputElement>("#upEmail input")?.value.startsWith("ann@"),
    );
    await page.locator(".ov-profile-picture img").waitFor();
    assert.equal(await page.locator("#upBirthday input").inputValue(), "06.06.1980");
    assert.equal(await street.inputValue(), "Main Road");
  });

  await step(t, "keeps the session after a double click that saves a taken nickname", async () => {
    server.refuse(CMD.cs_set_uin_info, 21, [], 2);
    const nick = page.locator("#upNick input");
    await nick.fill("Boris");
    await page.locator("#saveProfile").dblclick();
    await errorCard(client).filter({ hasText: "already in use (2)" }).click();
    await page.getByRole("alertdialog").getByRole("button").click();
    await nick.fill("Ann Stone");
    await nick.press("Enter");
    await page.locator("#ownHead", { hasText: "Ann Stone" }).waitFor();
  });

  await step(t, "deletes the picture when the server confirms it", async () => {
    const clearPicture = async () => {
      await page.getByRole("button", { name: "Clear photo" }).click();
      await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
    };
    server.refuse(CMD.cs_set_uin_foto, 33);
    await clearPicture();
    await errorCard(client).click();
    await page.getByRole("alertdialog").getByRole("button").click();
    await page.locator(".ov-profile-picture img").waitFor();
    await clearPicture();
    await page.getByText("Photo deleted").waitFor();
    await page.waitForFunction(() => {
      const picture = document.querySelector("#ownHead [class*=ChatAvatar]");
      return picture && getComputedStyle(picture).backgroundImage === "none";
    });
  });
});

test("changes the password without ending the session", async (t) => {
  const home = homeFolder(t);
  await using server = await startServer();
  {
    await using client = await startClient({ server, home });
    const { page } = client;
    await page.locator("#rememberField").click();
    await logIn(client, "ann");
    await hurry(client);
    await openPage(client, "UserProfile");
    const change = async (before: string, next = "secret") => {
      await page.locator("#changePassword").click();
      await page.locator("#oldPassword input").fill(before);
      await page.locator("#newPassword input").fill(next);
      await page.keyboard.press("Enter");
    };
    await change("anna");
    const refusal = page.getByRole("alertdialog");
    await refusal.getByText("incorrect user password").waitFor();
    await refusal.getByRole("button").click();
    // The connection is already dead.
    const lost = server.lose(CMD.cs_set_account_password);
    server.lose(CMD.cs_ping2, 9);
    await change("ann");
    await lost;
    await reconnect(client, () => {
      server.cut();
      server.faults.clear();
    });
    await page.getByText("The password was changed").waitFor();
    await reconnect(client, () => server.cut());
    // A password that the server refuses as too weak isn't stored.
    server.refuse(CMD.cs_set_account_password, 33);
    await change("secret", "weak");
    await refusal.getByText("error #33").waitFor();
    await refusal.getByRole("button").click();
    await change("secret", "better");
    await page.waitForFunction(() => ovConst.LoginInfo.pwd === "better");
  }
  await using client = await startClient({ server, home });
  await loggedIn(client);
});

test("keeps a board notice and a changed setting over a restart", async (t) => {
  const home = homeFolder(t);
  // Users can change defaults set by administrators.
  await using server = await startServer({ settings: { SysEventsHistory_1_Num: "60", ServID: "99" } });
  {
    await using client = await startClient({ server, home });
    const { page } = client;
    await logIn(client, "ann");
    await openPage(client, "BBS");
    await page.locator("#newNotice").click();
    await page.locator("#BBS textarea").fill(hostile);
    // After ticking a box or choosing a date, text goes to the notice, and Enter doesn't publish it.
    await page.locator("#sticky").click();
    await page.keyboard.press("Enter");
    await page.keyboard.type(" for");
    await page.locator("#expires [part~=toggle-button]").click();
    await page.locator("vaadin-month-calendar [part~=selected]").click();
    await page.keyboard.press("Enter");
    await page.keyboard.type(" all");
    await page.locator("#publishNotice").click();
    await page.locator(".ov-notice-card[data-top]", { hasText: `${hostile} for all` }).waitFor();
    await page.locator("#BBS textarea").waitFor({ state: "detached" });
    await openPage(client, "Settings");
    assert.equal(await page.locator("#rcitm_GeneralMessageGlueMinutes").inputValue(), "5");
    await page.locator("#rcitm_GeneralCtrlEnterSend").dblclick();
    // Scrolling after typing a number doesn't change it.
    const count = page.locator("#rcitm_SysEventsHistory_1_Num input");
    assert.equal(await count.inputValue(), "60");
    // The next login goes to the user's own server.
    assert.notEqual(await page.evaluate(() => String(ovConst.ClientSettings.ServID)), "99");
    await count.fill("77");
    await count.hover();
    await page.mouse.wheel(0, 100);
    await page.locator("#Settings").getByText("Dark", { exact: true }).click();
    // The server's pages depend on this.
    await page.waitForFunction(() => matchMedia("(prefers-color-scheme: dark)").matches);
  }
  await using client = await startClient({ server, home });
  const { page } = client;
  await logIn(client, "ann");
  assert.ok(Number(await page.evaluate(() => ovConst.ClientSettings.GeneralCtrlEnterSend)));
  // A change opens the board, but not while the mouse is moving.
  const frame = await page.evaluate(() => {
    dispatchEvent(new PointerEvent("pointerdown"));
    ovComponents.root.$broadcast("receiveBBS");
    return ovComponents.root.visibleFrame();
  });
  assert.notEqual(frame, "BBS");
  await page.getByRole("button", { name: "New message on the announcements board" }).click();
  await page.locator(".ov-notice-card", { hasText: "onerror" }).waitFor();
  assert.equal(await page.evaluate(() => "hit" in window), false);
  assert.equal(await page.evaluate(() => ovConst.ClientSettings.SysEventsHistory_1_Num), 77);
});
