import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startOrganisation } from "../../demo/organisation/start.ts";
import { addPerson } from "../../demo/people.ts";
import { homeFolder, startClient } from "./fixtures/client.ts";
import { hurry, logIn, reconnect, stored } from "./fixtures/session.ts";
import { step } from "./fixtures/step.ts";
import { causeEvent, confirm, errorCard } from "./fixtures/talk.ts";

const rows = (page: Page) => page.locator(".ov-contact:visible");
const row = (page: Page, name: string) => rows(page).filter({ hasText: name });
const dialog = (page: Page, name: string) => page.locator("#displayNameChatFrame").getByText(name);

test("finds people in the organisation, and opens their dialogs", async (t) => {
  await using server = await startOrganisation();
  await using client = await startClient({ server });
  const { page } = client;
  await logIn(client, "ann");
  const found = (name: string) => page.locator("#Search .ov-item").filter({ hasText: name });

  await step(t, "ignores the second click of a double click on a new card", async () => {
    await row(page, "Hanna Weber").click();
    await page.getByRole("tab", { name: "Actions" }).click();
    await page.locator("#btn_CommonContacts").click();
    await row(page, "Noah Fischer").click();
    // The second click of a double click doesn't reach the card that has just opened.
    await page.locator("#btnSendSignal").hover();
    await page.mouse.down({ clickCount: 2 });
    await page.mouse.up({ clickCount: 2 });
    await page.getByRole("tab", { name: "Information" }).click();
    await page.getByRole("tab", { name: "Actions" }).click();
    assert.ok(await page.locator("#btnSendSignal").isEnabled());
  });

  await step(t, "opens a person although the list arrives during the click", async () => {
    const list = Promise.withResolvers<void>();
    server.delay(CMD.cs_get_common_contacts_list, () => list.promise);
    await page.locator("#btn_CommonContacts").click();
    // Otherwise the partner's card would replace them.
    await page.locator("#pinCommonContacts").click();
    // A list that arrives during a click doesn't swallow it.
    await row(page, "Hanna Weber").hover();
    await causeEvent(client, "mousedown", () => page.mouse.down());
    list.resolve();
    await page.waitForTimeout(300);
    await page.mouse.up();
    await dialog(page, "Hanna Weber").waitFor();
    assert.equal(await row(page, "Ann Miller").count(), 0, "nobody needs a dialog with herself");
  });

  await step(t, "searches for text that is typed in the tree", async () => {
    await page.locator("#treeContactsCommonContacts input").focus();
    await page.keyboard.press("ArrowDown");
    await row(page, "Hanna Weber").click({ button: "right" });
    await page.locator("vaadin-context-menu[opened] :focus").waitFor();
    await page.keyboard.press("F8");
    // Text typed in the tree goes into the search field, even after a shortcut in its menu.
    await page.keyboard.type("fischer no");
    await row(page, "Hanna Weber").waitFor({ state: "hidden" });
    assert.deepEqual((await rows(page).locator(".ov-cut").allInnerTexts()).sort(), [
      "Noah Fischer",
      "Software",
      "Studio",
    ]);
    await page.keyboard.press("Enter");
    await dialog(page, "Noah Fischer").waitFor();
    // The key opens the dialog, and types nothing into it.
    assert.equal(await page.locator("#enterChatTextChatFrame").inputValue(), "");
  });

  await step(t, "selects the first person found with the arrow key", async () => {
    const search = page.locator("#treeContactsCommonContacts input");
    // Not the one who was opened last, nor Ingrid Solberg, who is only listed because of her department "Management".
    await search.fill("m");
    await search.press("ArrowDown");
    await row(page, "Lucas Moreau").and(page.locator("[aria-selected=true]")).waitFor();
    assert.ok(await row(page, "Ingrid Solberg").isVisible());
    // The arrow key skips groups, and selects the first person found.
    await search.fill("");
    await search.click();
    await page.keyboard.type("priya");
    await page.keyboard.press("ArrowDown");
    await page.keyboard.press("Enter");
    await dialog(page, "Priya Nair").waitFor();
    // Enter before the list appears opens none of several people, even if it is pressed twice. The user completes the
    // name.
    await search.click();
    await page.keyboard.type("no");
    await search.evaluate((field) => {
      const enter = { key: "Enter", keyCode: 13, bubbles: true, composed: true };
      for (const _time of [1, 2]) field.dispatchEvent(new KeyboardEvent("keydown", enter));
    });
    await page.keyboard.type("wak");
    await page.keyboard.press("Enter");
    await dialog(page, "Zofia Nowak").waitFor();
    // Enter opens the person who looks selected, not Zofia, who was opened last.
    await search.click();
    await page.keyboard.type("no");
    await row(page, "Hanna Weber").waitFor({ state: "hidden" });
    const selected = await rows(page).and(page.locator("[aria-selected=true]")).locator(".ov-cut").innerText();
    await page.waitForTimeout(500); // until then, Enter isn't meant for the list
    await page.keyboard.press("Enter");
    await dialog(page, selected).waitFor();
  });

  await step(t, "keeps a submenu open while the mouse crosses other entries", async () => {
    await row(page, "Priya Nair").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Invite to" }).hover();
    const { x = 0, y = 0 } = (await page.getByRole("menuitem", { name: "Кава та обід" }).boundingBox()) ?? {};
    await page.mouse.move(x + 20, y + 10, { steps: 10 });
    await page.waitForTimeout(400); // one that closes could still be pressed while it fades away
    await page.mouse.down();
    await page.mouse.up();
    await page.locator(".ov-item", { hasText: "Кава та обід" }).getByText("New members").waitFor();
  });

  await step(t, "finds people who are hidden because they are offline", async () => {
    // Noah is offline.
    await page.evaluate(() => void Object.assign(ovConst.ClientSettings, { GeneralOnlyOnlineInCommonContacts: 1 }));
    const search = page.locator("#treeContactsCommonContacts input");
    await search.fill("noah");
    await row(page, "Hanna Weber").waitFor({ state: "hidden" });
    await row(page, "Noah Fischer").waitFor();
    await search.press("Escape");
    await row(page, "Hanna Weber").waitFor();
    assert.equal(await row(page, "Noah Fischer").count(), 0);
  });

  await step(t, "opens the person found for the latest text on Enter", async () => {
    await page.locator("#btn_Search").click();
    // A refused request takes no later response.
    server.refuse(CMD.cs_find_users, 279);
    await page.keyboard.type("no");
    await errorCard(client).click();
    await confirm(client);
    await page.locator("input:focus").waitFor();
    await page.keyboard.type("ah");
    await found("Noah Fischer").waitFor();
    await page.keyboard.press("Control+A");
    await page.keyboard.type("hanna");
    await page.keyboard.press("Enter");
    await dialog(page, "Hanna Weber").waitFor();
    // Leo Mensah is listed before the people of "Management", who are only found by their department.
    await page.locator("#btn_Search").or(page.locator("#globalSearch input")).first().click();
    await page.keyboard.press("Control+A");
    await page.keyboard.type("me");
    await found("Leo Mensah").waitFor();
    await page.keyboard.press("Enter");
    await dialog(page, "Leo Mensah").waitFor();
  });

  await step(t, "completes the name after Enter has found several people", async () => {
    const search = page.locator("#globalSearch input");
    await search.fill("naoh");
    // After an empty result, the next key replaces the name.
    for (const typed of ["no", "ah"]) {
      await search.press("Enter");
      await page.locator("#globalSearch input:focus").waitFor();
      await page.keyboard.type(typed);
    }
    assert.equal(await search.inputValue(), "noah");
  });

  await step(t, "types to the person who was clicked", async () => {
    await page.locator("#globalSearch input").fill("noah");
    await found("Noah Fischer").click();
    await page.keyboard.type("Hello!");
    assert.equal(await page.locator("#displayNameChatFrame b").innerText(), "Noah Fischer");
    assert.equal(await page.locator("#enterChatTextChatFrame").inputValue(), "Hello!");
  });

  await step(t, "opens none of several earlier partners before they are listed", async () => {
    for (const login of ["noah", "zofia"]) server.say(login, "ann", "Hello!");
    await page.locator("#btn_HistoryDialogs").click();
    await page.locator("#HistoryDialogs").getByText("Zofia Nowak").waitFor();
    await page.locator("#filterHistoryDialogs input").click();
    await page.keyboard.type("no");
    await page.keyboard.press("Enter");
    await page.keyboard.type("ah");
    await page.keyboard.press("Enter");
    await dialog(page, "Noah Fischer").waitFor();
  });
});

