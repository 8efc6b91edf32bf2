import assert from "node:assert/strict";
import { test } from "node:test";
import type { Locator } from "playwright-core";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { addConference } from "../../demo/conferences.ts";
import type { DemoServer } from "../../demo/control.ts";
import { privateDialog } from "../../demo/dialogs.ts";
import { startServer, TRIAL_PEOPLE } from "../../demo/server.ts";
import { type Client, startClient } from "./fixtures/client.ts";
import { hurry, logIn, reconnect } from "./fixtures/session.ts";
import { step } from "./fixtures/step.ts";
import {
  ANN,
  attach,
  BORIS,
  card,
  causeEvent,
  choose,
  errorCard,
  holds,
  input,
  message,
  OLENA,
  open,
  row,
  write,
} from "./fixtures/talk.ts";

const title = ({ page }: Client) => page.locator("#displayNameChatFrame b").innerText();

/** Runs a function in the page as the result of a click. */
const press = <T>({ page }: Client, act: (about: T) => void, about: T) =>
  page.evaluate(`dispatchEvent(new PointerEvent("pointerdown")); (${act})(${JSON.stringify(about)})`);

/** Returns whether the user has ann in the server's list of private dialogs. */
function listed(server: DemoServer, login: string): boolean {
  const { store } = server.hub;
  const { id } = privateDialog(store, server.uin("ann"), server.uin(login));
  const sql = "SELECT listed FROM members WHERE dialog = ? AND uin = ?";
  return store.row<{ listed: number }>(sql, id, server.uin("ann"))?.listed === 1;
}

