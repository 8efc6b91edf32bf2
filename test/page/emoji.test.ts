import assert from "node:assert/strict";
import { readdirSync } from "node:fs";
import { test } from "node:test";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { characterOf, OvEmojiList } from "../../core/client/modules/ovtools/ovRenderer/ovEmojiList.ts";

const folder = new URL("../../core/client/modules/smileys/", import.meta.url);

test("offers emoji that have a picture, the user's favourites first", (context) => {
  context.mock.timers.enable({ apis: ["setTimeout"] });
  const saved: string[] = [];
  let stored: unknown = null;
  const list = new OvEmojiList({ save: (counts) => saved.push(counts), load: (take) => take(stored) });

  const pictures = list.getPlainList().map((code) => `${code.toString(16).toUpperCase().padStart(4, "0")}.png`);
  assert.deepEqual(
    pictures.toSorted(),
    readdirSync(folder)
      .filter((name) => name.endsWith(".png"))
      .toSorted(),
  );
  assert.equal(pictures.length, 1006);
  const characters = list.getAllEmoji().map(characterOf);
  assert.equal(new Set(characters).size, 663);
  assert.ok(characters.every((character) => list.getPlainList().includes(character.codePointAt(0) as number)));
  assert.deepEqual(
    [1, 2, 3, 4, 5, 6, 7, 8].map((number) => list.getPackage(number).length),
    [87, 50, 24, 66, 120, 65, 251, 0],
  );

  const favourites = () => list.getFavorites(3).map(characterOf).join("");
  list.trackEmojisInText("no emoji 1 #");
  list.trackEmojisInText("😀 and 👍🏽 and 👍"); // a skin tone counts for nothing
  context.mock.timers.tick(1000);
  list.trackEmojisInText("😀❤️");
  assert.equal(favourites(), "😀👍❤");
  context.mock.timers.tick(1000);
  assert.deepEqual(saved, ['{"😀":2,"👍":2,"❤":1}']);

  list.load();
  assert.equal(favourites(), "😀👍❤");
  stored = '{"🍺":4,"👍":4}';
  list.load();
  assert.equal(favourites(), "🍺👍");
  stored = "spoiled";
  list.load();
  assert.equal(favourites(), "");
});
