import assert from "node:assert/strict";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { notificationDurationMs } from "../../core/client/source/ui/cards.ts";
import { broadcast } from "../../demo/broadcasts.ts";
import { startServer } from "../../demo/server.ts";
import { until } from "../until.ts";
import { type Client, startClient } from "./fixtures/client.ts";
import { enter, logIn } from "./fixtures/session.ts";
import { step } from "./fixtures/step.ts";
import { BORIS, card, causeEvent, confirm, holds, input, message, OLENA, open, row, write } from "./fixtures/talk.ts";

const title = ({ page }: Client) => page.locator("#displayNameChatFrame b").innerText();
const signal = CMD.msgType.BEEP;

/** Moves the page's clock on by a minute, so that the user has been idle for as long. */
async function rest({ page }: Client): Promise<void> {
  await page.evaluate(() => {
    const now = performance.now.bind(performance);
    performance.now = () => now() + 60_000;
    Object.defineProperty(Event.prototype, "timeStamp", { configurable: true, get: () => performance.now() });
  });
}

test("lets only the user move the focus", async (t) => {
  await using server = await startServer();
  const [annUin, boris] = [server.uin("ann"), server.uin("boris")];
  for (const name of ["boris", "olena"]) server.say(name, "ann", "Hello!");
  await using ann = await startClient({ server });
  const { page } = ann;

  await step(t, "closes the error of a login with Enter", async () => {
    await enter(ann, "ann", "wrong");
    await confirm(ann);
    await page.locator("vaadin-confirm-dialog").waitFor({ state: "detached" });
    await page.locator("#passwordField input:focus").waitFor();
  });
  await logIn(ann, "ann");

  await step(t, "gives the focus to a conference that the user has created", async () => {
    await page.locator("#channelManager").click();
    await page.locator("#conManagerFilterField:focus").waitFor();
    await page.keyboard.type("Lunch");
    await page.locator("#createNewConfBtn:not([disabled])").waitFor();
    await page.keyboard.press("Enter");
    await page.locator("#displayNameChatFrame").getByText("Lunch").waitFor();
    await page.locator("#enterChatTextChatFrame:focus").waitFor();
    await page.keyboard.type("Hi all");
    await holds(ann, "Hi all");
    await input(ann).fill("");
  });

  await step(t, "keeps text and calls from a dialog that opened by itself", async () => {
    await open(ann, BORIS);
    // The menu returns the focus to the list, where Space opens a dialog.
    await row(ann, BORIS).click({ button: "right" });
    const entry = page.getByRole("menuitem").first();
    await entry.waitFor();
    await page.keyboard.press("Escape");
    await entry.waitFor({ state: "detached" });
    await rest(ann);
    server.say("olena", "ann", "", signal);
    await page.locator("#displayNameChatFrame").getByText(OLENA).waitFor();
    await write(ann, "For Boris");
    await page.evaluate(() => document.querySelector("textarea")?.focus());
    await write(ann, "For Boris");
    assert.equal(await row(ann, OLENA).locator(".ov-badge").count(), 1); // still unread
    await page.keyboard.press("F5");
    // Nor does closing another window enable its input.
    await page.locator("#btn_Search").click();
    await page.locator("#globalSearch input:focus").waitFor();
    await page.keyboard.press("Escape");
    await write(ann, "For Boris");
    await holds(ann, "");
    assert.equal(await message(ann, "For Boris").count(), 0);
    await page.keyboard.press("Tab");
    await write(ann, "For Olena");
    await message(ann, "For Olena").waitFor();
    await row(ann, OLENA).locator(".ov-badge").waitFor({ state: "detached" });
  });

  await step(t, "gives no focus to what a server message opens after a click", async () => {
    await open(ann, BORIS);
    await page.evaluate((olena) => {
      const closing = new AbortController();
      const open = () => {
        closing.abort();
        ovComponents.root.$broadcast("OpenPrivate", [olena]);
      };
      ovComponents.root.$on("OnPrivateMessage", open, { signal: closing.signal });
    }, server.uin("olena"));
    await message(ann, "Hello!").click();
    server.say("boris", "ann", "Well?");
    await page.locator("#displayNameChatFrame").getByText(OLENA).waitFor();
    await page.keyboard.type("For Boris");
    assert.equal(await input(ann).inputValue(), "");
  });

  await step(t, "keeps open what has opened by itself until the user has seen it", async () => {
    await open(ann, BORIS);
    await rest(ann);
    server.push("ann", CMD.sc_tech_message, { Place: 1, ID: server.uin("olena"), Text: "L$The server stops at 4" });
    await page.locator("#displayNameChatFrame").getByText(OLENA).waitFor();
    server.say("boris", "ann", "", signal);
    await card(ann, BORIS).waitFor();
    assert.equal(await title(ann), OLENA);
    await card(ann, BORIS).click();
    await page.locator("#displayNameChatFrame").getByText(BORIS).waitFor();
  });

  await step(t, "shows a card in place of a dialog while the user reads with the wheel", async () => {
    await open(ann, BORIS);
    await rest(ann);
    await causeEvent(ann, "wheel", () => page.mouse.wheel(0, -100));
    server.say("olena", "ann", "", signal);
    await card(ann, OLENA).click();
    await page.locator("#displayNameChatFrame").getByText(OLENA).waitFor();
  });

  await step(t, "shows a card in place of a dialog while the user types", async () => {
    await open(ann, BORIS);
    await page.keyboard.type("one ");
    server.say("olena", "ann", "", signal);
    await card(ann, OLENA).waitFor();
    await page.keyboard.type("two");
    await holds(ann, "one two");
    assert.equal(await title(ann), BORIS);
    await card(ann, OLENA).click();
    await page.locator("#displayNameChatFrame").getByText(OLENA).waitFor();
    await page.keyboard.type("Here I am");
    await holds(ann, "Here I am");
    await input(ann).fill("");
  });

  await step(t, "counts messages below the visible part of the dialog as unread", async () => {
    await open(ann, BORIS);
    await server.flood("boris", "ann", 200, 40);
    const badge = row(ann, BORIS).locator(".ov-badge");
    const toEnd = page.locator("#scrollDownButton");
    await page.locator(".ov-frame:not([data-away])").hover();
    await page.mouse.wheel(0, -3000);
    await toEnd.waitFor();
    server.say("boris", "ann", "Are you there?");
    await badge.getByText("1", { exact: true }).waitFor();
    await toEnd.click();
    await badge.waitFor({ state: "detached" });
  });

  await step(t, "opens the dialog of a clicked notification", async () => {
    await open(ann, BORIS);
    await input(ann).fill("");
    await rest(ann);
    await page.evaluate(() => ovComponents.root.$broadcast("receiveBBS"));
    await page.locator("#newNotice").waitFor();
    await ann.closeWindow();
    server.say("olena", "ann", "Are you there?");
    await ann.called("Notification.show");
    ann.order("notification", "click");
    await page.locator("#displayNameChatFrame").getByText(OLENA).waitFor();
    await page.keyboard.type("Yes?");
    await holds(ann, "Yes?");
    await input(ann).fill("");
  });

  await step(t, "shows a sent message at once while the mouse moves", async () => {
    await open(ann, BORIS);
    await server.flood("boris", "ann", 200, 40);
    const hand = await page.evaluate(() => {
      const move = () => dispatchEvent(new PointerEvent("pointermove"));
      return setInterval(move, 50) as unknown as number;
    });
    await write(ann, "Fine");
    await message(ann, "Fine").waitFor();
    await page.waitForFunction(() => {
      const frame = document.querySelector(".ov-frame:not([data-away])") as HTMLElement;
      return frame.scrollHeight - frame.scrollTop - frame.clientHeight < 2;
    });
    await page.evaluate((hand) => clearInterval(hand), hand);
  });

  for (const [last, type, key] of [
    ["a letter after a click", "click", "a"],
    ["Enter, once it is over", "keydown", "Enter"],
  ] as const) {
    await step(t, `gives no focus to what opens after ${last}`, async () => {
      await open(ann, BORIS);
      await page.evaluate(
        async ([olena, type, key]) => {
          if (type === "click") document.body.dispatchEvent(new MouseEvent("click", { bubbles: true }));
          document.body.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
          await new Promise((resolve) => setTimeout(resolve, 10));
          ovComponents.root.$broadcast("OpenPrivate", [olena]);
        },
        [server.uin("olena"), type, key] as const,
      );
      await page.locator("#displayNameChatFrame").getByText(OLENA).waitFor();
      await page.keyboard.type("For Boris");
      assert.equal(await input(ann).inputValue(), "");
    });
  }

  await step(t, "keeps a page with unsaved input open", async () => {
    await page.evaluate(() => void ovComponents.root.$broadcast("setChatViewAndTools", [{ frame: "UserProfile" }]));
    await page.locator("#upWorkOffice input").fill("215");
    await rest(ann);
    server.say("olena", "ann", "", signal);
    await card(ann, OLENA).waitFor();
    assert.ok(await page.locator("#saveProfile").isVisible());
    await page.locator("#saveProfile").click();
    await page.locator("#closePage:visible").click();
  });

  const reply = page.locator("#BroadcastWindow textarea");
  const ask = (text: string) => broadcast(server.hub, boris, { people: [annUin], type: 2, text });

  await step(t, "shows broadcasts as one card while the user types", async () => {
    await open(ann, BORIS);
    await page.keyboard.type("Who ");
    ask("Who comes?");
    await card(ann, "Broadcast").waitFor();
    ask("Who sings?");
    await card(ann, "Broadcast").getByText("+1").waitFor();
    await page.keyboard.type("is there");
    await holds(ann, "Who is there");
    await card(ann, "Broadcast").click();
    for (const answer of ["I do", "Not me"]) {
      await page.locator("#BroadcastWindow textarea:focus").waitFor();
      await page.keyboard.type(answer);
      await page.locator("#closeBroadcast").click();
      if (answer === "I do") await page.getByRole("alertdialog").getByRole("button").click();
    }
    await reply.waitFor({ state: "detached" });
    await page.keyboard.type("?");
    await holds(ann, "Who is there?");
  });

  await step(t, "opens a broadcast while the user rests, and gives it no letter before Tab", async () => {
    await rest(ann);
    ask("Who eats with us?");
    await reply.waitFor();
    await page.keyboard.type("I do");
    assert.equal(await reply.inputValue(), "");
    assert.match((await reply.getAttribute("placeholder")) ?? "", /press Tab/);
    await page.keyboard.press("Tab");
    assert.match((await reply.getAttribute("placeholder")) ?? "", /Type your reply/);
    await page.keyboard.type("Me");
    assert.equal(await reply.inputValue(), "Me");
    await page.locator("#closeBroadcast").click();
    await reply.waitFor({ state: "detached" });
    await page.keyboard.type("!");
    await holds(ann, "Who is there?!");
  });

  const box = page.locator(".ov-news");

  await step(t, "shows errors as one card while the user types", async () => {
    for (const ErrNum of [5, 8, 8]) server.push("ann", CMD.sc_error, { ErrNum });
    const errors = page.locator(".ov-news-card[data-kind=error]");
    await errors.getByText("enter to a text channel (2) +1").click();
    await confirm(ann);
    await errors.getByText("announcements board", { exact: false }).waitFor();
    await page.keyboard.type("!");
    await holds(ann, "Who is there?!!");
    assert.equal(await box.count(), 0);
    await errors.getByRole("button").click();
    await confirm(ann);
    await errors.waitFor({ state: "detached" });
  });

  await step(t, "lets no card expire while the user is away", async () => {
    const expiry = await page.evaluateHandle((duration) => {
      const starts: (() => void)[] = [];
      const schedule = setTimeout;
      const record = (act: () => void, ms = 0) => (ms === duration ? starts.push(act) : schedule(act, ms));
      globalThis.setTimeout = record as typeof setTimeout;
      return { starts, end: () => Object.assign(globalThis, { setTimeout: schedule }) };
    }, notificationDurationMs);
    const start = (times: number) =>
      until(`start ${times} of the card's time`, () => expiry.evaluate(({ starts }, n) => starts.length === n, times));
    await page.keyboard.press("Shift");
    server.push("ann", CMD.sc_error, { ErrNum: 5 });
    await start(1);
    await rest(ann);
    await expiry.evaluate(({ starts }) => starts[0]?.());
    await page.keyboard.press("Shift");
    await start(2);
    await expiry.evaluate(({ starts, end }) => {
      starts[1]?.();
      end();
    });
    await card(ann, "announcements board").waitFor({ state: "detached" });
  });

  await step(t, "returns the focus when an error that opened alone is closed", async () => {
    for (const close of [() => page.keyboard.press("Escape"), () => box.getByRole("button").click()]) {
      await rest(ann);
      server.push("ann", CMD.sc_error, { ErrNum: 5 });
      await page.locator(".ov-news:not([inert])").waitFor();
      await row(ann, OLENA).click({ force: true });
      await page.keyboard.type("For Olena");
      await close();
      await box.waitFor({ state: "detached" });
      await page.keyboard.type(".");
    }
    await holds(ann, "Who is there?!!..");
  });

  await step(t, "answers a question that opened alone with Esc only after Tab", async () => {
    await rest(ann);
    const answer = page.evaluate(() => ovService.reloadClientDialog());
    await page.locator(".ov-news:not([inert])").waitFor();
    await page.keyboard.press("Escape");
    await page.keyboard.press("Tab");
    await page.locator(".ov-news-box:focus").waitFor();
    await page.keyboard.press("Escape");
    assert.equal(await answer, false);
  });
});
