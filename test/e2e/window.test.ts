import assert from "node:assert/strict";
import { createDecipheriv, createHash } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import type { QrLogin } from "../../core/client/modules/cmd/channelRecords.ts";
import type { HostCommand, HostMessage } from "../../core/client/modules/cmd/channels.ts";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { Encrypt } from "../../core/service/crypto.ts";
import { keys } from "../../core/service/records.ts";
import { startServer } from "../../demo/server.ts";
import { until } from "../until.ts";
import { type Client, startClient, startHost } from "./fixtures/client.ts";
import { loggedIn, logIn } from "./fixtures/session.ts";
import { step } from "./fixtures/step.ts";
import { BORIS, card, holds, input, message, messages, open, write } from "./fixtures/talk.ts";

/** Returns the host's messages during an action, up to the expected one. */
async function told(client: Client, last: HostMessage[0], during: () => unknown): Promise<HostMessage[]> {
  const messages = await client.page.evaluateHandle(() => {
    const heard: HostMessage[] = [];
    window.orvaneHost.on("ec_CMD", (message) => heard.push(message));
    return heard;
  });
  await during();
  const isThere = ([heard, last]: readonly [HostMessage[], string]): boolean => heard.some(([code]) => code === last);
  // By default, Playwright polls with animation frames, which a hidden page doesn't get.
  await client.page.waitForFunction(isThere, [messages, last] as const, { polling: 20 });
  return messages.jsonValue();
}

test("hides the window on close, and shows it from tray, shortcut or start", async () => {
  await using client = await startClient({ env: { XDG_SESSION_TYPE: "wayland" } });
  await client.page.locator("#loginField").waitFor();
  await client.command(CMD.ce_hide_or_close_by_x, false);
  const ways: (() => unknown)[] = [
    () => client.order("tray"),
    () => client.order("tray", "Change user"),
    () => client.order("shortcut", "Super+F12"),
    // A call brings the window forward, too, also under Wayland.
    () => client.page.evaluate((code) => window.orvaneHost.send("ce_CMD", [code]), CMD.ce_show_on_top),
    async () => {
      await using second = await startHost({ home: client.home });
      await second.exited;
    },
    // When opened from the task bar, the page may have the focus before the host knows that the window is back.
    async () => {
      client.order("focus", true);
      const devTools = await client.page.context().newCDPSession(client.page);
      const { windowId } = await devTools.send("Browser.getWindowForTarget");
      await devTools.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
      await client.page.evaluate(() => dispatchEvent(new Event("resize")));
    },
  ];
  // A window that comes back is visible before it is restored.
  const isShown = (expected: boolean) => {
    const { visible, minimize } = ovConst.mainWindowSate;
    return visible === expected && !(visible && minimize);
  };
  const shown = (visible: boolean) => client.page.waitForFunction(isShown, visible, { polling: 20 });
  for (const comeBack of ways) {
    await client.closeWindow();
    await shown(false);
    await comeBack();
    await shown(true);
  }
  // Some desktops leave the window there after a display was unplugged.
  const devTools = await client.page.context().newCDPSession(client.page);
  const { windowId } = await devTools.send("Browser.getWindowForTarget");
  await devTools.send("Browser.setWindowBounds", { windowId, bounds: { left: 1900 } });
  client.order("tray");
  await client.page.waitForFunction(() => screenX + outerWidth <= screen.availWidth);
  client.order("tray", "Exit from Orvane");
  await client.page.getByRole("button", { name: "Yes" }).click();
  assert.equal(await client.exited, 0);
});

test("shows the unread count in the title of a minimised or hidden window", async () => {
  await using client = await startClient({ env: { XDG_CURRENT_DESKTOP: "" } });
  const { page } = client;
  await page.locator("#loginField").waitFor();
  const titled = (title: string) => page.waitForFunction((title) => document.title === title, title, { polling: 20 });
  await client.command(CMD.ce_set_title, "Desk");
  await client.command(CMD.ce_set_window_state, { visible: true, minimize: true, focus: false });
  await client.command(CMD.ce_set_badge_count, 3);
  await titled("(3) Desk");
  client.order("tray");
  await titled("Desk");
  await client.command(CMD.ce_hide_program);
  await titled("(3) Desk");
});

