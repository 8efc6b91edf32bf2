import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { addConference } from "../../demo/conferences.ts";
import { startServer } from "../../demo/server.ts";
import { startClient } from "./fixtures/client.ts";
import { withDevices } from "./fixtures/media.ts";
import { hurry, logIn, reconnect } from "./fixtures/session.ts";
import { ANN, attach, BORIS, messages, OLENA, open } from "./fixtures/talk.ts";

test("records a voice message while the user reads on, and plays it", async () => {
  await using server = await startServer();
  server.say("boris", "ann", "Hello!");
  server.say("olena", "ann", "Hello!");
  await using ann = await startClient({ server, env: withDevices });
  await logIn(ann, "ann");
  const copies = join(ann.home, "voice");
  await ann.page.evaluate((folder) => {
    ovConst.ClientSettings.AudioMsgSavePath = folder;
  }, copies);

  await open(ann, OLENA);
  await attach(ann, "Voice message");
  const box = ann.page.locator("#voiceMessage");
  await box.getByText("Start recording").click();
  await open(ann, BORIS);
  await box.getByText(/:(?!00|01)\d\d \//).waitFor();
  await box.getByText("Stop recording").click();
  await box.getByText(`To: ${BORIS}`).waitFor();
  await box.getByText("Send", { exact: true }).click();
  const sent = messages(ann).last().locator("audio");
  const hash = await sent.getAttribute("hash");

  await using boris = await startClient({ server });
  await logIn(boris, "boris");
  await open(boris, ANN);
  const received = messages(boris).last().locator(".ovPlayer");
  // A narrow window cuts off none of its buttons.
  for (let width = 640; width <= 1000; width += 20) {
    await boris.page.setViewportSize({ width, height: 600 });
    assert.ok(await received.evaluate((player) => player.scrollWidth <= player.clientWidth), `${width} pixels`);
  }
  server.disturb("files", { status: 500 });
  await received.locator(".ovPlayer__play").click();
  await boris.page.waitForFunction(() => document.querySelector("audio")?.error);
  await received.locator(".ovPlayer__play").dblclick();
  await boris.page.waitForFunction(() => (document.querySelector("audio")?.currentTime ?? 0) > 0.5);
  const length = await received.locator("audio").evaluate((media: HTMLAudioElement) => media.duration);
  assert.ok(length > 2 && length < 60, `${length} seconds`);
  // A voice message drawn with the server's other address can still be played.
  await received.locator(".fa-play").waitFor();
  await hurry(boris);
  await boris.page.evaluate(() => void Object.assign(ovConst.ServerInfo, { AltHost: "127.0.0.2" }));
  await reconnect(boris, () => server.cut("boris"));
  await received.locator("audio").evaluate((media: HTMLAudioElement) => {
    media.src = media.src.replace("127.0.0.1", "127.0.0.2");
  });
  await received.locator(".ovPlayer__play").click();
  await boris.page.waitForFunction(() => (document.querySelector("audio")?.currentTime ?? 0) > 0.5);

  const [copy = ""] = readdirSync(copies);
  const kept = readFileSync(join(copies, copy));
  assert.equal(createHash("sha1").update(kept).digest("hex"), hash);

  // An unsent recording is kept when the user leaves the dialog.
  await attach(ann, "Voice message");
  await box.getByText("Start recording").click();
  await box.getByText(/:(?!00)\d\d \//).waitFor();
  const left = ann.page.waitForEvent("load");
  await ann.page.keyboard.press("Alt+A");
  await left;
  await logIn(ann, "ann");
  await open(ann, BORIS);
  await ann.page.getByRole("button", { name: "Try again" }).click();
  await messages(ann).locator("audio").nth(1).waitFor({ state: "attached" });
});

test("sends a recording to nobody else if its conference is closed", async () => {
  await using server = await startServer();
  server.say("boris", "ann", "Hello!");
  const { id: UID } = addConference(server.hub.store, { name: "Team", owner: server.uin("ann"), members: [] });
  await using ann = await startClient({ server, env: withDevices });
  await logIn(ann, "ann");
  await open(ann, "Team");
  await attach(ann, "Voice message");
  const box = ann.page.locator("#voiceMessage");
  await box.getByText("Start recording").click();
  await box.getByText("Stop recording").waitFor();
  // The user has been speaking for a minute.
  await ann.page.evaluate(() => {
    const now = performance.now.bind(performance);
    performance.now = () => now() + 60_000;
  });
  server.push("ann", CMD.sc_kill_txt_ch, { UID });
  await ann.page.getByText('The conference "Team" was closed').waitFor();
  // The end of the session stops the recording behind the error, and the user gets it back at the next login.
  server.push("ann", CMD.sc_error, { ErrNum: 15, Params: ["1"] });
  await box.getByText("Open a dialogue to send it").waitFor();
  await ann.page.evaluate(() => ovComponents.root.$broadcast("keepRecording")); // resolves when it is on disk
  const left = ann.page.waitForEvent("load");
  await ann.page.getByRole("alertdialog").getByRole("button", { name: "Close" }).click();
  await left;
  await logIn(ann, "ann");
  await open(ann, BORIS);
  await ann.page.getByRole("button", { name: "Try again" }).waitFor();
});
