// Takes the pictures of the window at the top of README.md, light and dark, from the demo's organisation. Run it after a
// change that is seen there: scripts/isolated node scripts/windowPictures.ts
import { startOrganisation } from "../demo/organisation/start.ts";
import { startClient } from "../test/e2e/fixtures/client.ts";
import { logIn } from "../test/e2e/fixtures/session.ts";

await using server = await startOrganisation();
await using client = await startClient({ server });
const { page } = client;
await page.setViewportSize({ width: 1280, height: 760 });
await logIn(client, "ann");
await page.locator("#leftSide .ov-item", { hasText: "New desk" }).click();
await page.mouse.move(640, 20);
await page.waitForTimeout(3000); // photos and previews arrive after the messages
for (const theme of ["light", "dark"]) {
  await page.evaluate((isDark) => {
    document.body.classList.toggle("dark", isDark);
    document.body.classList.toggle("light", !isDark);
  }, theme === "dark");
  await page.waitForTimeout(500); // colours change in a transition
  await page.screenshot({ path: `demo/pictures/window-${theme}.png` });
}
