import assert from "node:assert/strict";
import { mock, test } from "node:test";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { WebinarCopy } from "../../core/client/modules/ovtools/media/webinarCopy.ts";
import type { WebinarAction, WebinarActionName } from "../../core/client/modules/ovtools/media/webinarState.ts";
import { randomFrom } from "../random.ts";

/** Somebody in the webinar, with what is on its way from him to the server and back. */
interface Guest {
  uin: number;
  cid: string;
  copy: WebinarCopy;
  up: WebinarAction[];
  down: ((copy: WebinarCopy) => void)[];
}

const leader = 1;
let names = 0;

/** A server that passes on what the members say, in the order in which it comes, and a network that takes its time. */
class Room {
  readonly guests = new Map<number, Guest>();
  /** Lines that are dead, which the server hasn't noticed yet. */
  readonly dead: Guest[] = [];
  readonly log: string[] = [];

  get all(): Guest[] {
    return [...this.guests.values()];
  }

  enter(uin: number): void {
    const guest = { uin, cid: `c${++names}`, up: [], down: [] } as unknown as Guest;
    const tell = (state: object) => void this.#send(guest, "webinar.state.snapshot", { state });
    guest.copy = new WebinarCopy({ confUID: 7, creator: leader, self: uin, tell, changed() {} });
    const users = [...this.dead, ...this.all, guest].map(({ uin, cid }) => ({ UIN: uin, CID: cid }));
    this.#pass(uin, (copy) => copy.joined(uin, guest.cid));
    this.guests.set(uin, guest);
    if (uin === leader) this.act(guest, "webinar.organizer.joined");
    guest.down.push((copy) => copy.meet(users));
    this.log.push(`${uin} enters`);
  }

  /** He says so; or his line breaks, and the server notices that at some time. */
  leave(guest: Guest, isSaid: boolean): void {
    guest.copy.close();
    this.guests.delete(guest.uin);
    this.log.push(`${guest.uin} ${isSaid ? "leaves" : "is cut off"}`);
    if (isSaid) {
      this.#send(guest, "webinar.participant.left");
      while (guest.up.length) this.deliver(guest);
    }
    this.dead.push(guest);
    if (isSaid) this.notice();
  }

  notice(): void {
    const [guest] = this.dead.splice(-1);
    if (guest) this.#pass(guest.uin, (copy) => copy.left(guest.uin, guest.cid));
  }

  act(guest: Guest, action: WebinarActionName, payload = {}): void {
    this.log.push(`${guest.uin} ${action} ${JSON.stringify(payload)}`);
    guest.copy.apply(this.#send(guest, action, payload));
  }

  /** From him to the server, which passes it on. */
  deliver(guest: Guest): void {
    const action = guest.up.shift();
    if (action) this.#pass(guest.uin, (copy) => copy.apply(action));
  }

  hear(guest: Guest): void {
    guest.down.shift()?.(guest.copy);
  }

  /** Until nothing is on its way any more. */
  calm(): void {
    for (let quiet = 0; quiet < 3; quiet++) {
      for (const guest of this.all) {
        if (guest.up.length || guest.down.length) quiet = 0;
        while (guest.up.length) this.deliver(guest);
        while (guest.down.length) this.hear(guest);
      }
      mock.timers.tick(1000);
    }
  }

  #pass(from: number, news: (copy: WebinarCopy) => void): void {
    for (const guest of this.all) if (guest.uin !== from) guest.down.push(news);
  }

  #send({ uin, cid, up }: Guest, action: WebinarActionName, payload = {}): WebinarAction {
    const about = { scope: "webinar", ver: 1, confUID: "7", actionId: `a${++names}`, ts: 5 } as const;
    const sent = { ...about, action, originUIN: uin, originCID: cid, payload };
    up.push(sent);
    return sent;
  }
}

