import assert from "node:assert/strict";
import { existsSync, mkdirSync, rmdirSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import AdmZip from "adm-zip";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer } from "../../demo/server.ts";
import type { UpdatePackage } from "../../demo/webService.ts";
import { homeFolder, startClient, startHost } from "./fixtures/client.ts";
import { enter, hurry, loggedIn, logIn } from "./fixtures/session.ts";
import { holds, message, OLENA, open, write } from "./fixtures/talk.ts";

test("offers a newer client, and downloads it on request", async () => {
  await using server = await startServer({
    updates: { "updatelinux.zip": { version: "2999.1.1", archive: Buffer.from("a package") } },
  });
  await using client = await startClient({ server });
  const { page } = client;
  await logIn(client, "ann");
  await page.evaluate(() => ovComponents.root.$broadcast("checkUpdate"));
  const update = async () => {
    await page.locator("#updateBtnWrapper").click();
    await page.getByRole("alertdialog").getByRole("button", { name: "Update" }).click();
  };
  const archive = join(client.profile, "updates/updatelinux.zip");
  mkdirSync(archive, { recursive: true });
  await update();
  await page.getByRole("alert").filter({ hasText: "Download file error: EISDIR" }).waitFor();
  rmdirSync(archive);
  await update();
  const { args } = await client.called("app.relaunch");
  assert.ok((args[0] as { args: string[] }).args.includes(CMD.updateConsoleCMD));
  assert.ok(existsSync(archive));
});

test("returns to the login if an update is declined or fails", async () => {
  const update: UpdatePackage = { version: "2999.1.1", required: true, archive: Buffer.from("a package") };
  await using server = await startServer({ updates: { "updatelinux.zip": update } });
  await using client = await startClient({ server });
  const { page } = client;
  mkdirSync(join(client.profile, "updates/updatelinux.zip"), { recursive: true });
  const question = page.getByRole("alertdialog").filter({ hasText: `127.0.0.1: ${server.port}` });
  await enter(client, "ann");
  await question.getByRole("button", { name: "Cancel" }).click();
  await enter(client, "ann");
  await question.getByRole("button", { name: "Update" }).click();
  // The text is also there for screen readers, a little later.
  await page.getByRole("alertdialog").getByText("Download file error: EISDIR").waitFor();
  await page.getByRole("button", { name: "Close" }).click();
  delete update.archive;
  await enter(client, "ann");
  await page.getByText("versions are incompatible").waitFor();
  await page.getByRole("button", { name: "Close" }).click();
  await page.locator("#passwordField input").waitFor();
});

test("shows nothing of the last user after a declined or failed update", async () => {
  const updates = { "updatelinux.zip": { version: "1.1.1", required: true as const } };
  await using server = await startServer({ updates });
  for (const name of ["ann", "boris"]) server.say("olena", name, `For ${name}`);
  await using client = await startClient({ server });
  const { page } = client;
  const isAway = (expected: boolean) => {
    const { visible, minimize } = ovConst.mainWindowSate;
    return (!visible || minimize) === expected;
  };
  // After "Update", only a user who is still writing is asked again.
  for (const answer of ["Update", "Cancel"]) {
    await logIn(client, "ann");
    await open(client, OLENA);
    await page.keyboard.type("A draft, ");
    await hurry(client);
    if (answer === "Update") {
      await page.keyboard.press("Alt+KeyX");
      await page.getByText("Exit from chat?").waitFor();
    }
    // Hidden or minimised, the window would look as if the user were online.
    await client.command(CMD.ce_set_window_state, { visible: answer === "Update", minimize: true, focus: false });
    await page.waitForFunction(isAway, true);
    updates["updatelinux.zip"].version = "2999.1.1";
    server.cut("ann");
    await page.waitForFunction(isAway, false);
    const question = page.getByRole("alertdialog").filter({ hasText: "Download update and restart" });
    if (answer === "Update") {
      // The open question comes first.
      await page.getByRole("button", { name: "No", exact: true }).click();
    } else {
      // A user who is still writing neither answers the question nor loses a word.
      await question.waitFor();
      await write(client, "to finish");
      await holds(client, "A draft, A draft, to finish\n");
    }
    await question.getByRole("button", { name: answer }).click();
    if (answer === "Update") await page.getByRole("button", { name: "Close", exact: true }).click();
    await page.locator("#passwordField input").waitFor();
    updates["updatelinux.zip"].version = "1.1.1";
    await logIn(client, "boris");
    await open(client, OLENA);
    await message(client, "For boris").waitFor();
    await holds(client, "");
    await page.keyboard.press("Alt+A");
    await page.locator("#passwordField input").waitFor();
  }
});

