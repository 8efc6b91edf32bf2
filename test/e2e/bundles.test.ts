import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer } from "../../demo/server.ts";
import { homeFolder, startClient } from "./fixtures/client.ts";
import { contentOf } from "./fixtures/folders.ts";
import { hurry, logIn } from "./fixtures/session.ts";
import { ANN, attach, attachFiles, BORIS, open } from "./fixtures/talk.ts";

// Twice the usual limit: on a busy computer, this many files take four minutes.
test("sends and downloads a folder of 1,000 files despite lost requests", { timeout: 480_000 }, async (t) => {
  await using server = await startServer();
  const home = homeFolder(t);
  const sent = join(home, "sent/Photos");
  mkdirSync(join(sent, "summer"), { recursive: true });
  for (let n = 0; n < 1000; n++) writeFileSync(join(sent, n % 2 ? "summer" : "", `${n}.jpg`), `picture ${n}`.repeat(n));
  writeFileSync(join(sent, "film.mp4"), Buffer.alloc(25_000_000, "film"));
  server.say("boris", "ann", "Where are the photos?");
  await using ann = await startClient({ server });
  await using boris = await startClient({ server });
  await Promise.all([logIn(ann, "ann"), logIn(boris, "boris")]);
  await open(ann, BORIS);
  await open(boris, ANN);

  server.lose(CMD.cs_files_bundle_check);
  server.disturb("uploading", { answerLost: true }, 2);
  server.disturb("uploading", { brokenAfter: 10 }, 2);
  await attachFiles(ann, "Folder", sent);

  const message = boris.page.locator(".bundleFilesMessage");
  await message.getByText("2 folders, 1001 files").waitFor({ timeout: 300_000 });
  assert.equal(await message.locator(".bundleFilesFailed").count(), 0, "all files were sent");
  await message.getByRole("button", { name: "Photos" }).click();
  await message.getByRole("button", { name: "summer" }).click();
  await message.getByText("Show all (500)").click();
  await message.getByText("999.jpg").scrollIntoViewIfNeeded();

  /** Downloads the files of the message. Returns the folder. */
  async function download(name: string, times: number): Promise<string> {
    boris.order("dialog", { canceled: false, filePaths: [home] });
    await message.getByRole("button", { name }).click();
    const { args } = await boris.called("shell.openPath", times);
    return String(args[0]);
  }
  server.disturb("files", { brokenAfter: 10 }, 2);
  await hurry(boris);
  server.disturb("files", { late: async () => server.cut("boris") });
  const summer = await download("Download this folder", 1);
  assert.equal(summer, join(home, "summer"));
  const [asked] = (await boris.called("dialog.showOpenDialog")).args as [{ defaultPath: string; buttonLabel: string }];
  assert.ok(existsSync(asked.defaultPath), "a folder is offered");
  assert.equal(asked.buttonLabel, "Save");
  assert.deepEqual(contentOf(summer), contentOf(join(sent, "summer")));
  // Changed files are only replaced after a question.
  writeFileSync(join(summer, "1.jpg"), "mine");
  boris.order("dialog", { canceled: false, filePaths: [home] });
  boris.order("dialog", { response: 1 });
  await message.getByRole("button", { name: "Download this folder" }).click();
  await boris.called("dialog.showMessageBox");
  await message.locator(".bundleFilesCrumb").first().click();
  assert.deepEqual(contentOf(await download("Download all", 2)), contentOf(join(home, "sent")));
  await message.getByRole("button", { name: "Show in folder" }).waitFor();
  assert.equal(readFileSync(join(summer, "1.jpg"), "utf8"), "mine");
});

test("names the damaged file of a folder, and fetches it on a retry", async (t) => {
  await using server = await startServer();
  const home = homeFolder(t);
  const photos = join(home, "sent/Photos");
  mkdirSync(photos, { recursive: true });
  const names = ["lake", "hill", "road"];
  for (const name of names) writeFileSync(join(photos, name), name);
  server.say("boris", "ann", "Where are the photos?");
  await using ann = await startClient({ server });
  await logIn(ann, "ann");
  await open(ann, BORIS);
  // Although a page answers the uploads, the server has the files.
  server.disturb("uploading", { gatewayPage: "<html>OK</html>" }, names.length);
  server.delay(CMD.cs_is_file_exists, () => Promise.all(names.map((name) => server.addFile(name, Buffer.from(name)))));
  await attachFiles(ann, "Folder", photos);

  server.disturb("files", { brokenAfter: 1 });
  server.disturb("files", { status: 500 });
  ann.order("dialog", { canceled: false, filePaths: [home] });
  await ann.page.getByRole("button", { name: "Download all" }).click();
  const failed = ann.page.locator("#chatTransfers .ov-transfer", { hasText: /(lake|hill|road): Error 500/ });
  await failed.getByText("Photos", { exact: true }).waitFor();
  await ann.page.getByRole("button", { name: "Show in folder" }).click();
  const root = String((await ann.called("shell.openPath")).args[0]);
  assert.equal(readdirSync(join(root, "Photos")).length, 2);

  await failed.getByRole("button", { name: "Try again" }).click();
  await ann.page.getByText("File downloaded").waitFor();
  assert.deepEqual(contentOf(root), contentOf(join(home, "sent")));
  assert.equal(ann.calls.filter(({ call }) => call === "dialog.showOpenDialog").length, 1);
});

test("resends an interrupted folder with its current files, but no new ones", async (t) => {
  await using server = await startServer();
  const home = homeFolder(t);
  const plans = join(home, "Plans");
  const write = (name: string, text: string) => writeFileSync(join(plans, name), text);
  mkdirSync(plans);
  for (const name of ["roof", "wall", "door"]) write(name, name);
  server.say("boris", "ann", "Where are the plans?");
  {
    await using ann = await startClient({ server, home });
    await logIn(ann, "ann");
    await open(ann, BORIS);
    server.disturb("uploading", { late: 600_000 }, 3);
    // Electron's dialog returns only the folder, not its files.
    const devTools = await ann.page.context().newCDPSession(ann.page);
    await devTools.send("Emulation.setUserAgentOverride", { userAgent: "Electron" });
    ann.order("dialog", { canceled: false, filePaths: [plans] });
    await attach(ann, "Folder");
    // By then, all three requests are pending.
    await ann.page.locator("#chatTransfers").getByText("12 B / 12 B").waitFor();
  }
  write("roof", "a better roof");
  write("wages", "nobody's business");
  rmSync(join(plans, "door"));

  await using ann = await startClient({ home });
  await logIn(ann, "ann");
  await open(ann, BORIS);
  await ann.page.locator("#chatTransfers").getByText("Plans").waitFor();
  await ann.page.locator("#chatTransfers").getByRole("button", { name: "Try again" }).click();
  const message = ann.page.locator(".bundleFilesMessage");
  await message.getByText("1 folder, 2 files").waitFor();
  assert.equal(await message.locator(".bundleFilesFailed").count(), 0);
  await message.getByRole("button", { name: "Plans" }).click();
  await message.getByText("roof").waitFor();
  assert.equal(await message.getByText("wages").count(), 0);
  await ann.page.locator("#chatTransfers").waitFor({ state: "detached" });
});