/** What somebody can press just now. */
function choices({ copy, uin }: Guest): [WebinarActionName, object][] {
  const { state, me } = copy;
  const all: [WebinarActionName, object][] = [];
  const own = state.requests.find((request) => request.uin === String(uin));
  for (const { inviteId, toUIN } of state.invites) {
    if (toUIN === String(uin))
      all.push(["webinar.invite.accept", { inviteId }], ["webinar.invite.reject", { inviteId }]);
  }
  if (me.grant !== "none") {
    all.push(["webinar.mic.stateChange", { micState: me.micState === "muted" ? "unmuted" : "muted" }]);
    if (!me.isOrganizer) all.push(["webinar.speaker.release", { release: "all" }]);
  }
  if (me.isOrganizer || me.grant === "media") {
    all.push(["webinar.media.stateChange", { mediaSource: me.mediaSource === "screen" ? "none" : "screen" }]);
  }
  if (me.isOrganizer) {
    for (const { requestId } of state.requests) {
      all.push(["webinar.request.approve", { requestId, granted: "media" }]);
      all.push(["webinar.request.approve", { requestId, granted: "voice" }], ["webinar.request.reject", { requestId }]);
    }
    for (const targetUIN of ["2", "3", "4"]) {
      const grant = state.participants[targetUIN]?.grant ?? "none";
      if (grant !== "none") all.push(["webinar.grant.revoke", { targetUIN, revoke: "all" }]);
      else all.push(["webinar.invite.create", { inviteId: `i${++names}`, targetUIN, grant: "voice" }]);
    }
  } else if (own) {
    all.push(["webinar.request.cancel", { requestId: own.requestId }]);
  } else if (me.grant === "none" && state.state === "active") {
    for (const requestedGrant of ["media", "voice"]) {
      all.push(["webinar.request.create", { requestId: `r${++names}`, requestedGrant }]);
    }
  }
  return all;
}

test("however people come and go, ask, give and take, all agree in the end on who has the word and the stage", (t) => {
  t.after(() => mock.timers.reset());
  mock.timers.enable({ apis: ["setTimeout"] });
  let presented = 0;
  for (let seed = 1; seed <= 2000; seed++) {
    const random = randomFrom(seed);
    const room = new Room();
    room.enter(leader);
    const people = 2 + random(3);
    for (let step = 0; step < 20; step++) {
      for (const guest of room.all) {
        for (let messages = random(4); messages > 0; messages--) room.deliver(guest);
        for (let messages = random(4); messages > 0; messages--) room.hear(guest);
      }
      if (!random(3)) mock.timers.tick(1000);
      const uin = 1 + random(people);
      const guest = room.guests.get(uin);
      const isGoing = !random(8);
      // Nobody comes back, and nobody is missed, as quickly as a message travels.
      if (!guest || (isGoing && uin === leader)) room.calm();
      if (!guest) room.enter(uin);
      else if (isGoing) room.leave(guest, random(2) === 0);
      else if (!random(10)) room.notice();
      else {
        const all = choices(guest);
        const [action, payload] = all[random(all.length)] ?? [];
        if (action) room.act(guest, action, payload);
      }
    }
    room.calm();
    if (!room.guests.has(leader)) room.enter(leader);
    while (room.dead.length) room.notice();
    room.calm();
    const [seen, ...others] = room.all.map(({ copy: { state } }) => {
      const { mediaPresenterUIN, requests } = state;
      const speakers = Object.values(state.participants).filter(({ grant }) => grant !== "none");
      const grants = Object.fromEntries(speakers.map(({ uin, grant }) => [uin, grant]));
      return { state: state.state, grants, mediaPresenterUIN, requests: requests.map(({ uin }) => uin).sort() };
    });
    const about = `round ${seed}: ${room.log.slice(-10).join(", ")}`;
    for (const other of others) assert.deepEqual(other, seen, about);
    for (const uin of [...Object.keys(seen!.grants), ...seen!.requests]) assert.ok(room.guests.has(Number(uin)), about);
    if (seen?.mediaPresenterUIN) presented++;
  }
  assert.ok(presented > 100, `${presented}`);
});
