import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { addConference } from "../../demo/conferences.ts";
import { startServer } from "../../demo/server.ts";
import { until } from "../until.ts";
import { type Client, homeFolder, startClient } from "./fixtures/client.ts";
import { hurry, loggedIn, logIn } from "./fixtures/session.ts";
import { message, messages } from "./fixtures/talk.ts";

const words = Number(process.env.ORVANE_TALK_LENGTH ?? 40);
const frame = ".ov-frame:not([data-away])";

test("keeps a conversation complete over restarts of server and client", async (t) => {
  const home = homeFolder(t);
  const file = join(home, "server.db");
  let server = await startServer({ file });
  t.after(() => server.close());
  const members = [server.uin("ann"), server.uin("boris")];
  addConference(server.hub.store, { name: "Team", owner: members[0] as number, members });
  server.say("boris", "ann", "Hello!");

  await using ann = await startClient({ server });
  let boris = await startClient({ server, home });
  t.after(() => boris.end());
  await boris.page.getByRole("checkbox", { name: "Connect automatically" }).check();
  await Promise.all([logIn(ann, "ann"), logIn(boris, "boris")]);
  await Promise.all([hurry(ann), hurry(boris)]);

  const said = { Team: [] as string[], private: [] as string[] };
  for (let i = 1; i <= words; i++) {
    const place = Math.floor(i / 5) % 2 ? "Team" : "private";
    await Promise.all([
      open(ann, place === "Team" ? place : "Борис"),
      open(boris, place === "Team" ? place : "Ann Miller"),
    ]);
    const text = `word ${i}.`;
    said[place].push(text);
    if (i === Math.floor(words / 3)) {
      await server.close();
      const restart = startServer({ file, port: server.port }).then((next) => {
        server = next;
      });
      await say(ann, text);
      await restart;
    } else if (i === Math.floor(words / 2)) {
      await boris.end(); // killed, not asked
      await say(ann, text);
      boris = await startClient({ home });
      await loggedIn(boris);
      await hurry(boris);
    } else {
      await say(i % 2 ? ann : boris, text);
    }
  }

  for (const [client, partner] of [
    [ann, "Борис"],
    [boris, "Ann Miller"],
  ] as const) {
    assert.deepEqual(await wholeTalk(client, "Team", said.Team), said.Team);
    assert.deepEqual(await wholeTalk(client, partner, said.private), said.private);
  }
});

async function open({ page }: Client, name: string): Promise<void> {
  const title = page.locator("#displayNameChatFrame").getByText(name);
  if (await title.isVisible()) return;
  await page.locator(".ov-item-title").filter({ hasText: name }).click();
  await title.waitFor();
}

/** Writes as a person does, who sends a returned text again. */
async function say({ page }: Client, text: string): Promise<void> {
  const input = page.locator("#enterChatTextChatFrame");
  const sent = page.locator(`${frame} .messageMy`).getByText(text, { exact: true });
  await input.fill(text);
  await input.press("Enter");
  await until(`"${text}" among the sent messages`, async () => {
    if (await sent.isVisible()) return true;
    // An unsent text stays in the input, and the next one begins on a new line.
    if ((await input.inputValue()).trimEnd() === text && (await page.evaluate(() => ovConst.LoggedIn)))
      await input.press("Enter");
    return false;
  });
}

/** Returns all messages of the dialog, read back to the first one. */
async function wholeTalk(client: Client, name: string, expected: string[]): Promise<string[]> {
  await open(client, name);
  const texts = client.page.locator(`${frame} .messageText`).getByText(/^word \d+\.$/);
  await texts.filter({ hasText: expected.at(-1) as string }).waitFor();
  await client.page.locator(frame).hover();
  await until(`"${expected[0]}" of ${name}`, async () => {
    await client.page.mouse.wheel(0, -100_000);
    return texts.filter({ hasText: expected[0] as string }).count();
  });
  return texts.allInnerTexts();
}

test("keeps few of hundreds of visited dialogs drawn", async () => {
  const others = Array.from({ length: 52 }, (_, index) => ({
    login: `colleague${index}`,
    name: `Colleague ${index}.`,
  }));
  await using server = await startServer({ people: [{ login: "ann", password: "ann" }, ...others] });
  for (const { login, name } of others) server.say(login, "ann", `I am ${name}`);
  await using ann = await startClient({ server });
  await logIn(ann, "ann");
  for (const { login, name } of others) {
    await ann.page.evaluate((uin) => ovComponents.root.$broadcast("OpenPrivate", [uin]), server.uin(login));
    await message(ann, `I am ${name}`).waitFor();
  }
  assert.equal(await ann.page.locator(".ov-frame").count(), 50);
  const later = Array.from({ length: 30 }, (_, index) => `Still there? ${index}.`);
  for (const text of later) server.say("colleague0", "ann", text);
  const unseen = ann.page.locator(`#UIN-${server.uin("colleague0")} .msgWrap`);
  await unseen.filter({ hasText: later.at(-1) as string }).waitFor({ state: "attached" });
  assert.ok((await unseen.count()) <= 20);
  await ann.page.evaluate((uin) => ovComponents.root.$broadcast("OpenPrivate", [uin]), server.uin("colleague0"));
  await message(ann, "I am Colleague 0.").waitFor();
  assert.deepEqual(await messages(ann).locator(".messageText").allInnerTexts(), ["I am Colleague 0.", ...later]);
});

