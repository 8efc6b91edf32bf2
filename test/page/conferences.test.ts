import assert from "node:assert/strict";
import { test } from "node:test";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { fitTiles } from "../../core/client/modules/ovtools/media/tilePlaces.ts";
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

/** Ann leads; Boris has asked for the stage and got it. */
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

test("one presents at a time, and whoever has the word can't ask for it", () => {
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

test("an action is applied once, in its own webinar, until five hundred others have come", () => {
  const state = webinar();
  const mute = action(ann, "webinar.mic.forceMute", { targetUIN: "2" });
  const next = reduceWebinarState(state, mute);
  assert.notEqual(next, state);
  for (const void_ of [
    mute,
    { ...mute, actionId: "", confUID: "8" },
    { ...mute, actionId: "", scope: "other" as "webinar" },
  ]) {
    assert.equal(reduceWebinarState(next, void_), next);
  }
  const many = Array.from({ length: 500 }, () => action(ann, "webinar.mic.forceMute", { targetUIN: "9" }));
  const later = after(next, ...many);
  assert.equal(later.appliedActionsOrder.length, 500);
  assert.notEqual(reduceWebinarState(later, mute), later);
});

test("without an organizer nothing can be asked; when he is back the webinar goes on", () => {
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

test("a newer state of somebody else is taken; one that is older or broken does no harm", () => {
  const state = webinar();
  const fresh = createInitialState(7, ann);
  const taken = after(fresh, action(ann, "webinar.state.snapshot", { state }));
  assert.deepEqual(grants(taken), grants(state));
  assert.equal(taken.appliedActionsOrder.length, 1);
  const cases = [fresh, null, "x", { revision: 99, confUID: "8" }];
  for (const sent of cases) {
    assert.deepEqual(grants(after(taken, action(ann, "webinar.state.snapshot", { state: sent }))), grants(state));
  }
  const broken = after(
    taken,
    action(ann, "webinar.state.snapshot", { state: { revision: 99, confUID: 7, participants: 5, invites: [1] } }),
  );
  assert.deepEqual([broken.participants, broken.invites], [{}, []]);
  // Whoever was quicker to ask than to hear who leads learns it all the same, and still waits for his answer.
  const quick = after(
    fresh,
    ...[1, 2, 3].map(() => action(olena, "webinar.mic.stateChange")),
    action(olena, "webinar.request.create", { requestId: "r5" }),
    action(ann, "webinar.state.snapshot", { state: { ...state, revision: 2 } }),
  );
  assert.deepEqual([Object.keys(quick.organizers), quick.requests.length], [["1"], 1]);
  // Names that every object knows are nobody's.
  const names = ["constructor", "__proto__"].map((targetUIN) => action(ann, "webinar.mic.forceMute", { targetUIN }));
  assert.deepEqual(grants(after(state, ...names)), grants(state));
});

test("members can do nothing in the name of others, and only the one who has started the webinar leads it", () => {
  const asked = action(olena, "webinar.request.create", { requestId: "r6", requestedGrant: "media" });
  const state = after(webinar(), asked, action(ann, "webinar.invite.create", { inviteId: "i1", targetUIN: "4" }));
  const seen = (state: WebinarState) => {
    const { requests, invites, organizers, mediaPresenterUIN } = state;
    return { grants: grants(state), state: state.state, requests, invites, organizers, mediaPresenterUIN };
  };
  const forged = { ...state, revision: 99, createdByUIN: "3", organizers: { 3: { uin: "3", activeCIDs: ["c3"] } } };
  const cases: [WebinarActionName, object][] = [
    ["webinar.close", {}],
    ["webinar.organizer.joined", {}],
    ["webinar.organizer.left", { uin: "1", cid: "c1" }],
    ["webinar.participant.left", { targetUIN: "1", targetCID: "c1" }],
    ["webinar.request.approve", { requestId: "r6", granted: "media" }],
    ["webinar.grant.revoke", { targetUIN: "2", revoke: "all" }],
    ["webinar.invite.accept", { inviteId: "i1" }],
    ["webinar.media.stateChange", { mediaSource: "screen" }],
    ["webinar.state.snapshot", { state: forged }],
  ];
  const held = seen(after(state, action(olena, "webinar.mic.stateChange")));
  for (const [name, payload] of cases) {
    const next = seen(after(state, action(olena, name, payload)));
    delete next.grants[olena];
    assert.deepEqual(next, held, name);
  }
  // Whoever comes back to his webinar hears from others how it stands, but not that he leads it no longer.
  const alone = after(createInitialState(7, ann), action(ann, "webinar.organizer.joined"));
  const told = after(alone, action(olena, "webinar.state.snapshot", { state: { ...forged, state: "closed" } }));
  assert.deepEqual([told.state, participantOf(told, ann)?.isOrganizer, told.createdByUIN], ["active", true, "1"]);
  assert.deepEqual(grants(after(told, action(ann, "webinar.state.snapshot", { state }))), grants(state));
});

test("whoever leads speaks again after he gave the stage away, and invites somebody again who had left", () => {
  const back = after(webinar(), action(ann, "webinar.mic.stateChange", { micState: "unmuted" }));
  assert.deepEqual([participantOf(back, ann)?.grant, participantOf(back, ann)?.micState], ["voice", "unmuted"]);
  const invite = (inviteId: string) => action(ann, "webinar.invite.create", { inviteId, targetUIN: "4" });
  const again = after(back, invite("i2"), action(4, "webinar.participant.left", { targetUIN: 4 }), invite("i3"));
  assert.deepEqual(
    again.invites.map(({ inviteId }) => inviteId),
    ["i3"],
  );
});

test("tiles are as large as the room lets them be", () => {
  const cases: [Parameters<typeof fitTiles>, ReturnType<typeof fitTiles>][] = [
    [[4, 800, 600, false], { columns: 2, width: 394, first: 295, height: 295 }],
    [[1, 800, 600, true], { columns: 1, width: 800, first: 600, height: 600 }],
    [[9, 300, 200, false], { columns: 2, width: 120, first: 90, height: 90 }],
    [[5, 800, 600, true], { columns: 4, width: 151, first: 471, height: 120 }],
  ];
  for (const [room, places] of cases) assert.deepEqual(fitTiles(...room), places, `${room}`);
});
