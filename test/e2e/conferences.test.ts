import assert from "node:assert/strict";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { broadcast } from "../../demo/broadcasts.ts";
import { addConference } from "../../demo/conferences.ts";
import { startServer } from "../../demo/server.ts";
import { until } from "../until.ts";
import { type Client, startClient } from "./fixtures/client.ts";
import { isFree, receives, unplug, watchConnections, withDevices } from "./fixtures/media.ts";
import { hurry, logIn } from "./fixtures/session.ts";
import { step } from "./fixtures/step.ts";
import { input, open, openBroadcast } from "./fixtures/talk.ts";

/** Starts clients for the members of a conference, each with a microphone and a camera. */
async function team(logins = ["ann", "boris", "olena"]) {
  const server = await startServer();
  const uins = logins.map((login) => server.uin(login));
  addConference(server.hub.store, { name: "Team", owner: uins[0] as number, members: uins });
  const start = () => startClient({ server, env: withDevices });
  const [ann, boris, olena] = await Promise.all([start(), start(), start()]);
  const all = [ann, boris, olena];
  await Promise.all(all.map((client, i) => logIn(client, logins[i] as string)));
  for (const client of all) {
    await watchConnections(client);
    await open(client, "Team");
  }
  const end = () => Promise.all([...all.map((client) => client.end()), server.close()]);
  return { server, ann, boris, olena, all, [Symbol.asyncDispose]: async () => void (await end()) };
}

async function begin({ page }: Client, kind: "Voice conference" | "Video conference" | "Webinar"): Promise<void> {
  await page.locator("#btnTopContextMenu").click();
  await page.getByRole("menuitem", { name: kind }).click();
  await page.locator("#leaveMediaConf").waitFor();
}

test("says what Enter does with a name, and sends an empty password by button", async () => {
  await using server = await startServer();
  addConference(server.hub.store, {
    name: "Vault",
    kind: CMD.confType.PASSWORD,
    owner: server.uin("boris"),
    members: [],
  });
  await using client = await startClient({ server });
  const { page } = client;
  await logIn(client, "ann");

  // Enter waits for the list. Otherwise, a password that is typed at once would become part of a new conference's name.
  const enterBeforeList = async (name: string) => {
    const listed = Promise.withResolvers<void>();
    server.delay(CMD.cs_get_channels_list, () => listed.promise);
    await page.locator("#channelManager").click();
    await page.locator("#conManagerFilterField").fill(name);
    await page.keyboard.press("Enter");
    return listed.resolve;
  };
  const list = await enterBeforeList("Vault");
  await page.keyboard.type("secret");
  list();
  await page.locator("vaadin-password-field input:focus").press("Escape");
  await page.locator("vaadin-password-field").waitFor({ state: "detached" });

  // It creates no conference before the user has seen that none has this name.
  (await enterBeforeList("vault"))();
  await page.getByText('Press Enter to create the conference "vault"').waitFor();
  await page.locator("#conManagerFilterField").fill("Vault");
  await page.getByText('Press Enter to open the conference "Vault"').waitFor();
  await page.keyboard.press("Enter");
  await page.locator("vaadin-password-field input:focus").press("Enter");
  await page.locator("vaadin-password-field[invalid]").waitFor();
  await page.getByRole("dialog", { name: "Vault" }).getByRole("button", { name: "Enter" }).click();
  await page.locator("#displayNameChatFrame").getByText("Vault").waitFor();
});

