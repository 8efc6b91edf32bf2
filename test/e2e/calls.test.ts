import assert from "node:assert/strict";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { broadcast } from "../../demo/broadcasts.ts";
import { startServer } from "../../demo/server.ts";
import { until } from "../until.ts";
import { type Client, startClient } from "./fixtures/client.ts";
import { isFree, receives, unplug, watchConnections, withDevices } from "./fixtures/media.ts";
import { logIn, reconnect } from "./fixtures/session.ts";
import { step } from "./fixtures/step.ts";
import {
  ANN,
  attach,
  BORIS,
  confirm,
  errorCard,
  input,
  message,
  messages,
  open,
  openBroadcast,
  row,
  write,
} from "./fixtures/talk.ts";

const env = { ...withDevices, ORVANE_LOG: "full" };

/** Starts clients for Ann and Boris, each with a simulated microphone and camera. */
async function twoPeople() {
  const server = await startServer();
  server.say("boris", "ann", "Hello!");
  const clients = await Promise.all([startClient({ server, env }), startClient({ server, env })]);
  const [ann, boris] = clients;
  await Promise.all([logIn(ann, "ann"), logIn(boris, "boris")]);
  await Promise.all(clients.map(watchConnections));
  await open(ann, BORIS);
  const end = () => Promise.all([ann.end(), boris.end(), server.close()]);
  return { server, ann, boris, [Symbol.asyncDispose]: async () => void (await end()) };
}

const button = ({ page }: Client, id: string) => page.locator(`#${id}:enabled`);

/** Lets Boris answer a call of Ann. */
async function answer(ann: Client, boris: Client): Promise<void> {
  await button(boris, "takeVoice").click();
  await button(ann, "muteCall").waitFor();
}

test("connects a call of two people, and lists it in their dialogs", async (t) => {
  await using people = await twoPeople();
  const { ann, boris, server } = people;
  const speaksInto = (name: string) =>
    ann.page.waitForFunction((name) => connections.at(-1)?.getSenders()[0]?.track?.label === name, name);

  await step(t, "uses a microphone that is plugged in during the call", async () => {
    // Boris has no microphone at first.
    const plugIn = await unplug(boris);
    await attach(ann, "Voice message");
    await ann.page.getByText("Start recording").click();
    await ann.page.getByText("Stop recording").waitFor();
    await button(ann, "toolAudioCall").click();
    // Waits from the beginning, because the message disappears again.
    const warning = boris.page.getByText("No microphone can be used").waitFor();
    await button(boris, "takeVoice").click();
    // The call's sound is not recorded into the voice message.
    await ann.page.locator("#voiceMessage").getByText("Send", { exact: true }).click();
    await warning;
    await receives(boris, "audio");
    await boris.page.locator("#muteCall.active").waitFor();
    await plugIn();
    await receives(ann, "audio");
    await boris.page.locator("#muteCall:not(.active)").waitFor();
  });

  await step(t, "keeps the focus in the input when controls are clicked", async () => {
    // Ann also calls from another device.
    const busy = { UINFrom: server.uin("ann"), UINTo: server.uin("boris"), Duration: -1, State: 10, Type: 0 };
    server.say("ann", "boris", JSON.stringify(busy), CMD.msgType.MEDIA_CALL);
    await messages(ann).getByText("busy").waitFor();
    await ann.page.keyboard.type("Better");
    await button(ann, "recordCall").click();
    await ann.page.keyboard.type(" in writing");
    await messages(ann).getByText("busy").click();
    await button(ann, "muteCall").click();
    await ann.page.keyboard.press("Enter");
    await messages(ann).getByText("Better in writing").waitFor();
  });

  await step(t, "keeps the call muted when the microphone is changed", async () => {
    await ann.page.locator(".ov-call-devices").first().click();
    await ann.page.getByRole("menuitem", { name: "Fake Audio Input 2" }).click();
    await speaksInto("Fake Audio Input 2");
  });

  await step(t, "replaces an unplugged microphone until it is back", async () => {
    // An unplugged microphone is replaced by the system's default, and used again when it is back.
    await ann.page.evaluate(() => {
      const track = connections.at(-1)?.getSenders()[0]?.track;
      track?.stop();
      track?.dispatchEvent(new Event("ended"));
    });
    await speaksInto("Fake Default Audio Input");
    await ann.page.evaluate(() => void navigator.mediaDevices.dispatchEvent(new Event("devicechange")));
    await speaksInto("Fake Audio Input 2");
    await button(ann, "muteCall").click();
    await receives(boris, "audio");
  });

  await step(t, "keeps the microphone if another one can't be opened", async () => {
    await ann.page.evaluate(() => {
      navigator.mediaDevices.getUserMedia = async () => Promise.reject(new DOMException("", "NotReadableError"));
    });
    await ann.page.locator(".ov-call-devices").first().click();
    await ann.page.getByRole("menuitem", { name: "Fake Audio Input 1" }).click();
    await ann.page.getByText("The device can't be used").waitFor();
    await ann.page.locator(".ov-call-devices[title*='Fake Audio Input 2']").waitFor();
    await receives(boris, "audio");
    await ann.page.getByRole("button", { name: "Stop recording" }).click();
    await ann.page.getByRole("button", { name: "Start recording" }).waitFor();
  });

  await step(t, "continues the call when the window is closed", async () => {
    // Closing the window doesn't end the call. A notification leads back to it.
    await ann.closeWindow();
    assert.match(JSON.stringify((await ann.called("Notification.show")).args), /The call goes on/);
    ann.order("notification", "click");
    await ann.page.waitForFunction(() => ovConst.mainWindowSate.visible);
  });

  await step(t, "keeps the focus in a field when the call ends", async () => {
    await button(ann, "btn_Search").click();
    const field = ann.page.locator("#globalSearch input:focus");
    await field.waitFor();
    await button(ann, "cancelCall").click();
    await field.waitFor();
    for (const client of [ann, boris]) {
      await messages(client).getByText("duration").waitFor();
      await isFree(client);
    }
  });

  await step(t, "saves the recording, and logs no credentials", async () => {
    const recorded = () => readdirSync(join(ann.home, "Documents")).filter((name) => name.endsWith(".webm"));
    assert.ok(
      recorded().some((name) => name.startsWith("1_2_")),
      `${recorded()}`,
    );
    await ann.logged("Hang Up Call");
    assert.ok(!ann.log.includes(server.relay.access.Credential));
  });
});

