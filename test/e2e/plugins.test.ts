import assert from "node:assert/strict";
import { cpSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { startServer } from "../../demo/server.ts";
import { packPlugin } from "../../scripts/packPlugin.ts";
import { type Client, homeFolder, startClient, startHost } from "./fixtures/client.ts";
import { logIn } from "./fixtures/session.ts";
import { BORIS, holds, message, card as newsCard, OLENA, open, write } from "./fixtures/talk.ts";

const samples = join(import.meta.dirname, "../../plugins");

async function showManager({ page }: Client): Promise<void> {
  await page.locator("#btn_MainMenu").click();
  await page.getByRole("button", { name: "Plugins" }).click();
}
const leaveManager = ({ page }: Client) => page.locator("#btn_MainMenu").click();
const card = ({ page }: Client, id: string) => page.locator(`#plugin-${id}`);

async function install(client: Client, folder: string): Promise<void> {
  const path = packPlugin(folder, join(client.home, "plugin.zip"));
  client.order("dialog", { canceled: false, filePaths: [path] });
  await client.page.locator("#installPlugin").click();
}

test("installs, runs, updates, breaks and removes the sample plugins", async (t) => {
  const home = homeFolder(t);
  await using server = await startServer();
  server.say("boris", "ann", "Is the VPN up?");
  server.say("olena", "ann", "My VPN is down");
  await using ann = await startClient({ server, home });
  const { page } = ann;
  await logIn(ann, "ann");
  await open(ann, OLENA);
  await message(ann, "is down").waitFor();
  await open(ann, BORIS);
  await showManager(ann);
  await page.getByText("No plugins installed").waitFor();
  for (const id of ["answers", "glossary"]) {
    await install(ann, join(samples, id));
    await card(ann, id).getByText("Disabled").waitFor();
    await card(ann, id).getByLabel("Enable").check();
    await card(ann, id).getByText("Active").waitFor();
  }
  // The second report replaces the first one. The hot keys below still work.
  for (const id of ["answers", "glossary"]) {
    await card(ann, id).getByRole("button", { name: "Diagnostics" }).dispatchEvent("click");
  }
  await page.waitForFunction(
    () =>
      document.querySelectorAll(".ov-plugin-report").length === 1 &&
      document.activeElement?.closest("#pluginDiagWindow")?.textContent.includes("glossary"),
  );
  await page.keyboard.press("Escape");
  // A late report doesn't take the keyboard from a user who is writing in another window by then.
  await card(ann, "glossary").getByRole("button", { name: "Settings" }).click();
  await page.locator("#pluginSlot-glossary-settings textarea").click();
  await card(ann, "answers").getByRole("button", { name: "Diagnostics" }).dispatchEvent("click");
  await newsCard(ann, "Diagnostics: answers").click();
  for (const field of [".ov-plugin-report", "#pluginSlot-glossary-settings textarea"]) {
    await page.locator(`${field}:focus`).waitFor();
    await page.keyboard.press("Escape");
  }

  await leaveManager(ann);
  await page.getByRole("button", { name: "Ready answers" }).click();
  // What the user writes goes on in this window after the plugin has replaced its fields, and after a look at another
  // program.
  const newAnswer = page.getByPlaceholder("A new answer");
  await newAnswer.click();
  await page.getByRole("button", { name: "Remove" }).last().click();
  await newAnswer.evaluate((field) => field.replaceWith(field.cloneNode()));
  await page.evaluate(() => ovComponents.root.$broadcast("on_mainWindowFocused"));
  await page.keyboard.type("On my way");
  assert.equal(await newAnswer.inputValue(), "On my way");
  await page.getByText("Thank you, I will look into it today.").dblclick();
  await holds(ann, "Thank you, I will look into it today.");
  await page.keyboard.press("Control+z");
  await holds(ann, "");
  await page.keyboard.press("Control+y");
  await holds(ann, "Thank you, I will look into it today.");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Escape");
  await page.locator("#pluginSlot-answers-answers").waitFor({ state: "detached" });

  await page.getByRole("button", { name: "Glossary" }).click();
  const screen = page.locator("#pluginSlot-glossary-settings");
  await screen.locator("textarea").fill("VPN = access from outside");
  await screen.getByRole("button", { name: "Save" }).click();
  await screen.getByText("Saved").waitFor();
  // The user goes on with the list. The message behind the window gets none of it.
  for (const key of ["Enter", "Control+Home", "Control+End"]) await page.keyboard.press(key);
  await page.keyboard.type("LAN = office network");
  const list = "VPN = access from outside\nLAN = office network";
  assert.equal(await screen.locator("textarea").inputValue(), list);
  // After a click beside a window, what the user types isn't for the one behind it: here it may be a password.
  await page.getByRole("button", { name: "QRCode" }).click();
  await page.getByLabel("Your password").waitFor();
  await page.mouse.click(5, 5);
  await page.keyboard.type("secret");
  assert.equal(await screen.locator("textarea").inputValue(), list);
  await page.getByRole("button", { name: "Cancel" }).click();
  const note = page.locator(".ov-plugin-msg-note");
  await message(ann, "Is the VPN up?").locator(note).getByText("VPN: access from outside").waitFor();
  await page.keyboard.press("Escape");
  await write(ann, "The VPN is slow");
  await message(ann, "is slow").locator(note).waitFor();
  // Its notes are removed with it, and shown again in each dialog that is opened.
  await showManager(ann);
  await card(ann, "glossary").getByLabel("Enable").uncheck();
  await note.first().waitFor({ state: "detached" });
  await card(ann, "glossary").getByLabel("Enable").check();
  await leaveManager(ann);
  await message(ann, "is slow").locator(note).waitFor();
  await open(ann, OLENA);
  await message(ann, "is down").locator(note).waitFor();

  // The next version is faulty.
  const folder = join(home, "glossary");
  cpSync(join(samples, "glossary"), folder, { recursive: true });
  const manifest = readFileSync(join(folder, "manifest.json"), "utf8");
  writeFileSync(join(folder, "manifest.json"), manifest.replace("1.0.0", "1.1.0"));
  writeFileSync(join(folder, "background.js"), `throw new Error("no dictionary");`);
  await showManager(ann);
  await install(ann, folder);
  await card(ann, "glossary").getByText("1.1.0").waitFor();
  await note.first().waitFor({ state: "detached" });
  await card(ann, "glossary").getByRole("button", { name: "Check" }).click();
  await card(ann, "glossary").getByText("exit 1 · Error: no dictionary").waitFor();

  await card(ann, "glossary").getByRole("button", { name: "Remove" }).click();
  await page.locator("vaadin-confirm-dialog").getByRole("button", { name: "Remove" }).click();
  await card(ann, "glossary").waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Glossary" }).waitFor({ state: "detached" });
  await leaveManager(ann);
  await write(ann, "still here");
  await message(ann, "still here").locator(".messageSend, .messageGot").waitFor();
});

test("runs the first plugin of the manual as written", async (t) => {
  const folder = join(homeFolder(t), "hello");
  mkdirSync(folder);
  const manual = readFileSync(join(samples, "README.md"), "utf8");
  for (const [, name = "", text = ""] of manual.matchAll(/^`(\S+)`:\n\n```\w+\n(.*?)```/gms)) {
    writeFileSync(join(folder, name), text);
  }
  await using server = await startServer();
  server.say("boris", "ann", "Hi");
  await using ann = await startClient({ server });
  await logIn(ann, "ann");
  await open(ann, BORIS);
  await showManager(ann);
  await install(ann, folder);
  await card(ann, "hello").getByLabel("Enable").check();
  await card(ann, "hello").getByText("Active").waitFor();
  await leaveManager(ann);
  await ann.page.getByRole("button", { name: "Say hello" }).click();
  await ann.page.getByRole("button", { name: "Hello!" }).click();
  await holds(ann, "Hello!");
});

test("starts without plugins if their list is damaged", async (t) => {
  const home = homeFolder(t);
  await using server = await startServer();
  const list = join(home, "Orvane/plugins.json");
  mkdirSync(join(home, "Orvane"));
  writeFileSync(list, '{"plugins":');
  await using ann = await startClient({ server, home });
  await logIn(ann, "ann");
  await ann.page.locator(".ov-welcome").waitFor();
  await showManager(ann);
  await ann.page.getByText("invalid plugin registry").waitFor();
  await using second = await startHost({ home });
  assert.equal(await second.exited, 0);
  assert.equal(readFileSync(list, "utf8"), '{"plugins":');
});
