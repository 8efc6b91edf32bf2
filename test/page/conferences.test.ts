import assert from "node:assert/strict";
import { test } from "node:test";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { fitTiles } from "../../core/client/modules/ovtools/media/tileLayout.ts";
import { WebinarCopy } from "../../core/client/modules/ovtools/media/webinarCopy.ts";
import {
  createInitialState,
  participantOf,
  reduceWebinarState,
  type WebinarAction,
  type WebinarActionName,
  type WebinarState,
} from "../../core/client/modules/ovtools/media/webinarState.ts";

const [ann, boris, olena] = [1, 2, 3];
let actions = 0;

function action(originUIN: number, action: WebinarActionName, payload = {}, more = {}): WebinarAction {
  const about = { scope: "webinar", ver: 1, confUID: "7", actionId: `a${++actions}`, ts: 5 } as const;
  return { ...about, action, originUIN, originCID: `c${originUIN}`, payload, ...more };
}
const after = (state: WebinarState, ...all: WebinarAction[]) => all.reduce(reduceWebinarState, state);
const grants = (state: WebinarState) =>
  Object.fromEntries(
    Object.values(state.participants).map(({ uin, grant, mediaSource }) => [uin, `${grant} ${mediaSource}`]),
  );

const copyOf = (self: number, earlier?: WebinarState, tell = () => {}) =>
  new WebinarCopy({ confUID: 7, creator: ann, self, earlier, changed() {}, tell });
const present = (...uins: number[]) => uins.map((UIN) => ({ UIN, CID: `c${UIN}` }));
const telling = (origin: number, state: unknown) => action(origin, "webinar.state.snapshot", { state });

/** Returns a webinar that Ann leads, in which Boris has been given the stage. */
function webinar(): WebinarState {
  return after(
    createInitialState(7, ann),
    action(ann, "webinar.organizer.joined"),
    action(ann, "webinar.media.stateChange", { mediaSource: "screen" }),
    action(boris, "webinar.request.create", { requestId: "r1", requestedGrant: "media" }),
    action(boris, "webinar.request.create", { requestId: "r2", requestedGrant: "voice" }),
    action(ann, "webinar.request.approve", { requestId: "r1", granted: "media" }),
  );
}

test("allows one presenter at a time, and no requests of speakers", () => {
  const state = webinar();
  assert.deepEqual(grants(state), { 1: "none none", 2: "media unknown" });
  assert.deepEqual([state.mediaPresenterUIN, state.requests, state.voiceSpeakerUINs], ["2", [], ["2"]]);
  const again = after(
    state,
    action(boris, "webinar.request.create", { requestId: "r3" }),
    action(ann, "webinar.request.approve", { requestId: "r1", granted: "voice" }),
    action(boris, "webinar.mic.stateChange", { micState: "unmuted" }),
    action(ann, "webinar.grant.revoke", { targetUIN: 2, revoke: "voice" }),
  );
  assert.deepEqual(
    [again.requests, again.mediaPresenterUIN, participantOf(again, boris)?.micState],
    [[], "2", "muted"],
  );
});

test("applies an action once, in its webinar, within 500 others", () => {
  const state = webinar();
  const mute = action(ann, "webinar.mic.forceMute", { targetUIN: "2" });
  const next = reduceWebinarState(state, mute);
  assert.notEqual(next, state);
  for (const void_ of [
    mute,
    { ...mute, actionId: "", confUID: "8" },
    { ...mute, actionId: "", scope: "other" as "webinar" },
    { ...mute, actionId: "", action: "webinar.unknown" },
    { ...mute, actionId: "a".repeat(101) },
    action(boris, "webinar.mic.forceMute", { targetUIN: "2" }),
  ]) {
    assert.equal(reduceWebinarState(next, void_), next);
  }
  const many = Array.from({ length: 500 }, () => action(ann, "webinar.mic.forceMute", { targetUIN: "9" }));
  const later = after(next, ...many);
  assert.equal(later.appliedActionsOrder.length, 500);
  assert.notEqual(reduceWebinarState(later, mute), later);
});