test("returns to the login if an update fails that has become required", async () => {
  const update: UpdatePackage = { version: "2999.1.1" };
  await using server = await startServer({ updates: { "updatelinux.zip": update } });
  await using client = await startClient({ server });
  const { page } = client;
  await logIn(client, "ann");
  await hurry(client);
  await page.evaluate(() => ovComponents.root.$broadcast("checkUpdate"));
  await page.locator("#updateBtnWrapper").click();
  const isRequired = () => !ovConst.SessionID && !ovComponents.root.restoreConnection;
  server.disturb("updates", { late: () => page.waitForFunction(isRequired) });
  await page.getByRole("alertdialog").getByRole("button", { name: "Update" }).click();
  await page.getByText("Downloading update").waitFor();
  update.required = true;
  server.cut("ann");
  await page.getByRole("button", { name: "Close", exact: true }).click();
  await page.locator("#passwordField input").waitFor();
});

test("logs in automatically after the update that the login required", async (t) => {
  const home = homeFolder(t);
  const updates = {
    "updatelinux.zip": { version: "2999.1.1", required: true as const, archive: Buffer.from("a package") },
  };
  await using server = await startServer({ updates });
  await using client = await startClient({ server, home });
  await client.page.getByRole("checkbox", { name: "Connect automatically" }).check();
  await enter(client, "ann");
  await client.page.getByRole("button", { name: "Update" }).click();
  await client.exited;
  updates["updatelinux.zip"].version = "1.1.1";
  await using updated = await startClient({ home });
  await loggedIn(updated);
  // There is no question for a server where an earlier version has logged in.
  await hurry(updated);
  updates["updatelinux.zip"].version = "2999.1.1";
  server.cut("ann");
  await updated.exited;
});

test("asks once before installing updates of a server that has only let the user in", async (t) => {
  const home = homeFolder(t);
  const updates = {
    "updatelinux.zip": { version: "1.1.1", required: true as const, archive: Buffer.from("a program") },
  };
  // Any computer in the network can answer the search for servers under any name.
  const name = `Main"\n\u202e\u2028Address: 10.0.0.1`;
  await using server = await startServer({ updates, name, discovery: true });
  const env = { NODE_OPTIONS: `--import=${import.meta.resolve("./fixtures/loopbackNetwork.ts")}` };
  await using client = await startClient({ env, home });
  const { page } = client;
  await page.locator("#loginSelectServerLogin.linkColor").waitFor();
  await logIn(client, "ann");
  await hurry(client);
  updates["updatelinux.zip"].version = "2999.1.1";
  server.cut("ann");
  const question = page.getByRole("alertdialog").filter({ hasText: "your organisation" });
  const lines = (await question.innerText()).split("\n");
  assert.ok(lines.includes(`Address: 127.0.0.1: ${server.port}`));
  assert.ok(lines.includes("It calls itself: Main Address: 10.0.0.1"));
  await question.getByRole("button", { name: "Update" }).click();
  await client.exited;

  updates["updatelinux.zip"].version = "1.1.1";
  await using updated = await startClient({ home });
  await logIn(updated, "ann");
  await hurry(updated);
  updates["updatelinux.zip"].version = "2999.1.1";
  server.cut("ann");
  await updated.exited;

  // Other servers have got the address, the first one without an ID.
  for (const id of ["", "another"]) {
    server.hub.store.run("UPDATE facts SET value = ? WHERE name = 'server id'", id);
    await using other = await startClient({ home });
    await enter(other, "ann");
    await other.page.getByRole("alertdialog").getByRole("button", { name: "Update" }).click();
    await other.exited;
  }
});

test("doesn't repeat an update that is no newer", async (t) => {
  const home = homeFolder(t);
  const program = "test/e2e/fixtures/installed.ts";
  const restart = async (args: string[]): Promise<string[]> => {
    await using host = await startHost({ home, program, args });
    // The first argument is the path of the program.
    return ((await host.called("app.relaunch")).args[0] as { args: string[] }).args.slice(1);
  };
  const archive = new AdmZip();
  archive.addFile("app/package.json", Buffer.from('{ "main": "main.js" }'));
  archive.addFile("app/main.js", Buffer.from(""));
  archive.writeZip(join(home, "Orvane/updates/updatelinux.zip"));
  mkdirSync(join(home, "program/Orvane/resources"), { recursive: true });
  // The test starts the same program again, as if it were the updated one.
  const second = await restart([CMD.updateConsoleCMD, "--mine"]);
  assert.ok(second.includes(CMD.afterCopyArg));
  assert.deepEqual(await restart(second), ["--mine", CMD.normalStart, CMD.notUpdated]);
  const older = second.map((argument) => argument.replace(/=.*/, "=2020.1.1"));
  assert.deepEqual(await restart(older), ["--mine", CMD.normalStart]);
});
