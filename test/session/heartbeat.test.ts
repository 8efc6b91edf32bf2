import assert from "node:assert/strict";
import { test } from "node:test";
import { Heartbeat } from "../../core/service/session/heartbeat.ts";

/** Returns the pings that are sent, one every ten seconds. `hasTraffic` is whether the server then sends something. */
function pings(seconds: number, hasTraffic: (second: number, asked: boolean) => boolean): string[] {
  const watch = new Heartbeat(0);
  const sent: string[] = [];
  for (let second = 10; second <= seconds; second += 10) {
    const kind = watch.nextPing(second * 1000);
    sent.push(kind);
    if (kind === "dead") break;
    if (!hasTraffic(second, kind === "question")) continue;
    if (kind === "question") watch.pongReceived();
    watch.trafficReceived(second * 1000 + 1);
  }
  return sent;
}

test("detects a dead server within a minute, but only if it answers pings", () => {
  assert.equal(pings(600, () => true).lastIndexOf("question"), 0);
  assert.ok(!pings(600, (_second, asked) => asked).includes("dead"));
  assert.ok(!pings(600, () => false).includes("dead"));
  for (const isBusy of [false, true]) {
    const vanished = pings(600, (second, asked) => (asked || isBusy) && second < 100);
    assert.equal(vanished.at(-1), "dead");
    assert.ok(vanished.length <= 16, vanished.join(" "));
  }
});

test("routes each pong to the sender of the ping", () => {
  const watch = new Heartbeat(0);
  watch.pagePinged();
  assert.equal(watch.nextPing(30_000), "question");
  watch.pagePinged();
  assert.deepEqual([watch.pongReceived(), watch.pongReceived(), watch.pongReceived()], [true, false, true]);
});