test("accepts no requests until the organizer is back", () => {
  const asked = after(webinar(), action(olena, "webinar.request.create", { requestId: "r4" }));
  assert.equal(asked.requests.length, 1);
  const left = after(asked, action(ann, "webinar.participant.left", { targetUIN: 1, targetCID: "c1" }));
  assert.deepEqual([left.state, left.requests, left.organizers], ["no_organizer", [], {}]);
  const back = after(left, action(ann, "webinar.organizer.joined", {}, { originCID: "c9" }));
  assert.deepEqual(
    [back.state, participantOf(back, ann)?.grant, participantOf(back, ann)?.activeCIDs],
    ["active", "voice", ["c9"]],
  );
});

test("trusts the leader's state, and others only about a newcomer's gaps", () => {
  const state = webinar();
  const forged = after(
    state,
    action(olena, "webinar.request.create", { requestId: "r4" }),
    action(ann, "webinar.request.approve", { requestId: "r4", granted: "media" }),
  );
  const [newcomer, leader] = [copyOf(olena), copyOf(ann)];
  leader.apply(action(ann, "webinar.organizer.joined"));
  newcomer.meet(present(boris, olena));
  leader.meet(present(ann, boris, olena));
  for (const copy of [newcomer, leader]) copy.apply(telling(boris, forged));
  assert.equal(leader.state.mediaPresenterUIN, "");
  leader.apply(telling(olena, forged));
  assert.deepEqual(grants(newcomer.state), { 2: "none none", 3: "none none" });
  assert.deepEqual([leader.state.mediaPresenterUIN, leader.me.isOrganizer, leader.state.state], ["3", true, "active"]);
  newcomer.joined(ann, "c1");
  newcomer.apply(telling(ann, state));
  const held = { 1: "none none", 2: "media unknown", 3: "none none" };
  const broken = { revision: 99, confUID: 7, participants: 5, invites: [1] };
  for (const told of [
    telling(boris, forged),
    telling(ann, null),
    telling(ann, { confUID: "8" }),
    telling(ann, broken),
  ]) {
    newcomer.apply(told);
    assert.deepEqual(grants(newcomer.state), held, JSON.stringify(told.payload));
  }
  // Changes that she hasn't received yet are kept.
  const listens = copyOf(boris);
  listens.apply(telling(ann, state));
  for (const micState of ["muted", "unmuted"]) {
    listens.apply(action(boris, "webinar.mic.stateChange", { micState }));
    listens.apply(telling(ann, state));
    assert.equal(listens.me.micState, micState);
  }
  // A member who was alone on joining has the complete state.
  const first = copyOf(ann);
  first.joined(boris, "c2");
  first.apply(telling(boris, forged));
  assert.equal(first.state.mediaPresenterUIN, "");
  // Property names that every object inherits are not participants.
  const names = ["constructor", "__proto__"].map((targetUIN) => action(ann, "webinar.mic.forceMute", { targetUIN }));
  assert.deepEqual(grants(after(state, ...names)), grants(state));
});

test("forgets what members told a newcomer when the leader's copy arrives", () => {
  const state = webinar();
  const claim = structuredClone(state);
  const participant = { uin: "3", grant: "media", mediaSource: "screen", isOrganizer: true };
  Object.assign(claim, { mediaPresenterUIN: "3", participants: { 3: participant } });
  const newcomer = copyOf(4);
  newcomer.meet(present(boris, olena, 4));
  newcomer.apply(telling(olena, claim));
  assert.equal(newcomer.state.mediaPresenterUIN, "3");
  newcomer.joined(ann, "c1");
  newcomer.apply(telling(ann, state));
  assert.deepEqual(grants(newcomer.state), { ...grants(state), 4: "none none" });
  assert.equal(newcomer.state.mediaPresenterUIN, "2");

  const informed = copyOf(4);
  informed.meet(present(ann, olena, 4));
  informed.apply(telling(olena, claim));
  assert.equal(informed.state.mediaPresenterUIN, "");
});

test("gives a returning leader no speakers that a member invented", () => {
  const state = webinar();
  const speaker = { grant: "media", mediaSource: "screen" };
  const claim = { ...state, mediaPresenterUIN: "3", participants: { 3: speaker, 99: speaker } };
  const told = (earlier?: WebinarState) => {
    const leader = copyOf(ann, earlier);
    leader.joined(4, "c4");
    for (const answer of [telling(olena, claim), telling(boris, state), telling(4, claim)]) leader.apply(answer);
    return grants(leader.state);
  };
  const nothing = "none none";
  assert.deepEqual(told(), { 1: nothing, 2: "media unknown", 3: "media screen" });
  assert.deepEqual(
    told(state),
    { 1: nothing, 2: "media unknown", 3: nothing },
    "the leader remembers who had the word",
  );
});