test("keeps text for the clicked dialog while a slow server opens it", async (t) => {
  await using server = await startServer();
  for (const name of ["boris", "olena"]) server.say(name, "ann", "Hello!");
  addConference(server.hub.store, { name: "Team", owner: server.uin("boris"), members: [] });
  await using ann = await startClient({ server });
  await logIn(ann, "ann");
  await hurry(ann);
  await open(ann, BORIS);

  await step(t, "waits for a slow response", async () => {
    server.delay(CMD.cs_private_request, 1500);
    await row(ann, OLENA).click();
    await write(ann, "For Olena");
    await message(ann, "For Olena").waitFor();
    assert.equal(await title(ann), OLENA);
    // Enter after a click on a message returns the focus to the input, and the next Enter sends the text.
    await input(ann).fill("Once more");
    await message(ann, "For Olena").click();
    await ann.page.keyboard.press("Enter");
    await holds(ann, "Once more");
    await ann.page.keyboard.press("Enter");
    await message(ann, "Once more").waitFor();
  });

  await step(t, "waits for a response that is lost with the connection", async () => {
    server.lose(CMD.cs_private_request);
    await row(ann, BORIS).click();
    await reconnect(ann, () => server.cut());
    await ann.page.getByText("Restoring connection!").waitFor({ state: "detached" });
    await write(ann, "For Boris");
    await message(ann, "For Boris").waitFor();
    assert.equal(await title(ann), BORIS);
  });

  await step(t, "drops text typed for a conference that refuses the user", async () => {
    const vault = { name: "Vault", password: "?", owner: server.uin("boris"), members: [] };
    const { id } = addConference(server.hub.store, vault);
    server.delay(CMD.cs_join_txt_channel, 500);
    await press(ann, (id) => void ovComponents.root.$broadcast("OpenConf", [id, "wrong"]), id);
    await ann.page.keyboard.type("For those in there", { delay: 50 });
    await ann.page.keyboard.press("Enter");
    await ann.page.getByRole("alertdialog").getByRole("button", { name: "Close" }).click();
    await holds(ann, "");
    assert.equal(await message(ann, "in there").count(), 0);
  });

  await step(t, "gives text to a conference as soon as it is joined", async () => {
    server.delay(CMD.cs_get_conf_user_list, 1500);
    const joins = Promise.withResolvers<void>();
    server.delay(CMD.cs_join_txt_channel, () => joins.promise);
    await ann.page.locator("#channelManager").click();
    await ann.page.locator("#ConfManagerWindow").getByText("Team").click();
    await ann.page.locator(".ov-lock").waitFor({ state: "attached" });
    // Text typed before that doesn't go to the partner.
    await ann.page.keyboard.type("For");
    joins.resolve();
    await ann.page.locator("#displayNameChatFrame").getByText("Team").waitFor();
    await write(ann, "For the team");
    await message(ann, "For the team").waitFor();
    assert.equal(await title(ann), "Team");
    await open(ann, BORIS);
  });

  await step(t, "keeps the focus of a user who has stopped waiting", async () => {
    const late = Promise.withResolvers<void>();
    for (const order of [CMD.cs_join_txt_channel, CMD.cs_create_txt_channel]) server.delay(order, () => late.promise);
    const lounge = addConference(server.hub.store, { name: "Lounge", owner: server.uin("boris"), members: [] });
    // The previous window may still be fading out.
    await ann.page.locator("#ConfManagerWindow").waitFor({ state: "detached" });
    // Keystrokes handled late by a busy page go to the window, too.
    const openBoth = async (id: number) => {
      void ovComponents.root.$broadcast("OpenConf", [id]);
      document.getElementById("channelManager")?.click();
      await new Promise((later) => setTimeout(later));
      return document.activeElement?.id;
    };
    const writesTo = await press(ann, openBoth, lounge.id);
    assert.equal(writesTo, "conManagerFilterField");
    await ann.page.locator("#ConfManagerWindow").getByText("Team").waitFor();
    await ann.page.locator("#conManagerFilterField").fill("Later");
    await ann.page.keyboard.press("Enter");
    // Any other response closes the window that covers the page.
    await ann.page.evaluate(() => void ovComponents.root.$broadcast("hidelockInterface", ["all"]));
    await ann.page.locator(".ov-lock").waitFor({ state: "detached" });
    await ann.page.locator("#inputBox").click();
    await ann.page.keyboard.type("Still ");
    late.resolve();
    await ann.page.locator("#channelsListDialogs").getByText("Later").waitFor();
    await write(ann, "for Boris");
    await message(ann, "Still for Boris").waitFor();
    assert.equal(await title(ann), BORIS);
  });

  await step(t, "continues a text after clicks beside the conversation", async () => {
    // A click next to the conversation doesn't interrupt typing, and a space presses nothing there.
    const person = ann.page.locator("#PrivateInfo");
    await message(ann, "Still for Boris").click({ button: "right" });
    await ann.page.getByRole("menuitem").first().waitFor();
    await ann.page.keyboard.type("He");
    await person.getByText("Actions").click();
    await ann.page.keyboard.type(" is");
    await person.getByText("Accept files automatically").click();
    await ann.page.keyboard.type(" back");
    await ann.page.locator("#btnTopContextMenu").click();
    await ann.page.getByRole("menuitem").first().waitFor();
    await ann.page.keyboard.type(" homee");
    // Nor does copying text.
    await message(ann, "Still for Boris").dblclick();
    for (const key of ["Control+c", "Backspace"]) await ann.page.keyboard.press(key);
    await ann.page.keyboard.type(" again");
    // Enter elsewhere doesn't send an unfinished text.
    await message(ann, "Still for Boris").click();
    await ann.page.keyboard.press("Enter");
    await write(ann, "!");
    await message(ann, "He is back home again!").waitFor();
    assert.ok(await person.locator("#autoReceive input").isChecked());
  });

  await step(t, "undoes whole characters, but no sent text", async () => {
    // Some languages are written with an input method.
    const session = await ann.page.context().newCDPSession(ann.page);
    await session.send("Input.imeSetComposition", { text: "你", selectionStart: 1, selectionEnd: 1 });
    await session.send("Input.insertText", { text: "你" });
    await ann.page.keyboard.press("Control+z");
    await holds(ann, "");
    // Both emoji begin with the same half of a surrogate pair.
    await ann.page.keyboard.insertText("😁");
    await ann.page.keyboard.press("Home");
    await ann.page.keyboard.insertText("😀");
    await ann.page.keyboard.press("Control+z");
    await ann.page.keyboard.type("x");
    await holds(ann, "x😁");
  });

  await step(t, "undoes nothing of another dialog", async () => {
    await ann.page.keyboard.type("Only for Boris");
    for (const key of ["Control+a", "Delete"]) await ann.page.keyboard.press(key);
    await open(ann, OLENA);
    await ann.page.keyboard.press("Control+z");
    await ann.page.keyboard.type("Hm");
    await holds(ann, "Hm");
    // Keys that are pressed too often lose nothing either, even if everything was deleted and typed again.
    await ann.page.keyboard.press("Control+Backspace");
    await ann.page.keyboard.type("Oh");
    for (const key of ["Control+z", "Control+y"]) {
      for (let i = 0; i < 9; i++) await ann.page.keyboard.press(key);
    }
    await holds(ann, "Oh");
    for (const _time of [1, 2]) await ann.page.keyboard.press("Control+z");
    await holds(ann, "Hm");
  });

  await step(t, "undoes nothing of another field", async () => {
    await ann.page.keyboard.press("Alt+Shift+F");
    await ann.page.keyboard.type("b");
    for (const _time of [1, 2]) await ann.page.keyboard.press("Control+z");
    await ann.page.keyboard.press("Escape");
    await holds(ann, "Hm");
  });

  await step(t, "undoes what was typed before a click on the list", async () => {
    await ann.page.keyboard.type("m");
    await row(ann, BORIS).click({ button: "right" });
    await ann.page.getByRole("menuitem").first().waitFor();
    await ann.page.keyboard.press("Escape");
    await ann.page.getByRole("menuitem").first().waitFor({ state: "detached" });
    await ann.page.keyboard.press("Control+z");
    await holds(ann, "Hm");
    // Such keys also leave a menu that is still open, even after copying.
    await ann.page.locator("#clipPopupButton").click();
    await ann.page.getByRole("menuitem").first().waitFor();
    for (const key of ["Control+c", "Control+y"]) await ann.page.keyboard.press(key);
    await holds(ann, "Hmm");
    await ann.page.keyboard.press("Control+z");
    await holds(ann, "Hm");
  });

  await step(t, "uses shortcuts in an open menu", async () => {
    for (const [menu, button, key, field] of [
      ["#btnTopContextMenu", "left", "Control+f", "#searchChatTextChatFrame input"],
      ["#clipPopupButton", "left", "Alt+Shift+F", "#globalSearch input"],
      ["#enterChatTextChatFrame", "right", "Control+f", "#searchChatTextChatFrame input"],
    ] as const) {
      await ann.page.locator(menu).click({ button });
      await ann.page.locator("vaadin-context-menu[opened] :focus, orvane-box .menu").waitFor();
      await ann.page.keyboard.press(key);
      await ann.page.keyboard.type("bori");
      assert.equal(await ann.page.locator(field).inputValue(), "bori");
      await ann.page.keyboard.press("Escape");
    }
    // Otherwise the next text would go to the wrong person.
    const partner = ann.page.locator("#displayNameChatFrame").getByText(OLENA);
    await ann.page.locator("#clipPopupButton").click();
    await ann.page.locator("vaadin-context-menu[opened] :focus").waitFor();
    await ann.page.keyboard.press("Control+Tab");
    await partner.waitFor({ state: "detached" });
    await input(ann).click({ button: "right" });
    await ann.page.locator("orvane-box .menu").waitFor();
    // The client ignores a second step from dialog to dialog that comes quicker than a person can press the keys.
    for (const key of ["ArrowDown", "Control+Shift+Tab"]) await ann.page.keyboard.press(key, { delay: 100 });
    await partner.waitFor();
    await holds(ann, "Hm");
  });

  await step(t, "shows the dialogs again after a cancelled search", async () => {
    await ann.page.keyboard.press("Alt+Shift+F");
    await ann.page.keyboard.type("bori");
    await ann.page.keyboard.press("Escape");
    // This timer ends after that of the search, which was set before it.
    await ann.page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 700)));
    assert.ok(await row(ann, OLENA).isVisible());
  });

  await step(t, "keeps a searched name out of the dialog if the list is hidden", async () => {
    await ann.page.locator("#hideMainMenu").click();
    server.deny("ann", CMD.RS.QCommonAllowDialogs);
    await ann.page.waitForFunction((right) => !ovConst.MyRightsSet[right - 1], CMD.RS.QCommonAllowDialogs);
    for (const name of ["bor", "ole"]) {
      await ann.page.keyboard.press("Alt+Shift+F");
      await ann.page.keyboard.type(name);
      assert.equal(await ann.page.locator("#globalSearch input").inputValue(), name);
      await input(ann).focus();
    }
    await holds(ann, "Hm");
    server.deny("ann");
  });

  await step(t, "closes with Esc what was open before an outage", async () => {
    // The same key hides the window if nothing is open.
    const closes = async (part: Locator) => {
      await reconnect(ann, () => server.cut());
      // The notice of the outage is still fading out.
      await ann.page.keyboard.press("Escape");
      await part.waitFor({ state: "detached" });
      await ann.page.evaluate(() => orvaneHost.invoke("getWindowWH"));
      assert.ok(await ann.page.evaluate(() => ovConst.mainWindowSate.visible));
    };
    await closes(ann.page.locator("#globalSearch"));
    await attach(ann, "Quick message", "Edit phrases");
    await closes(ann.page.locator("#quickPhrases"));
  });
});