test("opens the window as the settings say after a remembered login", async () => {
  await using client = await startClient();
  await client.page.locator("#loginField").waitFor();
  await client.command(CMD.ce_set_client_settings, { GeneralMainWindow: 2 });
  await client.command(CMD.ce_save_autoconnect_server, "secret", true, "", 1, "ann");
  await client.quit();
  await using next = await startClient({ home: client.home });
  const isLarge = () => ovConst.mainWindowSate.visible && outerWidth === screen.width;
  await next.page.waitForFunction(isLarge, undefined, { polling: 20 });
  // A hidden window keeps its size.
  await next.command(CMD.ce_hide_program);
  await next.page.waitForFunction(() => !ovConst.mainWindowSate.visible, undefined, { polling: 20 });
  next.order("tray");
  await next.page.waitForFunction(isLarge, undefined, { polling: 20 });
  await next.command(CMD.ce_set_client_settings, { GeneralMainWindow: 1 });
  await next.quit();
  await using hidden = await startClient({ home: client.home });
  await hidden.page.waitForFunction(() => !ovConst.mainWindowSate.visible && !ovConst.isWindowFocused);
});

test("keeps the window open until an important broadcast is closed", async () => {
  await using client = await startClient();
  await client.page.waitForLoadState();
  await client.page.evaluate((code) => window.orvaneHost.send("ce_CMD", [code, true, true]), CMD.ce_show_on_top);
  await client.called("window.setAlwaysOnTop");
  await client.closeWindow();
  await client.page.evaluate((code) => window.orvaneHost.send("ce_CMD", [code]), CMD.ce_disable_always_on_top);
  await client.called("window.setAlwaysOnTop", 2);
  // A logout loads the page anew, without the broadcast.
  await client.page.evaluate((code) => window.orvaneHost.send("ce_CMD", [code, true, true]), CMD.ce_show_on_top);
  await client.called("window.setAlwaysOnTop", 3);
  await client.page.reload();
  await client.called("window.setAlwaysOnTop", 4);
  await client.closeWindow();
  assert.equal(await client.exited, 0);
});

test("stays on top only while a broadcast is open, not its card", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  const { page } = client;
  await logIn(client, "ann");
  await page.keyboard.type("a"); // the user is active
  server.announce("boris", "Who comes?");
  await card(client, "Broadcast from").waitFor();
  await client.called("window.setAlwaysOnTop", 2);
  const isVisible = (visible: boolean) =>
    page.waitForFunction((visible) => ovConst.mainWindowSate.visible === visible, visible, { polling: 20 });
  await client.closeWindow();
  await isVisible(false);
  client.order("tray");
  await isVisible(true);
  await card(client, "Broadcast from").click();
  await client.called("window.setAlwaysOnTop", 3);
  // Another event brings the window forward, and leaves it there.
  server.say("olena", "ann", "", CMD.msgType.BEEP);
  await client.called("window.setAlwaysOnTop", 4);
  server.push("ann", CMD.sc_close_broadcast_window);
  await client.called("window.setAlwaysOnTop", 5);
  const calls = client.calls.filter(({ call }) => call === "window.setAlwaysOnTop");
  assert.deepEqual(
    calls.map(({ args }) => args[0]),
    [true, false, true, true, false],
  );
});