test("draws only the visible ones of thousands of people", async () => {
  await using server = await startOrganisation({ crowd: 3000 });
  await using client = await startClient({ server });
  const { page } = client;
  await logIn(client, "ann");
  await page.locator("#pinCommonContacts").click();
  await page.locator("#treeContactsCommonContacts input").fill("a");
  await rows(page).nth(20).waitFor();
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("End");
  const last = rows(page).and(page.locator("[aria-selected=true]"));
  const name = await last.innerText();
  assert.ok((await rows(page).count()) < 100);
  await page.keyboard.press("Enter");
  await dialog(page, name.split("\n").at(-1) ?? "").waitFor();

  // The arrow up wraps around to the last person found.
  await page.keyboard.press("Alt+Shift+F");
  await page.keyboard.type("greta");
  await page.locator("#Search .ov-item").nth(20).waitFor();
  await page.keyboard.press("ArrowUp");
  await page.waitForFunction(() => {
    const chosen = document.querySelector("#Search [aria-selected=true]")?.getBoundingClientRect();
    return chosen && chosen.bottom <= innerHeight;
  });
  assert.equal(await page.locator("#Search .ov-item").last().getAttribute("aria-selected"), "true");
  await page.keyboard.press("Escape");

  // People who logged in during an outage are listed, and a lost search is repeated.
  await hurry(client);
  const asked = Promise.withResolvers<void>();
  server.delay(CMD.cs_find_users, () => {
    asked.resolve();
    return new Promise(() => {});
  });
  await page.keyboard.press("Alt+Shift+F");
  await page.keyboard.type("quill");
  await asked.promise;
  await reconnect(client, () => {
    server.cut("ann");
    addPerson(server.hub.store, { login: "zoe", name: "Zoe Quill", profile: { WorkDept: "Studio" } });
  });
  await page.locator("#Search .ov-item", { hasText: "Zoe Quill" }).waitFor();
  await page.locator("#treeContactsCommonContacts input").fill("quill");
  await row(page, "Zoe Quill").waitFor();
  // Her name changes.
  const zoe = { UIN: server.uin("zoe"), ChangeID: 1_000_000, DisplayName: "Zoe Abel-Quill", Nick: "zoe" };
  server.push("ann", CMD.sc_users_changeid_data, [zoe]);
  await row(page, "Zoe Abel-Quill").waitFor();
});

