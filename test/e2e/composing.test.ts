import assert from "node:assert/strict";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer } from "../../demo/server.ts";
import { startClient } from "./fixtures/client.ts";
import { logIn } from "./fixtures/session.ts";
import { step } from "./fixtures/step.ts";
import { ANN, attach, BORIS, choose, errorCard, holds, input, message, open, write } from "./fixtures/talk.ts";

test("inserts phrases, emoji and code at the caret", async (t) => {
  await using server = await startServer();
  server.say("boris", "ann", "Hello!");
  server.say("ann", "boris", "Слово");
  await using ann = await startClient({ server });
  await logIn(ann, "ann");
  await open(ann, BORIS);
  const { keyboard } = ann.page;

  await step(t, "stores phrases although the server refuses them at first", async () => {
    server.lose(CMD.cs_get_msgtemplates);
    await attach(ann, "Quick message", "Edit phrases");
    const phrase = ann.page.locator("#quickPhrases input[name='2']");
    await phrase.fill("a <b> & c");
    server.refuse(CMD.cs_update_msgtemplates, 5);
    await phrase.press("Enter");
    await errorCard(ann).waitFor();
    await ann.page.locator("#quickPhrases").getByText("On the server:").waitFor();
    const stored = Promise.withResolvers<void>();
    server.delay(CMD.cs_get_msgtemplates, () => stored.promise);
    await phrase.press("Enter");
    // A message that the user begins too early doesn't become part of the phrase.
    await keyboard.type("Hello");
    stored.resolve();
    await phrase.waitFor({ state: "detached" });
    // Text typed while a window closes disables the input until Tab is pressed.
    await keyboard.press("Tab");
  });

  await step(t, "inserts phrases and emoji at the caret", async () => {
    await input(ann).fill("So , right?");
    for (let steps = 0; steps < 8; steps++) await keyboard.press("ArrowLeft");
    await keyboard.press("Alt+1"); // an empty one
    await keyboard.press("Alt+2");
    await ann.page.locator("#smileysButton").click();
    await ann.page.locator("#smilesWindow [value='😃']").click();
    await holds(ann, "So a <b> & c😃, right?");
    await keyboard.press("Enter");
    await ann.page.locator("#smilesWindow").waitFor({ state: "detached" });
  });

  await step(t, "returns the keyboard to the input when a menu is closed", async () => {
    // After closing the menu, keystrokes go to the message again, also a space.
    const entry = ann.page.getByRole("menuitem", { name: "Code" });
    await ann.page.locator("#clipPopupButton").click();
    await entry.waitFor();
    await keyboard.press("Escape");
    await entry.waitFor({ state: "detached" });
    await keyboard.type(" so");
    await holds(ann, " so");
  });

  await step(t, "undoes a conversion to the other keyboard layout", async () => {
    // The text wasn't typed since the dialog was opened, like that of a stored draft.
    await choose(ann, message(ann, "Слово"), "Modify message");
    await holds(ann, "Слово");
    await keyboard.press("F8");
    await holds(ann, "Ckjdj");
    await keyboard.press("Control+z");
    await write(ann, "!");
    await message(ann, "Слово!").waitFor();
  });

  await step(t, "undoes changes of the draft after an edit, but none of the edit", async () => {
    for (const draft of [" so", " ", ""]) {
      await choose(ann, message(ann, "Слово!"), "Modify message");
      for (const key of ["Control+a", "Delete", "Escape"]) await keyboard.press(key);
      await holds(ann, draft);
      await keyboard.press("Control+z");
    }
    await holds(ann, "");
    // What was deleted in the edit isn't part of the same step.
    await keyboard.type("so");
    await choose(ann, message(ann, "Слово!"), "Modify message");
    for (const key of ["Control+a", "Delete", "Escape", "Home", "Delete", "Control+z"]) await keyboard.press(key);
    await holds(ann, "so");
    await keyboard.press("Control+z");
    await holds(ann, "");
  });

  await step(t, "sends a very long line without blocking the window", async () => {
    await ann.page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
    await ann.page.evaluate((text) => navigator.clipboard.writeText(text), "слово ".repeat(50_000));
    // The menu of the field leaves the key to it.
    await input(ann).click({ button: "right" });
    await ann.page.locator("orvane-box .menu").waitFor();
    await keyboard.press("Control+v");
    await keyboard.press("Enter");
    await message(ann, "слово слово").waitFor();
  });

  await step(t, "closes with Esc what was opened during an edit, then the edit", async () => {
    await choose(ann, message(ann, "right?"), "Modify message");
    await ann.page.locator("#smileysButton").click();
    await ann.page.locator("#smilesWindow [value='😃']").first().click();
    await keyboard.press("Escape");
    await ann.page.locator("#smilesWindow").waitFor({ state: "detached" });
    await ann.page.locator("#btn_MainMenu").click();
    await ann.page.locator(".ov-main-menu").waitFor();
    await keyboard.press("Escape");
    await ann.page.locator(".ov-main-menu").waitFor({ state: "hidden" });
    await keyboard.press("Control+f");
    await ann.page.locator("#searchChatTextChatFrame input:focus").waitFor();
    // People read on beside the bar.
    await message(ann, "right?").click();
    await keyboard.press("Escape");
    await ann.page.locator("#searchChatTextChatFrame").waitFor({ state: "detached" });
    await holds(ann, "So a <b> & c😃, right?😃");
    await keyboard.press("Escape");
    await holds(ann, "");
  });

  await step(t, "copies text with its emoji, but without colours", async () => {
    await ann.page.evaluate(() => document.body.classList.add("dark"));
    const text = message(ann, "right?").locator(".messageText");
    await text.click({ clickCount: 3 });
    // Opening the menu keeps the selection.
    await text.click({ button: "right" });
    await ann.page.getByRole("menuitem").first().waitFor();
    await keyboard.press("Control+c");
    await keyboard.press("Escape");
    const copied = await ann.page.evaluate(async () => {
      const [item] = await navigator.clipboard.read();
      return [...(item?.types ?? []), (await navigator.clipboard.readText()).trim()];
    });
    assert.deepEqual(copied, ["text/plain", "So a <b> & c😃, right?"]);
  });

  const code = "  if (a) {\n  b();\n\n}";
  await step(t, "keeps unsent code when the window is closed", async () => {
    await attach(ann, "Code");
    const area = ann.page.getByRole("textbox", { name: "Code" });
    const paste = (code: string) =>
      area.evaluate((area, code) => {
        area.focus();
        const clipboardData = new DataTransfer();
        clipboardData.setData("text/plain", code);
        area.dispatchEvent(new ClipboardEvent("paste", { clipboardData, cancelable: true }));
      }, code);
    // Pasting a whole file is quick, and can be undone in one step.
    const began = performance.now();
    await paste("  a < b;\n".repeat(5000));
    assert.equal((await area.inputValue()).length, 35_000);
    await keyboard.press("Control+z");
    assert.ok(performance.now() - began < 20_000);
    await paste("      if (a) {\r\n      b();\r\n \r\n    }");
    // Unsent code is still in the window.
    await keyboard.press("Escape");
    await area.waitFor({ state: "detached" });
    await attach(ann, "Code");
    assert.equal(await area.inputValue(), code);
    await ann.page.locator("#codeSnippet").getByRole("button", { name: "Send" }).click();
  });

  await step(t, "shows the code as it was written", async () => {
    await using boris = await startClient({ server });
    await logIn(boris, "boris");
    await open(boris, ANN);
    assert.equal(await message(boris, "if (a)").locator("pre").innerText(), code);
  });

  await using phone = await startClient({ server });
  await logIn(phone, "ann");
  await open(phone, BORIS);

  await step(t, "inserts a phrase that was stored on another device", async () => {
    await input(phone).press("Alt+2");
    await holds(phone, "a <b> & c");
  });

  await step(t, "keeps phrases that were changed on two devices", async () => {
    for (const [client, number] of [[ann, 3] as const, [phone, 4] as const]) {
      await attach(client, "Quick message", "Edit phrases");
      const field = client.page.locator(`#quickPhrases input[name='${number}']`);
      await field.fill(`phrase ${number}`);
      const hasHeard = () =>
        document.querySelector<HTMLInputElement>("#quickPhrases input[name='3']")?.value === "phrase 3";
      await client.page.waitForFunction(hasHeard);
      await field.press("Enter");
      await field.waitFor({ state: "detached" });
    }
    await input(phone).fill("");
    await input(phone).press("Alt+3");
    await holds(phone, "phrase 3");
  });
});
