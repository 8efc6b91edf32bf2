import { startServer } from "../../demo/server.ts";
import { startClient } from "../../test/e2e/fixtures/client.ts";
import { logIn } from "../../test/e2e/fixtures/session.ts";
import { type Benchmark, median } from "./benchmark.ts";

const texts = [
  "Good morning everyone",
  "See https://intranet.example.com/wiki/page?x=1 for the plan, thanks!",
  "Done 👍",
  "I'd only move the review after lunch, since half of the team is in the workshop until then.",
  "1. first\r\n2. second\r\n3. third",
];

export const benchmark: Benchmark = {
  name: "drawing 1,000 messages",
  against: "inserting the same finished markup",
  limit: 2,
  async measure() {
    await using server = await startServer();
    server.say("boris", "ann", "Hello!");
    await using client = await startClient({ server });
    await logIn(client, "ann");
    await client.page.locator("#dialogsListDialogs .ov-item").filter({ hasText: "Борис" }).click();
    await client.page.locator(".ov-frame:not([inert]) .msgWrap").first().waitFor();

    const measure = () =>
      client.page.evaluate((texts) => {
        const { root } = ovComponents;
        const partner = Number(root.GetChatID());
        const messages = document.querySelector<HTMLElement>(".ov-frame:not([inert]) > ._innerContainer");
        if (!messages) throw new Error("No dialog is open.");
        const timed = (draw: () => void) => {
          messages.replaceChildren();
          void messages.offsetHeight;
          const start = performance.now();
          draw();
          void messages.offsetHeight; // forces the layout
          return performance.now() - start;
        };
        const drawn = timed(() => {
          for (let Idx = 1; Idx <= 1000; Idx++) {
            const UINFrom = Idx % 5 ? partner : globalThis.ovConst.UserInfo.UIN;
            const Msg = texts[Idx % texts.length] as string;
            const dt = `01.02.2026.09.${String(Idx % 60).padStart(2, "0")}.00.000`;
            const message = {
              Idx,
              UINFrom,
              UINTo: partner,
              Nick: "Boris",
              MsgType: 1 as const,
              Msg,
              dt,
              noNotify: true,
            };
            root.$broadcast("addChatMessage", [message]);
          }
          // New messages are drawn in batches after a short delay. Removing messages draws the pending ones at once.
          root.$broadcast("clearPrivateMessages", [partner, [], false]);
        });
        const markup = messages.innerHTML;
        if (messages.childElementCount <= 1000) throw new Error("Messages are missing.");
        const inserted = timed(() => {
          messages.innerHTML = markup;
        });
        return { drawn, inserted };
      }, texts);
    const runs = [];
    for (let run = 0; run < 10; run++) runs.push(await measure());
    runs.shift(); // includes the compilation of the scripts
    const measured = median(runs.map(({ drawn }) => drawn));
    return { measured, baseline: median(runs.map(({ inserted }) => inserted)), unit: "ms" };
  },
};
