import assert from "node:assert/strict";
import { test } from "node:test";
import { openPage } from "./browserPage.ts";

test("a long list that is scrolled all day stays as small as it was", async () => {
  const page = await openPage("longListPage.ts");
  const sizes = await page.evaluate(() => {
    const { element } = list;
    return [50, 100, 15_000, 14_990, 3, 50].map((row) => {
      list.reveal(row);
      const rows = [...element.querySelectorAll("p")].map(({ textContent }) => Number(textContent));
      const isWhole = rows.includes(row) && rows.every((item, at) => at === 0 || item === (rows[at - 1] ?? 0) + 1);
      return [isWhole, element.firstElementChild?.childNodes.length, rows.length];
    });
  });
  assert.ok(sizes.every(([isWhole]) => isWhole));
  assert.deepEqual(sizes.at(-1), sizes[0]);
});
