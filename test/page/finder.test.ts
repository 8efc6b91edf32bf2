import assert from "node:assert/strict";
import { test } from "node:test";
import type { OvTextFinder } from "../../core/client/modules/ovtools/widgets/textFinder.ts";
import { openPage } from "./browserPage.ts";
import type { MessagesPage } from "./messagesPage.ts";

declare const draw: MessagesPage["draw"];
declare const finder: OvTextFinder;

test("highlights found words in messages, and restores them afterwards", async () => {
  const page = await openPage("finderPage.ts");
  const search = (text: string) =>
    page.evaluate((text) => {
      finder.find(document.body, text);
      const hits = [...document.querySelectorAll("fndel")].map((hit) => hit.textContent);
      return [finder.result, ...hits];
    }, text);
  const markup = () =>
    page.evaluate(() => [...document.querySelectorAll(".messageText")].map((text) => text.innerHTML));
  await page.evaluate(() => {
    draw(
      { Idx: 1, Msg: "aaa <b>world</b>, Привіт İ" },
      { Idx: 2, Msg: "say HELLO 🙂 at http://hello.example/world?a=1&b=2" },
      { Idx: 3, Msg: "  two  blanks\r\nworldwide" },
    );
  });
  const before = await markup();

  assert.deepEqual(await search("AA"), ["1 / 1", "aa"]);
  assert.deepEqual(await search(" hello  world"), ["1 / 5", "world", "HELLO", "hello", "world", "world"]);
  assert.equal((await search("hello  world "))[0], "2 / 5");
  assert.deepEqual(await search("привіт b> İ"), ["1 / 4", "b>", "b>", "Привіт", "İ"]);
  assert.deepEqual(await search("world orldwi &"), ["1 / 4", "world", "world", "&", "worldwi"]);
  assert.deepEqual(await search("(a|"), ["0"]);
  assert.deepEqual(await search("  "), ["0"]);
  await page.evaluate(() => finder.clear());
  assert.deepEqual(await markup(), before);

  assert.deepEqual(await search("late"), ["0"]);
  await page.evaluate(() => draw({ Idx: 4, Msg: "late" }));
  assert.deepEqual(await search("late"), ["1 / 1", "late"]);
});