test("leaves nothing of an ended call, and allows the next one", async (t) => {
  await using people = await twoPeople();
  const { ann, boris, server } = people;
  const ends: [how: string, end: () => Promise<unknown>][] = [
    [
      "its description would keep a browser busy for an hour",
      async () => {
        await answer(ann, boris);
        const line = ["v=0", "o=- 1 2 IN IP4 127.0.0.1", "s=-", "t=0 0", "m=audio 9 UDP/TLS/RTP/SAVPF 111"];
        const options = Array.from({ length: 50_000 }, (_, i) => `a=fmtp:111 p${i}=1`);
        const sdp = [...line, "c=IN IP4 0.0.0.0", "a=rtpmap:111 opus/48000/2", ...options, ""].join("\r\n");
        server.push("boris", CMD.sc_media_offer, { UIN: server.uin("ann"), MID: 1, SDP: { type: "offer", sdp } });
        // In this order, because the report about calls ends with the last line.
        await boris.logged(/State changed to: 8\b[\s\S]*Hang Up Call/);
      },
    ],
    ["the caller stops waiting", () => button(ann, "cancelWaiting").click()],
    ["the called user refuses", () => button(boris, "refuseCall").click()],
    [
      "the called user is busy",
      async () => {
        await boris.page.locator("#incomingCall").waitFor();
        const busy = { UINFrom: server.uin("ann"), UINTo: server.uin("boris"), Duration: -1, State: 10, Type: 0 };
        server.say("ann", "boris", JSON.stringify(busy), CMD.msgType.MEDIA_CALL);
        // With a sound that has its own switch.
        await ann.page.locator("#Sound_Reject").waitFor({ state: "attached" });
      },
    ],
    [
      "another device has answered",
      async () => {
        await boris.page.locator("#incomingCall").waitFor();
        server.push("boris", CMD.sc_media_incoming_call_accepted_by_another_cid, {});
        await boris.page.locator("#incomingCall").waitFor({ state: "detached" });
        await button(ann, "toolStopCall").click();
      },
    ],
    [
      "the called user logs out",
      async () => {
        await boris.page.locator("#incomingCall").waitFor();
        await boris.page.evaluate(() => void ovComponents.root.$broadcast("stopCurrentCall"));
        // Another device can still answer.
        await open(boris, ANN);
        await write(boris, "one moment");
        await messages(ann).getByText("one moment").waitFor();
        await button(ann, "cancelWaiting").click();
      },
    ],
    [
      "a refusal comes before the confirmation",
      async () => server.push("ann", CMD.sc_media_call_error, { ErrorNum: 279 }),
    ],
    [
      "a general error comes before the confirmation",
      async () => {
        server.push("ann", CMD.sc_error, { ErrNum: 279 });
        await errorCard(ann).click();
        await confirm(ann);
        // Sooner than the client's own timeout.
        await button(ann, "toolAudioCall").waitFor({ timeout: 10_000 });
      },
    ],
    [
      "the called user answers over a dead connection",
      async () => {
        await button(boris, "takeVoice").waitFor();
        const logged = boris.log.length;
        server.clients("boris")[0]?.socket.pause();
        // The client only checks a connection that has been silent for a second.
        await boris.page.waitForTimeout(1100);
        await reconnect(boris, () => void button(boris, "takeVoice").click());
        assert.ok(!boris.log.includes(`CMD:${CMD.cs_media_call_accept}`, logged));
      },
    ],
    [
      "the called user loses the connection",
      async () => {
        await answer(ann, boris);
        // The request to hang up is lost, and repeated after the reconnect.
        const hungUp = server.lose(CMD.cs_media_call_close);
        await reconnect(boris, () => server.cut("boris"));
        await hungUp;
      },
    ],
    [
      "the server ends the session",
      async () => {
        await answer(ann, boris);
        server.push("boris", CMD.sc_error, { ErrNum: 15, Params: ["2"] });
        // Sooner than the connection between the clients times out.
        await boris.page.locator("#cPanel").waitFor({ state: "detached", timeout: 10_000 });
      },
    ],
  ];
  for (const [how, end] of ends) {
    await step(t, `leaves nothing if ${how}`, async () => {
      if (how.includes("before")) server.lose(CMD.cs_media_call);
      await button(ann, "toolAudioCall").click();
      // The button appears under the second click of a double click.
      await ann.page.locator("#toolStopCall").dispatchEvent("click", { detail: 2 });
      await end();
      for (const client of [ann, boris]) await isFree(client);
    });
  }
});

