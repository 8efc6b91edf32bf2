import assert from "node:assert/strict";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { changePicture, directoryRecord } from "../../demo/people.ts";
import { startServer, TRIAL_PEOPLE } from "../../demo/server.ts";
import { type Client, homeFolder, startClient } from "./fixtures/client.ts";
import { hurry, logIn, reconnect } from "./fixtures/session.ts";

const [picture, newPicture] = ["boris", "leo"].map((name) =>
  readFileSync(new URL(`../../demo/pictures/${name}.jpg`, import.meta.url)),
) as [Buffer, Buffer];
const [boris, olena] = [2, 3];

test("restores names and pictures at the next login without requests", async (t) => {
  const people = TRIAL_PEOPLE.map((person) => (person.login === "boris" ? { ...person, picture } : person));
  await using server = await startServer({ people });
  const home = homeFolder(t);
  {
    await using client = await startClient({ server, home });
    await logIn(client, "ann");
    server.say("boris", "ann", "hello");
    await shows(client, boris, picture);
    changePicture(server.hub.store, boris, newPicture);
    const changed = Object.entries({ ...directoryRecord(server.hub.store, boris), DisplayName: "Boris Brown" });
    // Numbers may arrive as texts.
    server.push("ann", CMD.sc_users_changeid_data, [
      Object.fromEntries(changed.map(([name, value]) => [name, typeof value === "number" ? `${value}` : value])),
    ]);
    await shows(client, boris, newPicture);
    await client.page.locator("#dialogsListDialogs").getByText("Boris Brown").waitFor();
    await client.page.locator("#btn_HistoryDialogs").click();
    await client.page.locator("#HistoryDialogs").getByText("Boris Brown").waitFor();
    server.push("ann", CMD.sc_remove_users, { UINS: [olena] });
    await named(client, olena, "3 deleted");
    await stored(client);
    await client.quit();
  }
  const questions = [CMD.cs_get_fresh_users_data, CMD.cs_get_users_changeid_data, CMD.cs_get_user_avatars] as const;
  for (const question of questions) server.lose(question, 9);
  await using client = await startClient({ server, home });
  await logIn(client, "ann");
  await client.page.locator("#dialogsListDialogs").getByText("Boris Brown").waitFor();
  await named(client, olena, "3 deleted");
  await shows(client, boris, newPicture);
});

test("logs in with a damaged, newer or blocked cache database", async (t) => {
  await using server = await startServer();
  const home = homeFolder(t);
  {
    await using client = await startClient({ server, home });
    await logIn(client, "ann");
    await stored(client);
    await client.page.evaluate(() => void ovComponents.root.$broadcast("quitFromProgram", [true]));
    await client.exited;
  }
  const databases = join(home, "Orvane/browser/Default/IndexedDB");
  for (const file of readdirSync(databases, { recursive: true, withFileTypes: true })) {
    if (file.isFile()) writeFileSync(join(file.parentPath, file.name), "damaged");
  }
  await using client = await startClient({ server, home });
  await logIn(client, "ann");
  await hurry(client);
  await named(client, boris, "Борис Левченко");
  assert.equal(await stored(client), 3);

  const lock = (name: string, version: number, isHeld: boolean) =>
    client.page.evaluate(
      async ([name, version, isHeld]) => {
        const opening = indexedDB.open(name, version);
        await new Promise((resolve) => {
          opening.onsuccess = resolve;
        });
        if (!isHeld) opening.result.close();
      },
      [name, version, isHeld] as const,
    );
  const name = await client.page.evaluate(() => String(ovConst.UserInfo.ServID));
  await lock(name, 999, false);
  const seen = await client.page.evaluateHandle((uin) => {
    const names = new Set<string | undefined>();
    setInterval(() => names.add(ovComponents.root.$broadcast("getUserSmallInfo", [uin])?.DisplayName), 1);
    return names;
  }, boris);
  await reconnect(client, () => server.cut("ann"));
  assert.equal(await stored(client), 3);
  assert.deepEqual(await seen.evaluate((names) => [...names]), ["Борис Левченко"], "nobody loses his name meanwhile");

  await client.page.reload();
  await lock(name, 1000, true);
  // The profile keeps what was known when the program ended.
  server.lose(CMD.cs_get_fresh_users_data, 9);
  await logIn(client, "ann");
  await named(client, boris, "Борис Левченко");
  assert.equal(await stored(client), undefined);
});

async function named({ page }: Client, uin: number, name: string): Promise<void> {
  await page.waitForFunction(
    ([uin, name]) => ovComponents.root.$broadcast("getUserSmallInfo", [uin])?.DisplayName === name,
    [uin, name] as const,
  );
}

/** Returns the number of people in the page's database, once everything is written. */
function stored({ page }: Client): Promise<number | undefined> {
  return page.evaluate(async () => (await ovComponents.root.dbConnect?.all("Users"))?.length);
}

async function shows({ page }: Client, uin: number, picture: Buffer): Promise<void> {
  await page.waitForFunction(
    ([uin, data]) => {
      const spot = document.querySelector(`.mediumChatAvatar${uin}`);
      return spot && getComputedStyle(spot).backgroundImage.includes(data);
    },
    [uin, picture.toString("base64")] as const,
  );
}