test("keeps the focus where the user types when something opens", async (t) => {
  await using server = await startServer();
  const [annUin, boris] = [server.uin("ann"), server.uin("boris")];
  for (const name of ["boris", "olena"]) server.say(name, "ann", "Hello!");
  addConference(server.hub.store, { name: "Team", owner: boris, members: [annUin] });
  await using ann = await startClient({ server });
  await logIn(ann, "ann");
  await open(ann, BORIS);

  await step(t, "opens no other dialog after a signal", async () => {
    // Nothing opens over a dialog that the user has just opened.
    server.say("olena", "ann", "", CMD.msgType.BEEP);
    await row(ann, OLENA).locator(".ov-badge", { hasText: "2" }).waitFor();
    assert.equal(await title(ann), BORIS);
    // Nor does it close an open menu.
    await ann.page.locator("#clipPopupButton").click();
    const entry = ann.page.getByRole("menuitem", { name: "Folder", exact: true });
    await entry.waitFor();
    server.say("olena", "ann", "", CMD.msgType.BEEP);
    await row(ann, OLENA).locator(".ov-badge", { hasText: "3" }).waitFor();
    assert.ok(await entry.isVisible());
    await ann.page.keyboard.press("Escape");
    // Nor does it take the focus from a question.
    await choose(ann, message(ann, "Hello!"), "Delete");
    const keep = ann.page.getByRole("alertdialog").getByRole("button", { name: "Cancel" });
    await keep.waitFor();
    server.say("olena", "ann", "", CMD.msgType.BEEP);
    await row(ann, OLENA).locator(".ov-badge", { hasText: "4" }).waitFor();
    assert.equal(await title(ann), BORIS);
    // A sentence doesn't answer it, whether or not the user has clicked beside it.
    for (const isClickedBeside of [false, true]) {
      if (isClickedBeside) await ann.page.mouse.click(5, 5);
      for (const key of [..."fine", "ArrowLeft", "Enter"]) await ann.page.keyboard.press(key);
    }
    await keep.click();
    await keep.waitFor({ state: "detached" });
    await ann.page.keyboard.type("one ");
    server.say("olena", "ann", "", CMD.msgType.BEEP);
    await row(ann, OLENA).locator(".ov-badge", { hasText: "5" }).waitFor();
    await ann.page.keyboard.type("two ");
    const who = { UIN: annUin, UINFrom: boris, DisplayName: ANN, DisplayNameFrom: BORIS, DisplayNameTo: OLENA };
    const body = JSON.stringify({ ...who, UINTo: server.uin("olena") });
    server.say("boris", "ann", body, CMD.msgType.PRIVATE_REDIRECT);
    await ann.page.getByText(OLENA, { exact: false }).nth(1).waitFor();
    // Notices of the server's administrators are still shown.
    server.push("ann", CMD.sc_tech_message, { Place: 1, ID: server.uin("olena"), Text: "L$Restart at six" });
    await card(ann, "Restart at six").waitFor();
    await ann.page.keyboard.type("three");
    await holds(ann, "one two three");
    assert.equal(await title(ann), BORIS);
  });

  await step(t, "keeps the focus in a window that asks for a password", async () => {
    // The password would be typed into the sender's dialog.
    await ann.page.locator("#btn_QrCode").click();
    const password = ann.page.getByRole("dialog").locator("input");
    await password.click();
    server.say("olena", "ann", "", CMD.msgType.BEEP);
    server.say("olena", "ann", "Are you there?");
    await row(ann, OLENA).getByText("Are you there?").waitFor();
    await ann.page.keyboard.type("secret");
    assert.equal(await password.inputValue(), "secret");
    await ann.page.keyboard.press("Escape");
    await holds(ann, "one two three");
  });

  await step(t, "keeps the focus in the input after a click on its buttons", async () => {
    await input(ann).pressSequentially("?");
    await ann.page.locator("#btnSendText").click();
    server.say("olena", "ann", "", CMD.msgType.BEEP);
    server.say("olena", "ann", "Well?");
    await row(ann, OLENA).getByText("Well?").waitFor();
    assert.equal(await title(ann), BORIS);
    // Also after a message to reply to was chosen.
    await choose(ann, message(ann, "one two three?"), "Answer");
    await ann.page.locator("#replyBlockWrapper").waitFor();
    server.say("olena", "ann", "", CMD.msgType.BEEP);
    server.say("olena", "ann", "Now?");
    await row(ann, OLENA).getByText("Now?").waitFor();
    assert.equal(await title(ann), BORIS);
    await ann.page.locator("#replyBlockWrapper button").last().click();
  });

  await step(t, "leaves Space to a button that a screen reader has clicked", async () => {
    await ann.page.keyboard.type("one");
    await ann.page.locator("#btn_CommonContacts").evaluate((button: HTMLElement) => {
      button.focus();
      button.click();
    });
    await ann.page.locator("#btn_CommonContacts[aria-pressed=true]").waitFor();
    await ann.page.keyboard.press("Space");
    await ann.page.locator("#btn_CommonContacts[aria-pressed=false]").waitFor();
    await holds(ann, "one");
    await input(ann).fill("");
  });

  await step(t, "ignores a late response for a closed window", async () => {
    const closed = Promise.withResolvers<void>();
    server.delay(CMD.cs_get_channels_list, () => closed.promise);
    await ann.page.locator("#channelManager").click();
    const conferences = ann.page.locator("#ConfManagerWindow");
    await conferences.locator("input").click();
    await ann.page.keyboard.press("Escape");
    await conferences.waitFor({ state: "detached" });
    closed.resolve();
    await closed.promise;
    server.say("olena", "ann", "Hello?");
    await row(ann, OLENA).getByText("Hello?").waitFor();
    assert.equal(await conferences.count(), 0);
  });

  await step(t, "opens no dialog after the server has removed all", async () => {
    server.push("ann", CMD.sc_remove_conversations, { Private: true });
    await row(ann, BORIS).waitFor({ state: "detached" });
    await ann.page.keyboard.type("four");
    server.push("ann", CMD.sc_tech_message, { Place: 1, ID: server.uin("olena"), Text: "L$Restart at eight" });
    await card(ann, "Restart at eight").waitFor();
    assert.equal(await ann.page.locator("#dialogsListDialogs .ov-item").count(), 0);
    assert.equal(await ann.page.locator("#enterChatTextChatFrame").isVisible(), false);
    assert.equal(listed(server, "boris"), false);
  });

  await step(t, "reaches the notice of a lost connection by Tab from a window", async () => {
    await ann.page.locator("#btn_QrCode").click();
    const password = ann.page.getByRole("dialog").locator("input:focus");
    await password.waitFor();
    await server.close();
    await ann.page.locator(".ov-news:not([inert])").waitFor();
    await ann.page.keyboard.type("secret");
    assert.equal(await password.inputValue(), "secret");
    // Past the window's next button, and twice through the notice, whose last stop is its button.
    for (let stops = 0; stops < 1 + 2 * 3; stops++) await ann.page.keyboard.press("Tab");
    await ann.page.locator(".ov-news button:focus").press("Enter");
    await ann.page.locator("#passwordField input").waitFor();
  });
});