test("answers calls that come at a bad moment", async (t) => {
  await using people = await twoPeople();
  const { ann, boris, server } = people;
  await open(boris, ANN);

  /** The partner calls while the user's own call waits for the list of devices: until the event "listed". */
  async function callWhilePreparing(own: string): Promise<void> {
    await ann.page.evaluate(() => {
      const { mediaDevices } = navigator;
      const list = mediaDevices.enumerateDevices.bind(mediaDevices);
      mediaDevices.enumerateDevices = () => {
        mediaDevices.enumerateDevices = list;
        return new Promise((resolve) => addEventListener("listed", () => resolve(list()), { once: true }));
      };
    });
    await button(ann, own).click();
    await button(boris, "toolAudioCall").click();
    await button(ann, "takeVoice").waitFor();
  }

  async function acceptWhilePreparing(own: string): Promise<void> {
    await callWhilePreparing(own);
    await button(ann, "takeVoice").click();
    await button(boris, "muteCall").waitFor();
  }

  for (const own of ["toolAudioCall", "toolShareCall"]) {
    await step(t, `accepts a call while an own one is prepared with ${own}`, async () => {
      await acceptWhilePreparing(own);
      await ann.page.evaluate(() => void dispatchEvent(new Event("listed")));
      // Only a screen that the user wanted to share needs an explanation.
      const explanation = ann.page.getByText("First complete the current call");
      if (own === "toolShareCall") await explanation.waitFor();
      await button(ann, "cancelCall").click();
      for (const client of [ann, boris]) await isFree(client);
      if (own === "toolAudioCall") assert.equal(await explanation.count(), 0);
    });
  }

  await step(t, "doesn't begin a prepared call after the partner's call", async () => {
    await acceptWhilePreparing("toolAudioCall");
    await button(ann, "cancelCall").click();
    for (const client of [ann, boris]) await isFree(client);
    await ann.page.evaluate(() => void dispatchEvent(new Event("listed")));
    await button(ann, "toolAudioCall").waitFor();
  });

  await step(t, "begins a prepared call after a missed one", async () => {
    await callWhilePreparing("toolAudioCall");
    await button(boris, "cancelWaiting").click();
    await ann.page.locator("#incomingCall").waitFor({ state: "detached" });
    await ann.page.evaluate(() => void dispatchEvent(new Event("listed")));
    await button(boris, "refuseCall").click();
    for (const client of [ann, boris]) await isFree(client);
  });

  await step(t, "makes one call of two at the same moment", async () => {
    const second = Promise.withResolvers<void>();
    server.delay(CMD.cs_media_call, () => second.promise);
    server.delay(CMD.cs_media_call, async () => second.resolve());
    await Promise.all([ann, boris].map((client) => button(client, "toolAudioCall").click()));
    // The card takes no clicks in its first moment.
    await boris.page.locator("#incomingCall:not([inert])").waitFor();
  });

  await step(t, "reaches the answer button by Tab from the conversation", async () => {
    // In a form, Tab moves to the next field, and keystrokes don't answer the call.
    await boris.page.evaluate(
      () => void ovComponents.root.$broadcast("setChatViewAndTools", [{ frame: "UserProfile" }]),
    );
    await boris.page.locator("#upFirstName input").focus();
    await boris.page.keyboard.press("Tab");
    assert.equal(await boris.page.evaluate(() => document.activeElement?.closest("[id]")?.id), "upMiddleName");
    await boris.page.keyboard.press("Escape");
    await boris.page.locator("#enterChatTextChatFrame:focus").waitFor();
    // The focus is in the conversation, and two Tabs away from the answer button.
    await ann.page.locator("#enterChatTextChatFrame:focus").waitFor();
    for (const id of ["incomingCall", "takeVoice"]) {
      await boris.page.keyboard.press("Tab");
      assert.equal(await boris.page.evaluate(() => document.activeElement?.id), id);
    }
    // What the user writes is for the partner, and doesn't answer the call.
    await write(boris, "In a minute");
    await message(boris, "In a minute").waitFor();
    await boris.page.keyboard.type("or two");
    await boris.page.locator("#incomingCall b").click();
    await boris.page.keyboard.press("Enter");
    await message(boris, "or two").waitFor();
    assert.ok(await button(boris, "takeVoice").isVisible());
  });

  await step(t, "keeps a searched name out of the dialog after a click on the card", async () => {
    await boris.page.keyboard.press("Alt+Shift+F");
    await boris.page.keyboard.type("ole");
    await boris.page.locator("#incomingCall b").click();
    await boris.page.keyboard.type("na");
    assert.equal(await boris.page.locator("#globalSearch input").inputValue(), "olena");
    await boris.page.keyboard.press("Escape");
  });

  await step(t, "ignores signals of strangers and former calls", async () => {
    server.push("ann", CMD.sc_media_call_accept, { UIN: 3, MID: 1, CallType: 0 });
    server.push("boris", CMD.sc_media_offer, { UIN: 3, MID: 1, SDP: "{}" });
    for (let MID = 99; MID < 199; MID++) {
      server.push("boris", CMD.sc_media_call, { UIN: 3, MID, CallType: 0, Nick: "Олена" });
    }
    await boris.page.getByText("Missed call from Олена").first().waitFor();
    assert.ok((await boris.page.getByText("Missed call from Олена").count()) < 10);
  });

  await step(t, "keeps unsaved changes when a call is answered", async () => {
    // The first ICE candidates are lost.
    server.lose(CMD.cs_media_ice_candidate, 8);
    // Answering a call keeps unsaved changes of the profile.
    await boris.page.evaluate(
      () => void ovComponents.root.$broadcast("setChatViewAndTools", [{ frame: "UserProfile" }]),
    );
    await boris.page.locator("#upWorkOffice input").fill("215");
    await answer(ann, boris);
    await button(boris, "saveProfile").click();
    await button(boris, "closePage").click();
    await receives(boris, "audio");
  });

  await step(t, "hangs up behind a window that can't be closed yet", async () => {
    broadcast(server.hub, 3, { people: [server.uin("boris")], type: 2, text: "Who comes?" });
    await openBroadcast(boris);
    await boris.page.locator("#BroadcastWindow textarea").waitFor();
    // The notification of the hidden call is removed, too.
    await ann.closeWindow();
    await ann.called("Notification.show");
    await button(boris, "cancelCall").click();
    for (const client of [ann, boris]) await isFree(client);
    await ann.called("Notification.close");
  });
});

