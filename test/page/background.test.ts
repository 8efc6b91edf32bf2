import assert from "node:assert/strict";
import { test } from "node:test";
import type { BackgroundPage } from "./backgroundPage.ts";
import { openPage } from "./browserPage.ts";

declare const start: BackgroundPage["start"];
declare const behind: BackgroundPage["behind"];
declare const picture: BackgroundPage["picture"];
declare const prepareCustomImage: BackgroundPage["prepareCustomImage"];

test("shows a background in one dialog or in all, also after a restart", async () => {
  const page = await openPage("backgroundPage.ts");
  const seen = await page.evaluate(async () => {
    const first = start();
    const seen: string[] = [];
    const look = async (backgrounds = first) => {
      seen.push(`${await behind(backgrounds, "UIN-1")} ${await behind(backgrounds, "UIN-2")}`);
    };
    await look();
    await first.commit("UIN-2", { type: "preset", src: "paws", mode: "tile" }, false);
    await look();
    await first.commit("UIN-2", { type: "preset", src: "stars", mode: "tile" }, true);
    await first.commit("UIN-1", null, false);
    await look();
    first.preview({ type: "preset", src: "music", mode: "cover" });
    const restarted = start();
    // The next dialog opens before the saved choices have loaded.
    void restarted.apply("UIN-1");
    seen.push(await behind(restarted, "UIN-2"));
    await look(restarted);
    const own = await prepareCustomImage(await picture("wide.PNG", 4000, 1000));
    await first.commit("UIN-1", { type: "custom", src: own, mode: "cover" }, false);
    await look();
    const image = new Image();
    image.src = own;
    await image.decode();
    const pen = new OffscreenCanvas(1, 1).getContext("2d");
    pen?.drawImage(image, 0, 0);
    seen.push(`${image.width}x${image.height} ${pen?.getImageData(0, 0, 1, 1).data.join()}`);
    return seen;
  });
  assert.deepEqual(seen, [
    "| |",
    "| paws.svg|",
    "| stars.svg|",
    "stars.svg|",
    "| stars.svg|",
    "|data:image stars.svg|",
    "1920x480 255,255,255,255",
  ]);
});