test("opens the only person of that name when Enter comes before the answer", async () => {
  const other = { login: "maksym", password: "maksym", name: "Максим Підковальний" };
  await using server = await startServer({ people: [...TRIAL_PEOPLE, other] });
  server.say("boris", "ann", "Hello!");
  await using ann = await startClient({ server });
  const { keyboard } = ann.page;
  const field = ann.page.locator("#globalSearch input");
  const search = async (name: string, goOn = async () => {}) => {
    const answer = Promise.withResolvers<void>();
    server.delay(CMD.cs_find_users, () => answer.promise);
    await ann.page.keyboard.press("Alt+Shift+F");
    await write(ann, name);
    // Neither the search field nor the open dialog gets what is meant for the person.
    await keyboard.type("early");
    assert.equal(await field.inputValue(), name);
    await goOn();
    answer.resolve();
  };
  await logIn(ann, "ann");
  await open(ann, BORIS);
  await search("Коваль");
  await input(ann).and(ann.page.locator(":focus")).waitFor();
  await write(ann, "For Olena");
  await message(ann, "For Olena").waitFor();
  assert.equal(await title(ann), OLENA);

  // The user corrects a name that no person has, even if several logins contain it.
  for (const name of ["Nobody", "s"]) {
    await keyboard.press("Escape");
    await search(name);
    await field.and(ann.page.locator(":focus")).waitFor();
  }
  await keyboard.press("Escape");
  await write(ann, "Once more");
  await message(ann, "Once more").waitFor();

  // A user who has gone on to another dialog stays there.
  await search("Коваль");
  await keyboard.press("Escape");
  await open(ann, BORIS);
  await write(ann, "For Boris");
  await message(ann, "For Boris").waitFor();
  assert.equal(await title(ann), BORIS);

  // A late result opens no dialog while the user types another name.
  await search("Коваль", async () => {
    await keyboard.press("Alt+Shift+F");
    await keyboard.type("Підк");
  });
  await ann.page.locator("#Search").getByText(other.name).waitFor();
  assert.equal(await title(ann), BORIS);
});

