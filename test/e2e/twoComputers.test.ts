import assert from "node:assert/strict";
import { test } from "node:test";
import { startServer } from "../../demo/server.ts";
import { until } from "../until.ts";
import { type Client, startClient } from "./fixtures/client.ts";
import { hurry, loggedIn, logIn } from "./fixtures/session.ts";
import { step } from "./fixtures/step.ts";
import { BORIS, open, openBroadcast, row } from "./fixtures/talk.ts";

test("syncs two computers of the same user", async (t) => {
  await using server = await startServer();
  server.say("boris", "ann", "Hello!");
  await using office = await startClient({ server });
  await using home = await startClient({ server });
  await Promise.all([logIn(office, "ann"), logIn(home, "ann")]);

  const profile = () =>
    server.hub.store.row<{ name: string; profile: string; state: number }>(
      "SELECT name, profile, state FROM people WHERE uin = ?",
      server.uin("ann"),
    );
  const count = (name: string) => home.calls.filter(({ call }) => call === name).length;

  await step(t, "removes the notification of a message read on the other computer", async () => {
    home.order("focus", false);
    await home.page.waitForFunction(() => !ovConst.isWindowFocused);
    server.say("boris", "ann", "Are you there?");
    await home.called("Notification.show");
    const closed = count("Notification.close");
    await open(office, BORIS);
    await home.called("Notification.close", closed + 1);
  });

  await step(t, "keeps messages unread while the user is away from an open dialog", async () => {
    office.order("idle", 100_000);
    await until("the state Away", () => profile()?.state === 1);
    server.say("boris", "ann", "Gone already?");
    const unread = [home, office].map((client) => row(client, BORIS).locator(".ov-badge"));
    for (const badge of unread) await badge.waitFor();
    office.order("idle", 0);
    for (const badge of unread) await badge.waitFor({ state: "detached" });
  });

  await step(t, "saves only the changes made on each computer", async () => {
    const field = ({ page }: Client, name: string) => page.locator(`#up${name} input`);
    const save = async ({ page }: Client) => {
      await page.keyboard.press("Enter");
      await page.locator("#saveProfile").waitFor({ state: "detached" });
    };
    for (const { page } of [office, home]) {
      await page.evaluate(() => void ovComponents.root.$broadcast("setChatViewAndTools", [{ frame: "UserProfile" }]));
    }
    await field(home, "WorkCity").fill("Kyiv");
    await field(office, "Nick").fill("Ann Stone");
    await save(office);
    await home.page.locator("#ownHead", { hasText: "Ann Stone" }).waitFor();
    await home.page.waitForFunction(
      () => document.querySelector<HTMLInputElement>("#upNick input")?.value === "Ann Stone",
    );
    // The name is never empty or reduced to its first letter.
    await field(home, "Nick").press("End");
    for (const _letter of "Ann Stone") await field(home, "Nick").press("Backspace");
    await save(home);
    assert.equal(profile()?.name, "Ann Stone");
    assert.equal(profile()?.profile, '{"Birthday":"01.01.1900","WorkCity":"Kyiv"}');
  });

  await step(t, "removes what was read meanwhile after a reconnect", async () => {
    const shown = count("Notification.show");
    server.say("boris", "ann", "Shall we meet?");
    await home.called("Notification.show", shown + 1);
    server.announce("boris", "Who comes?");
    await Promise.all([home, office].map(openBroadcast));
    await hurry(home);
    const session = await home.page.evaluate(() => ovConst.SessionID);
    home.order("power", "suspend");
    await office.page.locator("#BroadcastWindow textarea").fill("I do");
    await office.page.locator("#closeBroadcast").click();
    await office.page.locator("#BroadcastWindow").waitFor({ state: "detached" });
    await open(office, BORIS);
    await row(office, BORIS).locator(".ov-badge").waitFor({ state: "detached" });
    const before = count("Notification.close");
    home.order("power", "resume");
    await loggedIn(home, session);
    await home.called("Notification.close", before + 1);
    await home.page.locator("#closeBroadcast").click();
    await home.page.locator("#BroadcastWindow").waitFor({ state: "detached" });
  });

  await step(t, "shows a user as online who uses one of the computers", async () => {
    office.order("idle", 100_000);
    await until("the state Away", () => profile()?.state === 1);
    await home.page.evaluate(() => {
      const now = performance.now.bind(performance);
      performance.now = () => now() + 3_600_000;
    });
    home.order("focus", true);
    await until("the state Online", () => profile()?.state === 0);
  });
});