test("connects three people, and continues when one leaves and returns", async (t) => {
  await using people = await team();
  const { server, ann, boris, olena, all } = people;
  await boris.page.setViewportSize({ width: 1600, height: 900 });
  const speaksInto = (name: string) =>
    boris.page.waitForFunction((name) => connections.at(-1)?.getSenders()[0]?.track?.label === name, name);

  await step(t, "shows members themselves as others see them", async () => {
    await ann.page.locator("#ownHead").click();
    await ann.page.getByRole("menuitem", { name: "Away" }).click();
    for (const { page } of all) await page.locator("#ConfUserList .statusAway").waitFor();
  });

  await step(t, "connects three people", async () => {
    await begin(ann, "Voice conference");
    await boris.page.locator("#joinMediaConf").click();
    await olena.page.locator("#joinMediaConf").click();
    // The leave button appears under the second click of a double click.
    await olena.page.locator("#leaveMediaConf").dispatchEvent("click", { detail: 2 });
    await Promise.all(all.map((client) => receives(client, "audio", 2)));
  });

  await step(t, "keeps the controls visible in a smaller window", async () => {
    await boris.page.setViewportSize({ width: 700, height: 500 });
    await boris.page.locator(".ov-call-devices").first().click();
    await boris.page.getByRole("menuitem", { name: "Fake Audio Input 2" }).click();
    await speaksInto("Fake Audio Input 2");
    await boris.page.locator("#cancelCall").click();
    await boris.page.setViewportSize({ width: 1600, height: 900 });
    await isFree(boris);
    await receives(ann, "audio", 1);
  });

  await step(t, "ignores the second click on the leave button", async () => {
    // The join button appears in the same position.
    const leave = await olena.page.locator("#leaveMediaConf").boundingBox();
    const devTools = await olena.page.context().newCDPSession(olena.page);
    const busy = olena.page.evaluate(() => {
      for (const begin = performance.now(); performance.now() - begin < 500; );
    });
    const presses = (["mousePressed", "mouseReleased", "mousePressed", "mouseReleased"] as const).map((type) => {
      const place = { x: leave!.x + leave!.width / 2, y: leave!.y + leave!.height / 2 };
      return devTools.send("Input.dispatchMouseEvent", { type, ...place, button: "left", clickCount: 1 });
    });
    await Promise.all([busy, ...presses]);
    // Boris returns with the same microphone, and is in the list of participants.
    await boris.page.locator("#joinMediaConf").click();
    await speaksInto("Fake Audio Input 2");
    await boris.page.locator(`#mediaMember-${server.uin("boris")}`).waitFor();
    assert.equal(await olena.page.locator("#leaveMediaConf").count(), 0);
  });

  await step(t, "adds no row under a moving mouse", async () => {
    const isSeen = await boris.page.evaluate(async () => {
      const { root } = ovComponents;
      dispatchEvent(new PointerEvent("pointermove"));
      const who = { UID: Number(root.GetChatID()), UIN: 99, CID: "", Audio: true, Video: false, Creator: false };
      root.$broadcast("media_conf_user_joined", [who]);
      await new Promise(requestAnimationFrame);
      return document.querySelector("#mediaMember-99") !== null;
    });
    assert.ok(!isSeen);
    await boris.page.locator("#mediaMember-99").waitFor();
  });

  await step(t, "ends for all members", async () => {
    await ann.page.locator("#closeMediaConf").click();
    await Promise.all(all.map(isFree));
    await olena.page.locator("#mediaConfBar").waitFor({ state: "detached" });
    assert.equal(await olena.page.locator("#joinMediaConf").count(), 0);
  });
});