test("lays out few messages far back, and shows all on the way down", async () => {
  await using server = await startServer();
  for (let i = 1; i <= 700; i++) server.say("boris", "ann", `word ${i}.`);
  await using ann = await startClient({ server });
  const { page } = ann;
  await logIn(ann, "ann");
  await open(ann, "Борис");
  await message(ann, "word 700.").waitFor();
  const unread = page.locator(`#dUIN-${server.uin("boris")} .ov-badge`);
  const laidOut = () => messages(ann).filter({ visible: true });
  const climb = async () => {
    await page.locator(frame).hover();
    await until("the first message", async () => {
      await page.mouse.wheel(0, -100_000);
      return message(ann, "word 1.").count();
    });
  };
  await page.context().grantPermissions(["clipboard-read"]);
  const copy = async (expected: RegExp) => {
    await page.keyboard.press("Control+c");
    await until(`${expected} in the clipboard`, async () =>
      expected.test(await page.evaluate(() => navigator.clipboard.readText())),
    );
  };
  await message(ann, "word 700.").click();
  await climb();
  assert.equal(await messages(ann).count(), 700);
  assert.ok((await laidOut().count()) < 500);
  // What the user selects and copies includes the others.
  await message(ann, "word 1.").click({ modifiers: ["Shift"] });
  await copy(/word 2\..*word 699\./s);
  // The panel contains text, which would extend the next selection beyond the messages.
  await page.getByRole("button", { name: "Close the panel" }).click();
  await message(ann, "word 1.").click();
  await climb();
  await page.keyboard.press("Control+a");
  await copy(/word 1\..*word 700\./s);
  await message(ann, "word 1.").click();
  await climb();

  // Messages that arrive meanwhile stay unread.
  server.say("boris", "ann", "word 701.");
  await unread.waitFor();
  assert.equal(await message(ann, "word 701.").isVisible(), false);
  const seen = new Set<string>();
  await until("the last message", async () => {
    for (const text of await laidOut().locator(".messageText").allInnerTexts()) seen.add(text);
    await page.mouse.wheel(0, 2000);
    return page.locator("#scrollDownButton").isHidden();
  });
  assert.deepEqual(
    [...seen],
    Array.from({ length: 701 }, (_, i) => `word ${i + 1}.`),
  );
  await unread.waitFor({ state: "detached" });
  // The selection starts in the first message, where the user has clicked.
  await message(ann, "word 701.").click({ modifiers: ["Shift"] });
  await copy(/word 2\..*word 700\./s);

  // The button scrolls there immediately, and distant messages above are removed.
  server.say("boris", "ann", "word 702.");
  await message(ann, "word 1.").waitFor({ state: "detached" });
  await climb();
  server.say("boris", "ann", "word 703.");
  await unread.waitFor();
  // Until the wheel has come to rest.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 500)));
  await page.locator("#scrollDownButton").click();
  await page.locator("#scrollDownButton").waitFor({ state: "hidden" });
  await unread.waitFor({ state: "detached" });
  assert.ok(await message(ann, "word 703.").isVisible());
  assert.ok((await messages(ann).count()) <= 200);

  // So does dragging the scroll bar from top to bottom.
  await climb();
  await until("the top", async () => {
    await page.mouse.wheel(0, -100_000);
    return page.locator(frame).evaluate(({ scrollTop }) => scrollTop === 0);
  });
  const { x = 0, y = 0, width = 0, height = 0 } = (await page.locator(frame).boundingBox()) ?? {};
  await page.mouse.move(x + width - 5, y + 20); // below its arrow
  await page.mouse.down();
  await page.mouse.move(x + width - 5, y + height, { steps: 30 });
  await message(ann, "word 703.").waitFor();
  await page.mouse.up();

  // A selection that is dragged from there to the first message contains all between them.
  await message(ann, "word 703.").hover();
  await page.mouse.down();
  await climb();
  await message(ann, "word 1.").hover();
  await page.mouse.up();
  await copy(/word 2\..*word 702\./s);
});