test("passes desktop events to the page", async (t) => {
  await using client = await startClient();
  const tell = (...command: HostCommand): Promise<void> =>
    client.page.evaluate((command) => window.orvaneHost.send("ce_CMD", command), command);
  await client.page.locator("#loginField").waitFor();
  await tell(CMD.ce_set_client_settings, { EventsShowPopupTrayWindow: 1, EventsTrayBlinkOnTaskBar: "1" });
  await tell(CMD.ce_hide_program);

  await step(t, "shows a notification, and opens its dialog on a click", async () => {
    const given = client.page.evaluate(
      () =>
        new Promise((resolve) => {
          window.Notification = class extends Notification {
            constructor(title: string, options?: NotificationOptions) {
              super(title, options);
              resolve([title, options?.body]);
            }
          };
        }),
    );
    await tell(CMD.ce_show_notify, "Ann\uffffMiller", "Hello\u000bthere", "UIN-5");
    assert.deepEqual(await given, ["Ann Miller", "Hello there"], "without the signs that keep a notice away");
    await client.called("Tray.setImage", 2);
    await tell(CMD.ce_set_client_settings, { EventsTrayBlinkOnTaskBar: 0 });
    // The dialog opens before the window does, so that typed text goes there.
    const [opened] = await told(client, CMD.ec_main_window_state, () => client.order("notification", "click"));
    assert.deepEqual(opened, [CMD.ec_open_dialog, { itemID: "UIN-5" }]);
  });

  await step(t, "opens the dialog of the notification that was meant", async () => {
    await tell(CMD.ce_show_notify, "Olena", "Hello", "UIN-6");
    for (const text of ["Hello", "One more"]) await tell(CMD.ce_show_notify, "Boris", text, "UIN-7");
    await client.called("Notification.show", 4);
    const [meant] = await told(client, CMD.ec_open_dialog, () => client.order("notification", "click"));
    assert.deepEqual(meant, [CMD.ec_open_dialog, { itemID: "UIN-6" }]);
  });

  await step(t, "removes only the notifications of a dialog that was read", async () => {
    await tell(CMD.ce_show_notify, "Ann Miller", "Hello", "UIN-5");
    await client.called("Notification.show", 5);
    const closed = () => client.calls.filter(({ call }) => call === "Notification.close").length;
    const before = closed();
    await tell(CMD.ce_hide_notify, "UIN-6");
    await client.command(CMD.ce_get_server_list);
    assert.equal(closed(), before);
    await tell(CMD.ce_hide_notify, "UIN-5");
    await client.called("Notification.close", before + 1);
  });

  await step(t, "reports when the user leaves the computer or locks it", async () => {
    await tell(CMD.ce_login_finish, 5);
    await told(client, CMD.ec_enter_to_idle, () => client.order("idle", 300));
    await told(client, CMD.ec_quit_from_idle, () => client.order("idle", 0));
    await told(client, CMD.ec_enter_to_idle, () => client.order("power", "lock-screen"));
    // After a reconnect.
    await told(client, CMD.ec_enter_to_idle, () => void tell(CMD.ce_login_finish, 5));
    await told(client, CMD.ec_quit_from_idle, () => client.order("power", "unlock-screen"));
    const devTools = await client.page.context().newCDPSession(client.page);
    const lock = { isUserActive: true, isScreenUnlocked: false };
    await told(client, CMD.ec_enter_to_idle, () => devTools.send("Emulation.setIdleOverride", lock));
    await told(client, CMD.ec_quit_from_idle, () => devTools.send("Emulation.clearIdleOverride"));
  });

  await step(t, "stops the blinking icon", async () => {
    const images = () => client.calls.filter(({ call }) => call === "Tray.setImage").length;
    const last = images();
    await client.page.waitForTimeout(700); // long enough for several blinks
    assert.equal(images(), last);
  });
});

test("encodes both passwords in the login code for the phone", async () => {
  await using client = await startClient();
  const readCode = async (login: QrLogin): Promise<unknown> => {
    const [payload] = await client.command(CMD.ce_encode_qrcode_json, login);
    const key = createHash("sha256").update(keys.QrPayloadKey).digest();
    const decipher = createDecipheriv("aes-256-cbc", key, Buffer.alloc(16));
    return JSON.parse(decipher.update(payload, "base64", "utf8") + decipher.final("utf8"));
  };
  const login = { Addr: "chat.firm", Port: 2004, Login: 5, Pwd: "typed", rm: 1 };
  assert.deepEqual(await readCode(login), { ...login, ServerPwd: "" });
  const profileKey = Buffer.from(readFileSync(`${client.profile}/session.key`, "utf8"), "base64").toString();
  const ServerPwd = Encrypt(profileKey, "kept");
  assert.deepEqual(await readCode({ ...login, ServerPwd }), { ...login, ServerPwd: "kept" });
});

