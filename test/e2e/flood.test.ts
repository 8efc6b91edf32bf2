import assert from "node:assert/strict";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer } from "../../demo/server.ts";
import { startClient } from "./fixtures/client.ts";
import { logIn } from "./fixtures/session.ts";
import { BORIS, holds, open } from "./fixtures/talk.ts";

declare global {
  /** In the page: how many commands were handled so far, and the most between two frames. */
  var flood: { handled: number; mostPerFrame: number };
}

test("draws and takes keystrokes during a flood of commands", async () => {
  await using server = await startServer();
  for (const name of ["boris", "olena"]) server.say(name, "ann", "Hello!");
  await using ann = await startClient({ server });
  const { page } = ann;
  await logIn(ann, "ann");
  await open(ann, BORIS);

  // Each command takes 4 ms more. They are counted, since time says little on a busy computer.
  await page.evaluate(() => {
    globalThis.flood = { handled: 0, mostPerFrame: 0 };
    const handle = () => {
      flood.handled++;
      for (const end = performance.now() + 4; performance.now() < end; );
    };
    for (const event of ["changeUserState", "sc_media_call", "OnPrivateMessage"] as const) {
      ovComponents.root.$on(event, handle);
    }
    let before = 0;
    requestAnimationFrame(function count() {
      flood.mostPerFrame = Math.max(flood.mostPerFrame, flood.handled - before);
      before = flood.handled;
      requestAnimationFrame(count);
    });
  });
  const UIN = server.uin("olena");
  for (let i = 0; i < 200; i++) {
    server.say("olena", "ann", `Message ${i}`);
    server.push("ann", CMD.sc_user_state, { UIN, State: i % 2 });
    server.push("ann", CMD.sc_media_call, { MID: i, CallType: CMD.callType.VOICE, UIN, Nick: "Olena" });
    server.push("ann", CMD.sc_media_call_close, { MID: i, UIN });
  }
  await page.keyboard.type("Still here", { delay: 50 });
  await holds(ann, "Still here");
  await page.waitForFunction(() => flood.handled === 600);
  const most = await page.evaluate(() => flood.mostPerFrame);
  assert.ok(most < 40, `${most} commands were handled without a frame between them`);
});
