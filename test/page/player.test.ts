import assert from "node:assert/strict";
import { test } from "node:test";
import { openPage } from "./browserPage.ts";

test("plays one sound at a time, at the chosen speed and volume", async () => {
  const page = await openPage("playerPage.ts");
  const [first, second] = [page.locator(".ovPlayer").first(), page.locator(".ovPlayer").last()];
  const state = (player: typeof first) =>
    player.locator("audio").evaluate((media: HTMLAudioElement) => [media.paused, media.playbackRate, media.volume]);
  assert.equal(await first.locator("audio").getAttribute("id"), "link_a_b12");

  await first.locator(".ovPlayer__play").click();
  await page.locator(".ovPlayer[data-state-playing='1']").waitFor();
  await second.locator(".ovPlayer__play").click();
  await first.locator(".fa-play").waitFor();
  assert.deepEqual(await state(first), [true, 1, 1]);

  await first.locator(".ovPlayer__track").click();
  assert.equal(await first.locator("audio").evaluate((media: HTMLAudioElement) => Math.round(media.currentTime)), 1);
  for (const rate of [1.5, 2, 1]) {
    await first.locator(".ovPlayer__speed").click();
    assert.deepEqual(await state(first), [true, rate, 1]);
  }

  await first.locator(".ovPlayer__volume").hover();
  await first.locator(".ovPlayer__volumeSlider").fill("0.4");
  for (const volume of [0, 0.4]) {
    await first.locator(".ovPlayer__volume").click();
    assert.deepEqual(await state(first), [true, 1, volume]);
  }

  // As the browser's own controls do in full screen.
  await first.locator("audio").evaluate((media) => Object.assign(media, { muted: true, playbackRate: 2 }));
  await first.locator(".fa-volume-off").waitFor();
  await first.getByText("2x").waitFor();

  await second.locator(".fa-play").waitFor();
  assert.equal(await second.locator(".ovPlayer__fill").evaluate((fill: HTMLElement) => fill.style.width), "0%");
});