test("relays a video call, and restores it after a cut", async () => {
  await using people = await twoPeople();
  const { ann, boris, server } = people;
  for (const { page } of [ann, boris]) {
    await page.evaluate(() =>
      Object.assign(ovConst.ClientSettings, { IceTransportPolicy: "relay", VideoResolution: "360" }),
    );
  }
  await button(ann, "toolVideoCall").click();
  await button(boris, "takeVideo").click();
  await Promise.all([receives(ann, "video"), receives(boris, "video")]);
  const preference = await ann.page.evaluate(() => {
    const [camera] = connections[0]?.getSenders().filter(({ track }) => track?.kind === "video") ?? [];
    return camera?.getParameters().degradationPreference;
  });
  assert.equal(preference, "balanced");
  // Messages that arrive behind full-screen video stay unread until they are visible.
  await input(ann).focus();
  await button(ann, "minMaxScreen").click();
  await input(boris).focus();
  await write(boris, "Here is the plan");
  const unread = row(ann, BORIS).locator(".ov-badge");
  await unread.waitFor();
  await button(ann, "muteCall").click();
  await ann.page.keyboard.press("Escape");
  await unread.waitFor({ state: "detached" });
  // The next keystroke goes to the message, not to the microphone button.
  await ann.page.locator("#enterChatTextChatFrame:focus").waitFor();
  await button(ann, "muteCall").click();
  server.relay.isCut = true;
  await ann.page.locator(".ov-call-title", { hasText: "Connection lost. Reconnecting" }).waitFor();
  server.relay.isCut = false;
  await ann.page.getByText("Connected again").waitFor();
  await Promise.all([receives(ann, "video"), receives(boris, "audio")]);

  // The system may not tell the names of devices. An unplugged headset is replaced by the system's speaker.
  await ann.page.evaluate(async () => {
    const all = await navigator.mediaDevices.enumerateDevices();
    navigator.mediaDevices.enumerateDevices = async () => all.map((device) => ({ ...device.toJSON(), label: "" }));
    navigator.mediaDevices.dispatchEvent(new Event("devicechange"));
  });
  await ann.page.locator("[title='Select speaker: Default speaker']").click();
  await ann.page.getByRole("menuitem", { name: "Speaker 3" }).click();
  const film = ann.page.locator("#videoStreamName");
  const sink = () => film.evaluate((video: HTMLVideoElement) => video.sinkId);
  await until("the chosen speaker", sink);
  await ann.page.evaluate(() => {
    navigator.mediaDevices.enumerateDevices = async () => [];
    navigator.mediaDevices.dispatchEvent(new Event("devicechange"));
  });
  await until("the system's speaker", async () => !(await sink()));

  // The call ends if the connection doesn't come back. The timeout is shortened for the test.
  await ann.page.evaluate(() => {
    const { setTimeout: wait } = window;
    Object.assign(window, { setTimeout: (work: () => void, time = 0) => wait(work, time === 30_000 ? 100 : time) });
  });
  server.relay.isCut = true;
  await Promise.all([isFree(ann), isFree(boris)]);
});

test("shows the user's camera with a blurred background in the settings", async () => {
  await using server = await startServer();
  await using ann = await startClient({ server, env });
  const { page } = ann;
  await logIn(ann, "ann");
  await page.evaluate(() => void ovComponents.root.$broadcast("setChatViewAndTools", [{ frame: "Settings" }]));
  await page.locator("#blurTestButton").click();
  // Only frames processed by the model have its size.
  await page.waitForFunction(
    () => (document.querySelector<HTMLVideoElement>("#blurTest video")?.videoWidth ?? 0) > 100,
  );
});