test("allows a return after a lost connection, but no second device", async () => {
  await using people = await team(["ann", "boris", "boris"]);
  const { server, ann, boris, olena: second } = people;
  // Checks the participants fifty times as often.
  await boris.page.evaluate(() => {
    const { setInterval } = globalThis;
    const sooner = (run: () => void, pause: number) => setInterval(run, pause / 50);
    Object.assign(globalThis, { setInterval: sooner });
  });
  await begin(ann, "Voice conference");
  await boris.page.locator("#joinMediaConf").click();
  await receives(ann, "audio");
  await second.page.locator("#joinMediaConf").click();
  await second.page.getByText("already connected to this conference from another device").waitFor();

  // The tool beside the conversation stays open while the user types.
  await input(ann).fill("Is anybody there?");
  server.cut("ann");
  await isFree(ann);
  await ann.page.locator(`#mediaMember-${server.uin("ann")}`).waitFor({ state: "detached" });
  await ann.page.locator("#joinMediaConf").click();
  await Promise.all([receives(ann, "audio"), receives(boris, "audio")]);
  assert.equal(await second.page.locator("#cPanel").count(), 0);
  // If the list of participants is missing, the newer connection replaces the earlier one.
  void server.lose(CMD.cs_get_media_conf_user_list);
  await second.page.locator("#joinMediaConf").click();
  await isFree(boris);
  await Promise.all([receives(ann, "audio"), receives(second, "audio")]);

  // Members who haven't joined see the participants, too.
  await boris.page.evaluate(() => void ovComponents.root.$broadcast("toggleTool", ["MediaConfUsers"]));
  const member = boris.page.locator(`#mediaMember-${server.uin("boris")}`);
  await member.waitFor();
  await second.page.locator("#leaveMediaConf").click();
  await member.waitFor({ state: "detached" });
});

test("restores a broken media connection, with the microphone still off", async () => {
  await using people = await team();
  const { server, ann, boris } = people;
  await boris.page.evaluate(() => Object.assign(ovConst.ClientSettings, { IceTransportPolicy: "relay" }));
  await begin(ann, "Voice conference");
  await boris.page.locator("#joinMediaConf").click();
  await Promise.all([receives(ann, "audio"), receives(boris, "audio")]);

  await boris.page.locator("#muteCall").click();
  const place = () => boris.page.locator("#cancelCall").boundingBox();
  const before = await place();
  server.relay.isCut = true;
  await boris.page.getByText("Connection lost. Reconnecting").waitFor();
  assert.deepEqual(await place(), before);
  await boris.page.waitForFunction(() => connections.length === 2);
  server.relay.isCut = false;
  await receives(boris, "audio");
  const isHeard = () => boris.page.evaluate(() => connections.at(-1)?.getSenders()[0]?.track?.enabled);
  assert.equal(await isHeard(), false);
  await boris.page.locator(`#mediaMember-${server.uin("boris")} .fa-microphone-slash`).waitFor();
  await boris.page.locator("#muteCall.active").click();
  await receives(ann, "audio");

  // Without a microphone the member is shown as muted, and a click doesn't change that.
  const plugIn = await unplug(boris);
  await boris.page.locator("#muteCall.active").click();
  const mark = ann.page.locator(`#mediaMember-${server.uin("boris")} .fa-microphone-slash`);
  await mark.waitFor();
  await boris.page.locator("#muteCall.active").waitFor();
  await plugIn();
  await receives(ann, "audio");
  await mark.waitFor({ state: "detached" });
});

