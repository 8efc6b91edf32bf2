import assert from "node:assert/strict";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { broadcast } from "../../demo/news.ts";
import { startServer } from "../../demo/server.ts";
import { type Client, startClient } from "./fixtures/client.ts";
import { logIn } from "./fixtures/session.ts";
import { BORIS, holds, input, message, OLENA, open, row, write } from "./fixtures/talk.ts";

const title = ({ page }: Client) => page.locator("#displayNameChatFrame b").innerText();
const signal = CMD.msgType.BEEP;

/** As if he had used the window long ago: the page's clock goes on by a minute, and the hand rests. */
async function rest({ page }: Client): Promise<void> {
  await page.evaluate(() => {
    const now = performance.now.bind(performance);
    performance.now = () => now() + 60_000;
  });
}

test("only its user moves the keyboard", async (t) => {
  await using server = await startServer();
  const [annUin, boris] = [server.uin("ann"), server.uin("boris")];
  for (const name of ["boris", "olena"]) server.say(name, "ann", "Hello!");
  await using ann = await startClient({ server });
  const { page } = ann;
  await logIn(ann, "ann");

  await t.test("a conference that he has asked the server for has the keyboard when it comes", async () => {
    await page.locator("#channelManager").click();
    await page.locator("#conManagerFilterField:focus").waitFor();
    await page.keyboard.type("Lunch");
    await page.keyboard.press("Enter");
    await page.locator("#displayNameChatFrame").getByText("Lunch").waitFor();
    await page.keyboard.type("Hi all");
    await holds(ann, "Hi all");
    await input(ann).fill("");
  });

  await t.test("a dialog that has opened by itself takes no letter, call or focus before he goes into it", async () => {
    await open(ann, BORIS);
    await rest(ann);
    server.say("olena", "ann", "", signal);
    await page.locator("#displayNameChatFrame").getByText(OLENA).waitFor();
    await page.evaluate(() => document.querySelector("textarea")?.focus());
    await write(ann, "For Boris");
    assert.equal(await row(ann, OLENA).locator(".ov-badge").count(), 1); // he hasn't seen it
    await page.keyboard.press("F5");
    // Nor does it become his by what he closes.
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

  await t.test("nothing that the server sends is an answer to his last press, whoever forgets to say so", async () => {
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

  await t.test("while he uses the window a card tells of what would open, and a click on it does", async () => {
    await open(ann, BORIS);
    await page.keyboard.type("one ");
    server.say("olena", "ann", "", signal);
    const card = page.locator("vaadin-notification-card").getByRole("button", { name: OLENA });
    await card.waitFor();
    await page.keyboard.type("two");
    await holds(ann, "one two");
    assert.equal(await title(ann), BORIS);
    await card.click();
    await page.locator("#displayNameChatFrame").getByText(OLENA).waitFor();
    await page.keyboard.type("Here I am");
    await holds(ann, "Here I am");
    await input(ann).fill("");
  });

  await t.test("a click on a notification leads into its dialog, whatever has opened before", async () => {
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

  await t.test("he sees at once what he has sent, though his mouse never rests", async () => {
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

  await t.test("a broadcast and an error leave him his sentence, and are answered by none of its keys", async () => {
    await open(ann, BORIS);
    await page.keyboard.type("Who ");
    broadcast(server.hub, boris, { people: [annUin], type: 2, text: "Who comes?" });
    const reply = page.locator("#BroadcastWindow textarea");
    await reply.waitFor();
    await write(ann, "is there");
    await holds(ann, "Who is there");
    assert.equal(await message(ann, "Who is there").count(), 0);
    for (const key of ["Tab", "Tab"]) await page.keyboard.press(key);
    await page.keyboard.type("I do");
    assert.equal(await reply.inputValue(), "I do");
    await page.locator("#closeBroadcast").click();
    await page.locator("#BroadcastWindow").waitFor({ state: "detached" });

    await input(ann).focus();
    await page.evaluate(() => ovComponents.root.$broadcast("ErrorMsg", [5, "Not possible"]));
    const box = page.getByRole("alertdialog");
    await box.waitFor();
    await write(ann, "?");
    await message(ann, "Who is there?").waitFor();
    // Esc leaves what he has begun, then the error.
    await page.keyboard.press("ArrowUp");
    const change = page.locator("#editMessageWrapper");
    await change.waitFor();
    await page.keyboard.press("Escape");
    await change.waitFor({ state: "detached" });
    assert.ok(await box.isVisible());
    // A click that the box keeps from another dialog ends what he writes in this one.
    await page.locator(".ov-news:not([inert])").waitFor();
    await row(ann, OLENA).click({ force: true });
    await write(ann, "For Olena");
    await holds(ann, "");
    await page.keyboard.press("Escape");
    await box.waitFor({ state: "detached" });
    assert.equal(await message(ann, "For Olena").count(), 0);
    assert.ok(await page.evaluate(() => ovConst.mainWindowSate.visible));
  });
});
