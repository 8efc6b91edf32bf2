import assert from "node:assert/strict";
import { test } from "node:test";
import { openPage } from "./browserPage.ts";

test("doesn't grow when a long list is scrolled again and again", async () => {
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

test("keeps the focus in a list whose rows move and leave the view", async () => {
  const page = await openPage("longListPage.ts");
  const focused = await page.evaluate(() => {
    const { element } = list;
    list.reveal(0);
    element.querySelector("p")?.focus();
    list.items = [2, 1, 0, ...list.items.slice(3)];
    const moved = document.activeElement?.textContent;
    list.reveal(15_000);
    return [moved, document.activeElement === element];
  });
  assert.deepEqual(focused, ["0", true]);
});