test("sends a large picture only while a member enlarges it", async (t) => {
  await using people = await team();
  const { server, ann, boris } = people;
  await begin(ann, "Video conference");
  await boris.page.locator("#joinMediaConf").click();
  await Promise.all([receives(ann, "video"), receives(boris, "video")]);

  const UIN = server.uin("boris");
  const tile = ann.page.locator(`.ov-video-tile[data-uin="${UIN}"]`);
  const about = { UID: await ann.page.evaluate(() => ovComponents.root.GetChatID()), UIN };

  await step(t, "ignores the late end of an earlier connection", async () => {
    // The server only now notices that the earlier connection is dead.
    server.push("ann", CMD.sc_media_conf_leave, { ...about, CID: "before" });
    for (const [cmd, icon] of [
      ["0017", "microphone-slash"],
      ["0018", "microphone"],
    ]) {
      server.push("ann", CMD.sc_media_conf_broadcast, { ...about, cmd });
      for (const shown of [tile, ann.page.locator(`#mediaMember-${UIN}`)]) await shown.locator(`.fa-${icon}`).waitFor();
    }
  });

  await step(t, "receives a large picture when it is enlarged", async () => {
    await boris.page.locator("#cameraCall").click();
    await tile.locator("video").waitFor({ state: "hidden" });
    await tile.click();
    await boris.page.locator("#cameraCall").click();
    const [small = 0, large = 0] = await receives(ann, "video", 2);
    assert.ok(large > small, `${small} and ${large} pixels`);
  });

  await step(t, "keeps the picture large after the camera was off", async () => {
    await boris.page.locator("#cameraCall").click();
    await tile.locator("video").waitFor({ state: "hidden" });
    await boris.page.locator("#cameraCall").click();
    await receives(ann, "video", 2);
  });

  await step(t, "leaves full screen on Esc, then the enlarged picture", async () => {
    // Esc leaves full screen, then the enlarged picture, and doesn't hide the window. Keystrokes don't reach the input
    // behind the pictures.
    await ann.page.locator("#minMaxScreen").click();
    await ann.page.keyboard.press("m");
    for (const mode of ["full", "float"]) {
      await ann.page.locator(`.ov-media-window[data-mode=${mode}]`).waitFor();
      await ann.page.keyboard.press("Escape");
    }
    await ann.page.evaluate(() => orvaneHost.invoke("getWindowWH"));
    assert.ok(await ann.page.evaluate(() => ovConst.mainWindowSate.visible));
    assert.equal(await input(ann).inputValue(), "");
  });

  await step(t, "stops sending the large picture", async () => {
    const sent = () =>
      boris.page.evaluate(
        () =>
          connections
            .at(-1)
            ?.getSenders()
            .filter(({ track }) => track?.kind === "video").length,
      );
    await until("the end of the large picture", async () => (await sent()) === 1);
  });

  await step(t, "mutes the microphone behind a window that can't be closed yet", async () => {
    broadcast(server.hub, server.uin("olena"), { people: [UIN], type: 2, text: "Who comes?" });
    await openBroadcast(boris);
    await boris.page.locator("#BroadcastWindow textarea").waitFor();
    await boris.page.locator("#muteCall").click();
    await tile.locator(".fa-microphone-slash").waitFor();
    await ann.page.locator("#closeMediaConf").click();
    await Promise.all([isFree(ann), isFree(boris)]);
  });
});

test("uses a webinar's microphone again once it is plugged in", async () => {
  await using server = await startServer();
  addConference(server.hub.store, { name: "Team", owner: server.uin("ann"), members: [] });
  await using ann = await startClient({ server, env: withDevices });
  await logIn(ann, "ann");
  const { page } = ann;
  await watchConnections(ann);
  const plugIn = await unplug(ann);
  await open(ann, "Team");
  await begin(ann, "Webinar");
  const toggle = page.locator("#webinarVoiceToggleBtn");
  await page.getByText("Microphone not found").waitFor();
  await toggle.click();
  await plugIn();
  await toggle.click();
  await page.locator("#webinarStatusLabel").getByText("On air").waitFor();
  await page.locator("#webinarVideoToggleBtn").click();
  await page.getByRole("button", { name: "Select microphone" }).click();
  await page.getByRole("menuitem", { name: "Fake Audio Input 2" }).click();
  const speaksInto = (name: string) =>
    page.waitForFunction((name) => connections.at(-1)?.getSenders()[0]?.track?.label === name, name);
  await speaksInto("Fake Audio Input 2");
  const headset = await page.evaluateHandle(async () => {
    const { mediaDevices } = navigator;
    const all = await mediaDevices.enumerateDevices();
    mediaDevices.enumerateDevices = async () => all.filter(({ label }) => !label.endsWith("2"));
    connections.at(-1)?.getSenders()[0]?.track?.dispatchEvent(new Event("ended"));
    return { all };
  });
  await speaksInto("Fake Default Audio Input");
  await headset.evaluate(({ all }) => {
    navigator.mediaDevices.enumerateDevices = async () => all;
    navigator.mediaDevices.dispatchEvent(new Event("devicechange"));
  });
  await speaksInto("Fake Audio Input 2");
});