test("survives and refuses invalid commands of the page", async () => {
  await using client = await startClient();
  const nonsense = [
    ["7040"],
    "junk",
    null,
    [],
    [CMD.ce_set_window_state],
    [CMD.ce_set_client_settings, 7],
    ["valueOf"],
  ];
  const outcomes = await client.page.evaluate((messages) => {
    for (const message of messages) orvaneHost.send("ce_CMD", message as never);
    return Promise.all(messages.map((message) => orvaneHost.invoke("ce_CMD", message as never)));
  }, nonsense);
  assert.equal(outcomes.filter((outcome) => "refused" in outcome).length, nonsense.length);
  await client.logged("Unknown CMD: valueOf");
  const answer = await client.command(CMD.ce_statistics_get, null, 0);
  assert.equal(answer, null);
});

test("logs out before the computer sleeps, and reconnects afterwards", async () => {
  await using server = await startServer();
  await using client = await startClient({ server });
  await logIn(client, "ann");
  await client.page.evaluate(() => void Object.assign(ovConst.ClientSettings, { NetworkReconnectTime: 1 }));
  const [connection] = server.clients("ann");

  const messages = await told(client, CMD.ec_drop_connect, () => client.order("power", "suspend"));
  const codes = messages.map(([code]) => code);
  assert.ok(codes.indexOf(CMD.ec_system_suspend) < codes.indexOf(CMD.ec_drop_connect));
  await told(client, CMD.ec_system_resume, () => client.order("power", "resume"));
  await loggedIn(client);
  await until("the next session", () => server.clients("ann").some((other) => other !== connection));
});