test("opens the dialog of a clicked notification, or says that it is gone", async () => {
  await using server = await startServer();
  server.say("boris", "ann", "Hello!");
  await using ann = await startClient({ server });
  await logIn(ann, "ann");
  await open(ann, BORIS);
  const clickNotification = async (dialog: string) => {
    ann.order("focus", false);
    await ann.page.waitForFunction(() => !ovConst.isWindowFocused);
    await ann.command(CMD.ce_show_notify, "Olena", "is online", dialog);
    ann.order("notification", "click");
    ann.order("focus", true);
  };
  await attach(ann, "Code");
  await ann.page.getByRole("textbox", { name: "Code" }).fill("for Boris");
  await clickNotification(`UIN-${server.uin("olena")}`);
  await ann.page.locator("#displayNameChatFrame").getByText(OLENA).waitFor();
  await ann.page.locator("#codeSnippet").waitFor({ state: "detached" });
  await write(ann, "For Olena");
  await message(ann, "For Olena").waitFor();

  // An open question doesn't take what the user writes there.
  await choose(ann, message(ann, "For Olena"), "Delete");
  await ann.page.locator("vaadin-confirm-dialog vaadin-button:focus").waitFor();
  await clickNotification(`UIN-${server.uin("boris")}`);
  await ann.page.locator("#displayNameChatFrame").getByText(BORIS).waitFor();
  await ann.page.keyboard.type("For Boris");
  await holds(ann, "For Boris");
  await ann.page.getByRole("alertdialog").getByRole("button", { name: "Cancel" }).click();
  await input(ann).fill("");

  await clickNotification("UID-999");
  await ann.page.getByText("This conference was closed").waitFor();
  await ann.page.keyboard.type("For the team");
  assert.equal(await input(ann).inputValue(), "");
});