test("lets a webinar's leader grant and revoke speaking and presenting", async (t) => {
  await using people = await team();
  const { server, ann, boris, olena } = people;
  const request = ann.page.locator(`[data-request="${server.uin("boris")}"]`);
  const rowOf = (client: Client, login: string) => client.page.locator(`#mediaMember-${server.uin(login)}`);
  const silenced = boris.page.getByText("the others no longer hear you");
  const status = ({ page }: Client, text: string) => page.locator("#webinarStatusLabel").getByText(text).waitFor();
  await begin(ann, "Webinar");
  await boris.page.locator("#joinMediaConf").click();
  await status(boris, "Listener");

  await step(t, "lets no member ask to speak while the leader is away", async () => {
    await ann.page.locator("#leaveMediaConf").click();
    await olena.page.locator("#joinMediaConf").click();
    await status(olena, "No organizer");
    await olena.page.locator("#leaveMediaConf").click();
    await olena.page.evaluate(() => void connections.splice(0));
    await ann.page.locator("#joinMediaConf").click();
    await status(boris, "Listener");
  });

  await step(t, "notifies a member who uses another program", async () => {
    boris.order("focus", false);
    await rowOf(ann, "boris").getByRole("button", { name: "Invite to speak" }).click();
    assert.match(JSON.stringify((await boris.called("Notification.show")).args), /invites you to speak/);
    boris.order("focus", true);
    await boris.page.locator("#declineWebinarInvitation").click();
  });

  await step(t, "presents a screen, with the microphone off at first", async () => {
    // Boris presents a screen, with the microphone off at first.
    ann.order("focus", false);
    await boris.page.locator("#webinarRequestMediaBtn").click();
    assert.match(JSON.stringify((await ann.called("Notification.show")).args), /Speak requests/);
    ann.order("focus", true);
    await request.getByRole("button", { name: "Approve (video)" }).click();
    await boris.page.locator("#webinarScreenToggleBtn").click();
    await receives(ann, "video");
    await boris.page.locator("#webinarVoiceToggleBtn[aria-pressed=false]").click();
    await receives(ann, "audio");
    for (const [line, shown] of [
      ["disconnected", "Connection lost. Reconnecting"],
      ["connected", "Presenter"],
    ] as const) {
      await boris.page.evaluate((value) => {
        const [connection] = connections;
        Object.defineProperty(connection, "iceConnectionState", { value, configurable: true });
        connection?.dispatchEvent(new Event("iceconnectionstatechange"));
      }, line);
      await status(boris, shown);
    }
  });

  await step(t, "shows the controls on all pages", async () => {
    // The controls stay visible on all pages, and work while the user types.
    const { page } = boris;
    await page.evaluate(() => void ovComponents.root.$broadcast("setChatViewAndTools", [{ frame: "SendBroadcast" }]));
    await page.locator("#broadcastText").fill("To");
    await page.locator(".ov-webinar-afloat").getByRole("button", { name: "Mute microphone" }).click();
    await page.keyboard.type(" all");
    assert.equal(await page.locator("#broadcastText").inputValue(), "To all");
    await page.keyboard.press("Escape");
    await page.locator("#webinarVoiceToggleBtn[aria-pressed=false]").waitFor();
    await page.locator(".ov-webinar-afloat").waitFor({ state: "detached" });
  });

  await step(t, "shows the presenter to members who join later", async () => {
    // The server only now notices that an earlier connection is dead.
    const UID = await ann.page.evaluate(() => ovComponents.root.GetChatID());
    server.push("ann", CMD.sc_media_conf_leave, { UID, UIN: server.uin("boris"), CID: "before" });
    // Olena joins later, and sees who presents.
    await olena.page.locator("#joinMediaConf").click();
    await receives(olena, "video");
    await rowOf(olena, "boris").getByText("Presenter").waitFor();
    await olena.page.locator("#webinarMediaVideo").waitFor();
  });

  await step(t, "continues when the leader leaves and returns", async () => {
    await ann.page.locator("#leaveMediaConf").click();
    await status(olena, "No organizer");
    await ann.page.locator("#joinMediaConf").click();
    await status(olena, "Listener");
  });

  await ann.end();
  await status(olena, "No organizer");
  await using again = await startClient({ server, env: withDevices });
  await logIn(again, "ann");
  await open(again, "Team");

  await step(t, "lets the leader lead again after a crash", async () => {
    await again.page.locator("#joinMediaConf").click();
    await status(olena, "Listener");
    await boris.page.locator("#webinarVoiceToggleBtn").click();
  });

  await step(t, "keeps a member muted whom both mute at the same moment", async () => {
    // Both mute the member at the same moment. The second click must not unmute them.
    const late = boris.page.evaluate(async () => {
      const toggle = () => document.querySelector<HTMLElement>("#muteCall.active");
      // On a slow computer, more than a moment would pass until the click.
      const clock = performance.now.bind(performance);
      const moment = clock();
      performance.now = () => moment;
      while (!toggle()) await new Promise(requestAnimationFrame);
      toggle()?.click();
      performance.now = clock;
    });
    // Waits from the beginning, because the message disappears again.
    await Promise.all([silenced.waitFor(), rowOf(again, "boris").getByRole("button", { name: "Mute" }).click()]);
    await late;
    await boris.page.locator("#muteCall.active").waitFor();
    await boris.page.waitForTimeout(1000);
    await boris.page.locator("#webinarVoiceToggleBtn[aria-pressed=false]").click();
    await rowOf(again, "boris").getByRole("button", { name: "Mute" }).waitFor();
    await silenced.waitFor({ state: "detached" });
  });

  await step(t, "revokes the right to speak", async () => {
    await rowOf(again, "boris").getByRole("button", { name: "Revoke" }).click();
    await status(boris, "Listener");
    await silenced.waitFor();
    await olena.page.locator("#webinarMediaVideo").waitFor({ state: "detached" });
  });

  await step(t, "turns the sound on until the next presenter shows something", async () => {
    await again.page.locator("#webinarVideoToggleBtn").click();
    await boris.page.locator("#speakerCall").click();
    await olena.page.locator("#webinarRequestMediaBtn").click();
    await again.page.getByRole("button", { name: "Approve (video)" }).click();
    await boris.page.locator("#webinarMediaVideo").waitFor({ state: "detached" });
    await olena.page.locator("#webinarVideoToggleBtn").click();
    await boris.page.locator("#speakerCall:not(.active)").waitFor();
    await olena.page.locator("#webinarReleaseBtn").click();
  });

  await step(t, "invites another member to speak", async () => {
    await rowOf(again, "olena").getByRole("button", { name: "Invite to speak" }).click();
    await olena.page.getByRole("button", { name: "Approve" }).click();
    await status(olena, "Turn on microphone");
  });

  await step(t, "ends the webinar for all members", async () => {
    await again.page.locator("#closeMediaConf").click();
    await Promise.all([isFree(boris), isFree(olena)]);
    await olena.page.locator("#webinarPanelWrapper").waitFor({ state: "detached" });
  });
});

test("keeps the name of a new conference while the connection is lost", async () => {
  await using server = await startServer();
  await using ann = await startClient({ server });
  await logIn(ann, "ann");
  await hurry(ann);
  await ann.page.locator("#channelManager").click();
  const field = ann.page.locator("#ConfManagerWindow input");
  await field.fill("New team");
  await ann.page.getByText("Press Enter to create").waitFor();
  await server.close();
  await ann.page.locator(".ov-news").waitFor();
  await ann.page.keyboard.press("Enter");
  assert.equal(await field.inputValue(), "New team");
  // The window is still open: Esc first empties its field.
  await ann.page.keyboard.press("Escape");
  assert.equal(await field.inputValue(), "");
});