test("creates, fills, renames and deletes the user's groups", async (t) => {
  const home = homeFolder(t);
  await using server = await startOrganisation();
  {
    await using client = await startClient({ server, home });
    const { page } = client;
    const choose = async (name: string, action: string) => {
      await row(page, name).click({ button: "right" });
      await page.getByRole("menuitem", { name: action }).click();
    };
    const answer = async (text: string) => {
      await page.locator(".ov-window[opened] input").fill(text);
      await page.keyboard.press("Enter");
    };
    await logIn(client, "ann");
    await hurry(client);

    await step(t, "creates a group", async () => {
      await page.locator("#btn_PersonalContacts").click();
      await page.getByRole("button", { name: "Add group" }).click();
      await answer("Lunch <b>");
    });

    await step(t, "requires a number for a new contact", async () => {
      await choose("Lunch <b>", "Add contact");
      await answer("hanna");
      await page.locator(".ov-window").getByText("Please input").waitFor();
    });

    await step(t, "adds a contact after a reconnect", async () => {
      // The connection is already dead. She is added after the reconnect, without an error.
      server.lose(CMD.cs_add_new_contact);
      server.lose(CMD.cs_ping2, 9);
      const asked = server.lose(CMD.cs_get_contacts_list);
      await answer(`${server.uin("hanna")} Hanna`);
      await asked;
      await page.locator("#btn_CommonContacts").click();
      await reconnect(client, () => {
        server.cut();
        server.faults.clear();
      });
      await page.locator("#btn_PersonalContacts").click();
      await row(page, "Hanna Weber").waitFor();
      assert.equal(await page.getByRole("alert").count(), 0);
    });

    await step(t, "refuses a number that belongs to no user", async () => {
      await choose("Lunch <b>", "Add contact");
      await answer("987654");
      await page.getByRole("alert").getByText("There is no user with the number 987654").waitFor();
    });

    await step(t, "renames a group after a refusal", async () => {
      server.refuse(CMD.cs_rename_contacts_group, 279);
      for (const isRefused of [true, false]) {
        await choose("Lunch <b>", "Rename");
        await answer("Tea");
        if (isRefused) await errorCard(client).waitFor();
        // The next keystroke goes to the list, not to the refusal or a dialog.
        await page.locator("#treePersonalContacts:focus").waitFor();
      }
      await row(page, "Tea").waitFor();
    });

    await step(t, "keeps an unread refusal after a reconnect", async () => {
      await reconnect(client, () => server.cut("ann"));
      server.push("ann", CMD.sc_error, { ErrNum: 279 });
      await errorCard(client).getByText("(2)").waitFor();
    });

    await step(t, "folds a group", async () => {
      await row(page, "Tea").dblclick();
      await row(page, "Hanna Weber").waitFor({ state: "hidden" });
    });

    await step(t, "deletes a group", async () => {
      await choose("Next door", "Delete");
      await page.getByRole("button", { name: "Delete" }).click();
      await row(page, "Next door").waitFor({ state: "hidden" });
    });

    await page.locator("#pinPersonalContacts").click();
    await stored(client, "MAIN_OPTIONS", '"pinTool":"PersonalContacts"');
  }
  await using client = await startClient({ home });
  await logIn(client, "ann");
  await row(client.page, "Tea").waitFor();
  assert.equal(await rows(client.page).count(), 1);
});