test("tells the leader again who has the word if the leader doesn't know", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const state = webinar();
  const tell = t.mock.fn();
  const presenter = copyOf(boris, undefined, tell);
  for (const [told, times] of [
    [state, 0],
    [{ ...state, participants: {} }, 1],
  ] as const) {
    presenter.apply(telling(ann, told));
    t.mock.timers.tick(1000);
    assert.equal(tell.mock.callCount(), times);
  }
});

test("limits the size of the state, whatever others send", () => {
  const copy = copyOf(olena);
  copy.meet([ann, boris, olena].map((UIN) => ({ UIN, CID: `c${UIN}` })));
  const long = "9".repeat(20_000);
  for (let i = 1000; i < 1200; i++) {
    const participants = { [i]: { uin: i, grant: "voice" }, [long + i]: {} };
    copy.apply(telling(ann, { ...copy.state, participants }));
    copy.apply(action(ann, "webinar.invite.create", { inviteId: `i${i}`, targetUIN: i }));
    copy.apply(action(boris, "webinar.request.create", { requestId: long, originCID: long }));
    copy.apply(action(boris, "webinar.request.cancel", {}, { actionId: long + i }));
  }
  const size = JSON.stringify(copy.state).length;
  assert.ok(size < 50_000, `${size} characters`);
});

test("rejects actions in the name of others, and leading by members", () => {
  const asked = action(olena, "webinar.request.create", { requestId: "r6", requestedGrant: "media" });
  const state = after(webinar(), asked, action(ann, "webinar.invite.create", { inviteId: "i1", targetUIN: "4" }));
  const seen = (state: WebinarState) => {
    const { invites, organizers, mediaPresenterUIN } = state;
    // She can withdraw her own request, even if the action names another member.
    const requests = state.requests.filter(({ uin }) => uin !== "3");
    return { grants: grants(state), state: state.state, requests, invites, organizers, mediaPresenterUIN };
  };
  const cases: [WebinarActionName, object][] = [
    ["webinar.close", {}],
    ["webinar.organizer.joined", {}],
    ["webinar.organizer.left", { uin: "1", cid: "c1" }],
    ["webinar.participant.left", { targetUIN: "1", targetCID: "c1" }],
    ["webinar.request.approve", { requestId: "r6", granted: "media" }],
    ["webinar.grant.revoke", { targetUIN: "2", revoke: "all" }],
    ["webinar.invite.accept", { inviteId: "i1" }],
    ["webinar.media.stateChange", { mediaSource: "screen" }],
  ];
  const held = seen(after(state, action(olena, "webinar.mic.stateChange")));
  for (const [name, payload] of cases) {
    const next = seen(after(state, action(olena, name, payload)));
    delete next.grants[olena];
    assert.deepEqual(next, held, name);
  }
});

test("lets the leader speak again, and invite a member who had left", () => {
  const back = after(webinar(), action(ann, "webinar.mic.stateChange", { micState: "unmuted" }));
  assert.deepEqual([participantOf(back, ann)?.grant, participantOf(back, ann)?.micState], ["voice", "unmuted"]);
  const invite = (inviteId: string) => action(ann, "webinar.invite.create", { inviteId, targetUIN: "4" });
  const again = after(back, invite("i2"), action(4, "webinar.participant.left", { targetUIN: 4 }), invite("i3"));
  assert.deepEqual(
    again.invites.map(({ inviteId }) => inviteId),
    ["i3"],
  );
});

test("makes tiles as large as the space allows", () => {
  const cases: [Parameters<typeof fitTiles>, ReturnType<typeof fitTiles>][] = [
    [[4, 800, 600, false], { columns: 2, width: 394, first: 295, height: 295 }],
    [[1, 800, 600, true], { columns: 1, width: 800, first: 600, height: 600 }],
    [[9, 300, 200, false], { columns: 2, width: 120, first: 90, height: 90 }],
    [[5, 800, 600, true], { columns: 4, width: 151, first: 471, height: 120 }],
  ];
  for (const [room, places] of cases) assert.deepEqual(fitTiles(...room), places, `${room}`);
});
