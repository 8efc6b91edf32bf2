import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { startServer } from "../../demo/server.ts";
import { type Client, startClient } from "./fixtures/client.ts";
import { logIn } from "./fixtures/session.ts";
import { BORIS, messages, open } from "./fixtures/talk.ts";

declare global {
  /** The connections that the page has made since the test began to watch. */
  var connections: RTCPeerConnection[];
}

const env = {
  ORVANE_CHROMIUM: join(import.meta.dirname, "fixtures/fakeDevices"),
  ORVANE_SWITCHES: "--allow-loopback-in-peer-connection",
};

/** Ann and Boris at their computers, each with a microphone that beeps and a camera that shows a clock. */
async function twoPeople() {
  const server = await startServer();
  server.say("boris", "ann", "Hello!");
  const clients = await Promise.all([startClient({ server, env }), startClient({ server, env })]);
  const [ann, boris] = clients;
  await Promise.all([logIn(ann, "ann"), logIn(boris, "boris")]);
  for (const { page } of clients) {
    await page.evaluate(() => {
      globalThis.connections = [];
      globalThis.RTCPeerConnection = class extends RTCPeerConnection {
        constructor(config?: RTCConfiguration) {
          super(config);
          connections.push(this);
        }
      };
    });
  }
  await open(ann, BORIS);
  const end = () => Promise.all([ann.end(), boris.end(), server.close()]);
  return { server, ann, boris, [Symbol.asyncDispose]: async () => void (await end()) };
}

/** Waits until so much more has arrived: sound that isn't silence, or frames of a moving picture. */
async function receives({ page }: Client, kind: "audio" | "video"): Promise<void> {
  const measure = () =>
    page.evaluate(async (kind) => {
      const stats = [...((await connections.at(-1)?.getStats())?.values() ?? [])];
      const line = stats.find((entry) => entry.type === "inbound-rtp" && entry.kind === kind);
      return Number((kind === "audio" ? line?.totalAudioEnergy : line?.framesDecoded) ?? 0);
    }, kind);
  const before = await measure();
  const enough = kind === "audio" ? 0.001 : 5;
  for (let tries = 0; (await measure()) < before + enough; tries++) {
    assert.ok(tries < 200, `no ${kind} arrives`);
    await page.waitForTimeout(100);
  }
}

async function isFree({ page }: Client): Promise<void> {
  await page.locator("#toolStopCall, #cPanel, .ov-call-card").first().waitFor({ state: "detached" });
  const open = await page.evaluate(() => connections.filter((one) => one.connectionState !== "closed").length);
  assert.equal(open, 0);
}

test("two people talk to each other, and both find the call in their dialog", async () => {
  await using people = await twoPeople();
  const { ann, boris } = people;
  await ann.page.locator("#toolAudioCall:enabled").click();
  await boris.page.locator("#takeVoice").click();
  await Promise.all([receives(ann, "audio"), receives(boris, "audio")]);
  await ann.page.locator("#cancelCall").click();
  for (const client of [ann, boris]) {
    await messages(client).getByText("duration").waitFor();
    await isFree(client);
  }
});
