import assert from "node:assert/strict";
import { afterEach, mock, test } from "node:test";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { MediaAccessGuard } from "../../core/client/modules/ovtools/media/accessGuard.ts";
import { OvMediaSession } from "../../core/client/modules/ovtools/media/mediaSession.ts";
import { connectedToCentre } from "../../core/client/modules/ovtools/media/personMask.ts";
import { analyzeText, render } from "../../core/client/modules/ovtools/media/webrtcLogAnalyzer.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";

afterEach(() => mock.reset());

test("gives the media to one call at a time, and cancels older requests", () => {
  const session = new OvMediaSession();
  const { PRIVATE, VOICE_CONF } = session.KIND;
  const heard: (string | undefined)[] = [];
  session.onChange(() => {
    throw new Error("a broken listener");
  });
  mock.method(console, "error", () => {});
  session.onChange((now) => heard.push(now && `${now.kind} ${now.id} ${now.phase}`));

  const first = session.acquire(VOICE_CONF, 15);
  assert.equal(session.acquire(VOICE_CONF, 15), 0);
  assert.deepEqual([session.isBusyFor(VOICE_CONF, "15"), session.isBusyFor(PRIVATE, 15)], [false, true]);
  const second = session.renew(first);
  assert.deepEqual([session.isCurrent(first), session.activate(first), session.release(first)], [false, false, false]);
  assert.ok(session.activate(second) && session.activate(second) && session.release(second));
  assert.ok(session.acquire(PRIVATE, 2) > second);
  const conference = "voiceConf 15";
  assert.deepEqual(heard, [
    `${conference} pending`,
    `${conference} pending`,
    `${conference} active`,
    undefined,
    "private 2 pending",
  ]);
});

test("stops a call for forbidden devices, but not for missing ones", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const devices = { microphone: "granted", kinds: ["audioinput"] };
  t.mock.getter(globalThis, "navigator", () => ({
    permissions: { query: async () => ({ state: devices.microphone }) },
    mediaDevices: { enumerateDevices: async () => devices.kinds.map((kind) => ({ kind })) },
  }));
  const check = async (type: number, options?: ConstructorParameters<typeof MediaAccessGuard>[0]) => {
    const { status, canContinue, blocked } = await new MediaAccessGuard(options).checkCallAccess(type);
    return [status, canContinue, blocked];
  };
  assert.deepEqual(await check(0), ["ok", true, []]);
  assert.deepEqual(await check(1), ["not_found", true, []]);
  assert.deepEqual(await check(1, { allowPartialMedia: false }), ["not_found", false, ["camera"]]);
  assert.deepEqual(await check(2), ["cancelled", false, ["screen"]]);
  devices.microphone = "denied";
  assert.deepEqual(await check(0), ["denied", false, ["microphone"]]);

  // The system never answers, and a second check starts.
  const guard = new MediaAccessGuard({ requestSystemAccess: () => new Promise(() => {}) });
  const silent = guard.checkCallAccess(0);
  assert.equal((await guard.checkCallAccess(0)).status, "busy");
  t.mock.timers.tick(30_000);
  assert.equal((await silent).devices[0]?.reason, "system_access_timeout");
});

test("keeps the person in the middle sharp", () => {
  const cells = (text: string) => Uint8Array.from(text.replace(/\s/g, ""), Number);
  const people = cells("110000 110011 000011 001011 001000 001000");
  assert.deepEqual(connectedToCentre(people, 6), cells("000000 000000 000000 001000 001000 001000"));
  assert.equal(connectedToCentre(new Uint8Array(36), 6), undefined);
});

test("reads from a log how calls were connected, and what to change", () => {
  ovConst.LMSG_common = { 2303: "Nobody connected", 2304: "%s without an end", 2305: "no route" };
  const log = `[2026.06.15 10:00:00] [log]: The host says something
[2026.06.15 10:00:01] [important]: [console.log ]: Start call config: {"iceTransportPolicy":"all","iceServers":[{"urls":["stun:a:1","turn:a:1"]}]}
[2026.06.15 10:00:01] [important]: [console.log ]: OUTGOING ICE [host/udp] 10.0.0.5:5000 — candidate:1
[2026.06.15 10:00:01] [important]: [console.log ]: OUTGOING ICE [host/udp] 10.0.0.5:5000 — candidate:1
[2026.06.15 10:00:02] [important]: [console.log ]: OnIceCandidateError (code:701) Failed
[2026.06.15 10:00:02] [important]: [console.log ]: hostCandidate: 10.0.0.x:1
[2026.06.15 10:00:02] [important]: [console.log ]: url turn:a:1
[2026.06.15 10:00:03] [important]: [console.log ]: SELECTED PAIR: local=A/1/host/udp remote=B/srflx/udp state=succeeded rtt=0.04
[2026.06.15 10:00:09] [important]: [console.log ]: State changed to: 10
[2026.06.15 10:00:09] [important]: [console.log ]: Exit from MID: 7
[2026.06.15 10:00:09] [important]: [console.log ]: Hang Up Call
10:00:10.5 log Start call config: {"cut
10:00:11 log ICE connection state change: failed`;
  const [call, broken] = analyzeText(log);
  assert.deepEqual(
    [call?.mid, call?.durationMs, call?.pathClass, call?.endReason, call?.errors[0]?.url],
    ["7", 8000, "P2P_SRFLX", "hang_up", "turn:a:1"],
  );
  assert.deepEqual([broken?.pathClass, broken?.endReason, broken?.config], ["NO_CONNECTION", "error", undefined]);
  const printed = render(analyzeText(log)).join("\n");
  for (const line of [
    "Config: policy=all, servers=[stun:a:1, turn:a:1]",
    "  host  udp    10.0.0.5:5000  2",
    "  1      701   no route",
    "  +8.000s  callState  10 (outgoing_call_my_close)",
    "=== Summary (2 calls) ===",
    "  Avg RTT       40ms (good)",
    "Recommendations: none",
  ]) {
    assert.ok(printed.includes(line), `${line}\n${printed}`);
  }
  assert.deepEqual(render(analyzeText("nothing")), ["=== Summary ===", "No call sessions found."]);
});