test("raises the window for a signal, without foreign keystrokes", async (t) => {
  await using server = await startServer();
  await using client = await startClient({ server });
  await logIn(client, "ann");
  server.say("boris", "ann", "Are you there?");
  await open(client, BORIS);
  await write(client, "Yes");

  await step(t, "drops keystrokes that a busy page handles late", async () => {
    await client.page.evaluate(() => (document.hasFocus = () => false));
    client.order("focus", false);
    server.say("boris", "ann", "", CMD.msgType.BEEP);
    // The window is on top once, and then no longer.
    await client.called("window.setAlwaysOnTop", 2);
    // The page has received the event, too.
    await client.page.evaluate(() => orvaneHost.invoke("getWindowWH"));
    // Keystrokes on a busy page are handled late.
    const busy = client.page.evaluate(() => {
      for (const begin = performance.now(); performance.now() - begin < 1500; );
    });
    await client.page.keyboard.type("hunter2\n");
    await busy;
    await input(client).click();
    await client.page.keyboard.type("For you");
    await holds(client, "For you");
    assert.equal(await messages(client).filter({ hasText: "hunter2" }).count(), 0);
  });

  await step(t, "drops keystrokes after a pause, and leaves messages unread", async () => {
    client.order("focus", false);
    server.say("boris", "ann", "", CMD.msgType.BEEP);
    await client.called("window.setAlwaysOnTop", 4);
    await client.page.evaluate(() => orvaneHost.invoke("getWindowWH"));
    await client.page.evaluate(() => dispatchEvent(new Event("focus")));
    await wait(1200);
    await client.page.keyboard.type("hunter2\n");
    await client.page.getByText("has come forward by itself").first().waitFor();
    server.say("boris", "ann", "Call me back");
    await client.called("Notification.show");
    await input(client).click();
    await client.page.keyboard.type(", too");
    await holds(client, "For you, too");
  });

  await step(t, "keeps keystrokes from a page of the server", async () => {
    await client.page.evaluate(() => {
      document.body.append(Object.assign(document.createElement("iframe"), { id: "board", srcdoc: "<input>" }));
      document.getElementById("board")?.setAttribute("style", "position: fixed; top: 0; left: 0; z-index: 9");
    });
    const comment = client.page.frameLocator("#board").locator("input");
    // If the user was there already, the keystrokes are accepted.
    for (const [round, isHere] of [false, true].entries()) {
      await comment.click();
      await client.page.evaluate((isHere) => (document.hasFocus = () => isHere), isHere);
      client.order("focus", false);
      server.say("boris", "ann", "", CMD.msgType.BEEP);
      await client.called("window.setAlwaysOnTop", 2 * (round + 3));
      await client.page.evaluate(() => orvaneHost.invoke("getWindowWH"));
      await client.page.keyboard.type("hunter2");
      assert.equal(await comment.inputValue(), isHere ? "hunter2" : "");
    }
    await input(client).click();
    await client.page.keyboard.type("!");
    await holds(client, "For you, too!");
    await client.page.evaluate(() => document.getElementById("board")?.remove());
  });

  await step(t, "keeps selected text while another program is used", async () => {
    await message(client, "Are you there?")
      .getByText("Are")
      .dblclick({ position: { x: 9, y: 9 } });
    for (const isFocused of [false, true]) {
      client.order("focus", isFocused);
      await client.page.waitForFunction((isFocused) => ovConst.isWindowFocused === isFocused, isFocused);
    }
    assert.match(await client.page.evaluate(() => String(getSelection())), /\w/);
  });

  await step(t, "selects no other messages if the mouse leaves the window", async () => {
    const { mouse } = client.page;
    const text = message(client, "Are you there?").getByText("Are");
    await text.hover({ position: { x: 60, y: 9 } });
    await mouse.down();
    await text.hover({ position: { x: 40, y: 9 } });
    await mouse.move(-9, (await text.boundingBox())?.y ?? 0);
    await mouse.up();
    assert.match(await client.page.evaluate(() => String(getSelection())), /^[\w ]+$/);
    // Beside the conversation is more text that can be selected.
    const fact = client.page.locator(".ov-facts > li").first();
    await text.hover({ position: { x: 80, y: 9 } });
    await mouse.down();
    await fact.hover();
    await mouse.up();
    assert.equal(await fact.evaluate((fact) => getSelection()?.containsNode(fact, true)), false);
    // The label that only screen readers read isn't copied with the value.
    await fact.hover();
    await mouse.down();
    await fact.locator(".fa").hover();
    await mouse.up();
    assert.match(await client.page.evaluate(() => String(getSelection())), /^\s*\d+$/);
  });
});

test("removes notifications of deleted messages, and at logout", async () => {
  await using server = await startServer();
  await using client = await startClient({ server, env: { XDG_CURRENT_DESKTOP: "Unity" } });
  await logIn(client, "ann");
  await client.called("app.setBadgeCount");
  await client.closeWindow();
  const { idx } = server.say("boris", "ann", "For Olena alone");
  await client.called("Notification.show");
  assert.deepEqual((await client.called("app.setBadgeCount", 2)).args, [1]);
  server.say("boris", "ann", JSON.stringify({ Idx: idx, Type: 0 }), CMD.msgType.ADM_DELETE_MESSAGE);
  await client.called("Notification.close");
  server.say("boris", "ann", "For you alone");
  await client.called("Notification.show", 2);
  client.order("tray", "Change user");
  await client.called("Notification.close", 2);
  assert.deepEqual((await client.called("app.setBadgeCount", 3)).args, [0]);
});

test("reports a profile that can't be opened, and ends", async () => {
  await using client = await startClient();
  await client.quit();
  const path = `${client.profile}/db/main.db`;
  const database = new DatabaseSync(path);
  database.exec("UPDATE system SET verdb = 10; CREATE TABLE temp_system (hindrance)");
  database.close();
  await using outdated = await startHost({ home: client.home });
  assert.equal(await outdated.exited, 1);
  assert.match(outdated.log, /Orvane can't start\nThe profile .* can't be used: there is already another table/);

  writeFileSync(path, "not a database at all");
  await using broken = await startHost({ home: client.home });
  assert.equal(await broken.exited, 1);
  assert.match(broken.log, /Orvane can't start\n.*main\.db/);
});