test("leaves the keyboard with the conversation after an action on a conference", async () => {
  await using server = await startServer();
  for (const name of ["boris", "olena"]) server.say(name, "ann", "Hello!");
  await using ann = await startClient({ server });
  const { page } = ann;
  await logIn(ann, "ann");
  await page.locator("#createChannel").click();
  await page.locator("#crtConfName input").fill("Team");
  await page.locator("#crtConfCreate").click();
  await page.locator("#displayNameChatFrame").getByText("Team").waitFor();

  // An invitation from the contacts ends the search there.
  await page.evaluate(() => void ovComponents.root.$broadcast("toggleTool", ["CommonContacts"]));
  await page.locator("#treeContactsCommonContacts input").click();
  await page.keyboard.type("Коваль");
  await page.locator("#CommonContacts .ov-contact", { hasText: OLENA }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Invite to conference" }).click();
  await page.getByRole("menuitem", { name: "Team" }).click();
  await write(ann, "Welcome");
  await message(ann, "Welcome").waitFor();
  // The conference is in view already: no card offers to open it.
  assert.equal(await page.locator(".ov-news-card").count(), 0);

  await page.locator("#btnTopContextMenu").click();
  await page.getByRole("menuitem", { name: "Leave the conference" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Yes" }).click();
  await page.locator("#displayNameChatFrame").getByText("Team").waitFor({ state: "detached" });
  await write(ann, "Here again");
  await message(ann, "Here again").waitFor();
});

test("opens or closes a dialog with a double click", async () => {
  await using server = await startServer();
  for (const name of ["boris", "olena"]) server.say(name, "ann", "Hello!");
  await using ann = await startClient({ server });
  await logIn(ann, "ann");
  await open(ann, BORIS);
  const opened = (name: string) => ann.page.locator("#displayNameChatFrame").getByText(name).waitFor();
  // A menu that the click closes doesn't swallow it, not even the second time.
  await row(ann, OLENA).click({ button: "right", position: { x: 200, y: 5 } });
  const entry = ann.page.locator("vaadin-context-menu-item:focus");
  const first = await entry.elementHandle();
  await row(ann, BORIS).click({ button: "right", force: true, position: { x: 120, y: 5 } });
  await first?.waitForElementState("hidden");
  await entry.waitFor();
  await row(ann, OLENA).click({ force: true, position: { x: 5, y: 5 } });
  await opened(OLENA);
  await write(ann, "For Olena");
  await message(ann, "For Olena").waitFor();
  await input(ann).click({ button: "right" });
  await ann.page.locator("orvane-box .menu").waitFor();
  await row(ann, BORIS).click({ force: true });
  await opened(BORIS);
  // Nor does a message that moves the rows while the button is pressed.
  await row(ann, OLENA).hover();
  await causeEvent(ann, "mousedown", () => ann.page.mouse.down());
  server.say("boris", "ann", "One more thing");
  await message(ann, "One more thing").waitFor();
  await ann.page.mouse.up();
  assert.equal(await title(ann), OLENA);
  await ann.page.locator("#dialogsListDialogs .ov-item").first().getByText(BORIS).waitFor(); // they have moved
  await open(ann, BORIS);
  await row(ann, OLENA).dblclick();
  assert.equal(await title(ann), OLENA);
  await message(ann, "Hello!").waitFor();
  // Also from a page that covers the dialog.
  await ann.page.evaluate(() => ovComponents.root.$broadcast("setChatViewAndTools", [{ frame: "HistorySearch" }]));
  await input(ann).waitFor({ state: "hidden" });
  await row(ann, OLENA).dblclick();
  await input(ann).waitFor();
  assert.ok(listed(server, "olena"));
  await row(ann, OLENA).dblclick();
  await row(ann, OLENA).waitFor({ state: "detached" });
  // If it can't be opened, text doesn't go to another dialog.
  await input(ann).waitFor({ state: "hidden" });
  assert.equal(listed(server, "olena"), false);
  // The second click of a double click doesn't close the next error.
  const { page } = ann;
  await page.keyboard.press("a"); // the errors don't answer the last click
  await page.evaluate(() => {
    for (const text of ["One", "Two"]) ovComponents.root.$broadcast("ErrorMsg", [5, text]);
  });
  const error = errorCard(ann);
  await error.getByText("Two +1").click();
  await error.getByText("One").waitFor();
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  assert.equal(await error.getByText("One").count(), 1);
});

test("supports reactions by keyboard, and informs screen readers", async () => {
  await using server = await startServer();
  server.say("boris", "ann", "Hello!");
  await using ann = await startClient({ server });
  const { page } = ann;
  await logIn(ann, "ann");
  await open(ann, BORIS);
  await message(ann, "Hello!").waitFor();
  await page.keyboard.press("Control+ArrowUp");
  await page.keyboard.press("Enter");
  await page.locator("vaadin-context-menu-item:focus").waitFor();
  // The common reactions are next to the entries.
  for (const key of ["ArrowUp", "ArrowRight", "ArrowUp", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  // The menu is still fading out.
  await page.keyboard.type("Good");
  await holds(ann, "Good");
  await input(ann).fill("");
  await message(ann, "Hello!").locator('.emjBlock.mine [code="1F44D"]').waitFor();

  // A key that is held down opens the menu again before it is visible.
  await page.keyboard.press("Control+ArrowUp");
  await page.evaluate(() => {
    const held = { key: "Enter", bubbles: true, cancelable: true };
    const { activeElement } = document;
    for (let i = 0; i < 2; i++) activeElement?.dispatchEvent(new KeyboardEvent("keydown", held));
  });
  await page.locator("vaadin-context-menu-item:focus").waitFor();
  await page.keyboard.press("Escape");
  await page.locator("vaadin-context-menu-item").first().waitFor({ state: "detached" });
  await page.keyboard.press("Control+f");
  await page.keyboard.type("Hello");
  assert.equal(await page.locator("#searchChatTextChatFrame input").inputValue(), "Hello");
  await page.keyboard.press("Escape");

  server.say("boris", "ann", "Are you there?");
  await page
    .locator("#announcements")
    .getByText(`${BORIS}: Are you there?`, { exact: true })
    .waitFor({ state: "attached" });

  const border = page.locator("#inputResizerChatFrame");
  await border.focus();
  const before = Number(await border.getAttribute("aria-valuenow"));
  assert.ok(before > 0 && before < 100);
  for (let i = 0; i < 3; i++) await border.press("ArrowUp");
  await page.waitForFunction(
    (before) => Number(document.querySelector("#inputResizerChatFrame")?.ariaValueNow) > before,
    before,
  );
});

test("restores the messages of a cleared dialog with a click or a key", async () => {
  await using server = await startServer();
  server.say("boris", "ann", "Hello!");
  await using ann = await startClient({ server });
  const { page } = ann;
  await logIn(ann, "ann");
  await open(ann, BORIS);
  const hello = message(ann, "Hello!");
  const word = page.getByRole("button", { name: "Show earlier messages" });
  for (const bringBack of [
    () => word.click(),
    () => page.keyboard.press("PageUp"),
    () => page.keyboard.press("Control+ArrowUp"),
  ]) {
    await hello.waitFor();
    await page.evaluate(
      (uin) => void ovComponents.root.$broadcast("clearPrivHistory", [uin, 0, true]),
      server.uin("boris"),
    );
    await hello.waitFor({ state: "detached" });
    await bringBack();
  }
  await hello.waitFor();
  assert.equal(await word.isVisible(), false);
});

test("passes what follows a redirect by key to the open dialog", async () => {
  const other = { login: "olha", name: "Ольга Бондар", uin: 995 };
  await using server = await startServer({ people: [...TRIAL_PEOPLE, other] });
  server.say("boris", "ann", "Hello!");
  await using ann = await startClient({ server });
  const { keyboard } = ann.page;
  await logIn(ann, "ann");
  await open(ann, BORIS);
  server.hub.store.run("UPDATE people SET presence = 0 WHERE login LIKE 'ol%'");
  await keyboard.press("F6");
  await ann.page.locator("#redirectWindow").getByText(OLENA).waitFor();
  // Enter chooses none of several people.
  await write(ann, "ол");
  await keyboard.press("Control+A");
  // Nor does a number choose a colleague whose number contains it.
  await write(ann, "99");
  await keyboard.press("Control+A");
  await write(ann, `${server.uin("olena")}`);
  // The window is still fading out.
  await keyboard.type("Olena will help you");
  await holds(ann, "Olena will help you");
  await ann.page.locator(".ov-frame").getByText(OLENA).first().waitFor();
});

test("gives the focus to a requested page, and no text to the partner", async (t) => {
  await using server = await startServer();
  server.say("boris", "ann", "Hello!");
  await using ann = await startClient({ server });
  const { page } = ann;
  await logIn(ann, "ann");
  await open(ann, BORIS);
  await page.keyboard.type("For Boris");

  await step(t, "redirects no dialog to the first person of the list with Enter", async () => {
    server.hub.store.run("UPDATE people SET presence = 0 WHERE login = 'olena'");
    await page.keyboard.press("F6");
    await page.locator("#redirectWindow").getByText(OLENA).waitFor();
    await page.locator("#redirectWindow :focus").waitFor();
    await page.keyboard.press("Enter");
    assert.equal(await page.locator("#redirectWindow[opened]").count(), 1);
    await page.keyboard.press("Escape");
    await input(ann).and(page.locator(":focus")).waitFor();
  });

  await step(t, "gives the first letters to a page opened by a key", async () => {
    const { f, f9, gravis } = { f: 70, f9: 120, gravis: 192 };
    const fields = [
      [{ keyCode: f, ctrlKey: true, shiftKey: true }, ".ov-history-field input"],
      [{ keyCode: gravis, ctrlKey: true }, "#__terminal-input"],
      [{ keyCode: f9, ctrlKey: true }, "#broadcastText"],
    ] as const;
    for (const [key, field] of fields) {
      await page.evaluate((key) => {
        document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { ...key, bubbles: true }));
        document.execCommand("insertText", false, "typed");
      }, key);
      await page.locator(`${field}:focus`).waitFor();
      await page.keyboard.type("on");
      assert.match(await page.locator(field).inputValue(), /on$/);
      // Esc returns to the conversation, and doesn't hide the window.
      await page.keyboard.press("Escape");
      await input(ann).waitFor();
      await page.reload();
      await logIn(ann, "ann");
      await open(ann, BORIS);
      await holds(ann, "For Boris");
    }
  });

  await step(t, "opens no dialog with the words typed on a page", async () => {
    // The menu returns the focus to the list of dialogs.
    await row(ann, BORIS).click({ button: "right" });
    await page.getByRole("menuitem", { name: "User profile" }).click();
    const profile = page.locator("#UserProfile");
    await profile.waitFor();
    await page.keyboard.type("Hello");
    await page.keyboard.press("Control+Shift"); // the next keyboard layout
    await write(ann, " from Ann");
    assert.ok(await profile.isVisible());
    // Nor do they change the user's state, if its menu was opened with the mouse.
    await page.locator("#ownHead").click();
    await page.locator("vaadin-context-menu-item:focus").waitFor();
    await write(ann, "Away");
    assert.match(await page.locator("#ownHead").innerText(), /Online/);
    await open(ann, BORIS);
    await holds(ann, "For Boris");
  });

  await step(t, "gives a password to the window that asks for it", async () => {
    await page.locator("#btn_QrCode").evaluate((button: HTMLElement) => {
      button.click();
      button.click();
      document.execCommand("insertText", false, "secret");
    });
    const password = page.getByRole("dialog").locator("input:focus");
    await password.waitFor();
    await page.keyboard.press("Escape");
    await password.waitFor({ state: "detached" });
  });

  await step(t, "keeps a text that Enter was not meant for", async () => {
    // It was meant for the question.
    await message(ann, "Hello!").locator(".messageText").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Delete" }).evaluate((entry: HTMLElement) => {
      entry.click();
      document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { keyCode: 13, bubbles: true }));
    });
    // An answer selected by keyboard is given immediately.
    await page.locator("vaadin-confirm-dialog vaadin-button:focus").waitFor();
    for (const key of ["Shift+Tab", "Enter"]) await page.keyboard.press(key);
    await page.locator("vaadin-confirm-dialog[opened]").waitFor({ state: "detached" });
    await holds(ann, "For Boris");
  });

  await step(t, "drops the name of a file typed before its chooser opens", async () => {
    let choosers = 0;
    page.on("filechooser", () => choosers++);
    await attach(ann, "File");
    await page.keyboard.press("F5");
    await write(ann, "report.txt");
    // After it was cancelled, the input has the focus.
    await page.locator("#chosenFiles").dispatchEvent("cancel");
    await page.keyboard.type("!");
    await holds(ann, "For Boris!");
    assert.equal(choosers, 1);
  });
});
