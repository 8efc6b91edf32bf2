import assert from "node:assert/strict";
import { mock, test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import "../../core/client/modules/ovtools/ovService/members.ts";
import type { OvWebinar } from "../../core/client/modules/ovtools/media/webinar.ts";
import type {
  WebinarAction,
  WebinarActionName,
  WebinarState,
} from "../../core/client/modules/ovtools/media/webinarState.ts";
import type { RootScope } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import { WebinarControl } from "../../core/client/source/components/mediaConf/webinarControl.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";
import { randomFrom } from "../random.ts";

const leader = 1;
const UID = 7;
let names = 0;

interface Server {
  listUsers(answer: (list: object) => void): void;
  passOn(action: WebinarAction): void;
}

/** The client of a member, with what is in flight between it and the server. */
class Guest {
  readonly uin: number;
  readonly cid = `c${++names}`;
  readonly up: (() => void)[] = [];
  readonly down: (() => void)[] = [];
  readonly control: WebinarControl;
  readonly over = new AbortController();
  readonly microphone = { isOpen: false, isMuted: true };
  readonly #listeners: [name: string, run: (event: object, args: object[]) => void][] = [];

  constructor(uin: number, earlier: WebinarState | undefined, server: Server) {
    this.uin = uin;
    const { microphone } = this;
    const media = {
      ...{ uid: UID, over: this.over.signal },
      get hasMicrophone() {
        return microphone.isOpen;
      },
      get isMuted() {
        return microphone.isMuted;
      },
      muteLocalMic: (isMuted: boolean) => Object.assign(microphone, { isMuted }),
      startVoiceSpeaker: async () => Object.assign(microphone, { isOpen: true }),
      stopVoiceSpeaker: async () => Object.assign(microphone, { isOpen: false, isMuted: true }),
      stopMediaTracks: async () => {},
    };
    const root = {
      $on: (name: string, run: () => void) => this.#listeners.push([name, run]),
      $broadcast() {},
      getDisplayName: String,
      SendCMDToServer: ([command, , message, answer]: [string, string, string, () => void]) => {
        const origin = { confUID: `${UID}`, originUIN: uin, originCID: this.cid };
        if (command === CMD.cs_get_media_conf_user_list) this.up.push(() => server.listUsers(answer));
        else this.up.push(() => server.passOn({ ...JSON.parse(message), ...origin }));
        assert.ok(this.up.length < 100, "one action causes endless others");
      },
    };
    this.#use();
    this.control = new WebinarControl({
      ...{ root: root as unknown as RootScope, media: media as unknown as OvWebinar, creator: leader },
      ...{ earlier, leave() {}, changed() {}, showInvitation() {} },
    });
  }

  get isOnAir(): boolean {
    return this.microphone.isOpen && !this.microphone.isMuted;
  }

  /** Runs a user action. */
  use(act: (control: WebinarControl) => void): void {
    this.#use();
    act(this.control);
  }

  hear(name: string, event: object): void {
    this.#use();
    for (const [wanted, run] of this.#listeners) if (wanted === name) run({}, [event]);
  }

  #use(): void {
    Object.assign(ovConst.UserInfo, { UIN: this.uin, CID: this.cid });
  }
}

/** A server that forwards the members' actions in order, on a slow network. */
class Room {
  readonly guests = new Map<number, Guest>();
  /** Dead connections that the server hasn't noticed yet. */
  readonly dead: Guest[] = [];
  readonly log: string[] = [];
  /** The last state of each user's client. */
  readonly #earlier = new Map<number, WebinarState>();

  get all(): Guest[] {
    return [...this.guests.values()];
  }

  enter(uin: number): void {
    const guest: Guest = new Guest(uin, this.#earlier.get(uin), {
      listUsers: (answer) => {
        const Users = [...this.dead, ...this.all].map(({ uin, cid }) => ({ UIN: uin, CID: cid }));
        guest.down.push(() => guest.use(() => answer({ Users })));
      },
      passOn: (action) => this.#pass(uin, "webinar_action", action),
    });
    this.#pass(uin, "media_conf_user_joined", { UID, UIN: uin, CID: guest.cid });
    this.guests.set(uin, guest);
    guest.use((control) => control.start());
    this.log.push(`${uin} enters`);
  }

  /** The member either says goodbye, or their connection breaks and the server notices it later. */
  leave(guest: Guest, isSaid: boolean): void {
    this.log.push(`${guest.uin} ${isSaid ? "leaves" : "is cut off"}`);
    if (isSaid) {
      guest.use((control) => control.leaving());
      while (guest.up.length) this.deliver(guest);
    }
    this.#earlier.set(guest.uin, guest.control.state);
    guest.over.abort();
    this.guests.delete(guest.uin);
    this.dead.push(guest);
    if (isSaid) this.notice();
  }

  notice(): void {
    const [guest] = this.dead.splice(-1);
    if (guest) this.#pass(guest.uin, "media_conf_leave", { UID, UIN: guest.uin, CID: guest.cid });
  }

  act(guest: Guest, action: WebinarActionName, payload: { micState?: string }): void {
    this.log.push(`${guest.uin} ${action} ${JSON.stringify(payload)}`);
    guest.use((control) => {
      if (payload.micState) void control.setMic(payload.micState === "unmuted");
      else control.act(action, payload);
    });
  }

  /** Delivers the member's oldest message to the server, which forwards it. */
  deliver(guest: Guest): void {
    guest.up.shift()?.();
  }

  hear(guest: Guest): void {
    guest.down.shift()?.();
  }

  /** Delivers everything that is in flight. */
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

  #pass(from: number, name: string, event: object): void {
    for (const guest of this.all) if (guest.uin !== from) guest.down.push(() => guest.hear(name, event));
  }
}

/** Returns the actions that the member's buttons offer now. */
function choices({ control, uin }: Guest): [WebinarActionName, object][] {
  const { state, me } = control;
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
      else
        all.push([
          "webinar.invite.create",
          { inviteId: `i${++names}`, targetUIN, grant: "voice", expiresAt: Date.now() + 30_000 },
        ]);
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

test("agrees on speakers and presenter in the end, whatever members do", (t) => {
  t.after(() => mock.timers.reset());
  mock.timers.enable({ apis: ["setTimeout"] });
  let presented = 0;
  for (let seed = 1; seed <= 500; seed++) {
    const random = randomFrom(seed);
    const room = new Room();
    room.enter(leader);
    const people = 2 + random(3);
    for (let step = 0; step < 60; step++) {
      for (const guest of room.all) {
        for (let messages = random(4); messages > 0; messages--) room.deliver(guest);
        for (let messages = random(4); messages > 0; messages--) room.hear(guest);
      }
      if (!random(3)) mock.timers.tick(1000);
      const uin = 1 + random(people);
      const guest = room.guests.get(uin);
      const isGoing = !random(8);
      // A member neither returns nor is missed within the time that a message takes.
      if (!guest || (isGoing && uin === leader)) room.calm();
      if (!guest) room.enter(uin);
      else if (isGoing) room.leave(guest, random(2) === 0);
      else if (!random(10)) room.notice();
      else {
        const all = choices(guest);
        const [action, payload = {}] = all[random(all.length)] ?? [];
        if (action) room.act(guest, action, payload);
      }
    }
    room.calm();
    if (!room.guests.has(leader)) room.enter(leader);
    while (room.dead.length) room.notice();
    room.calm();
    const [seen, ...others] = room.all.map(({ control: { state } }) => {
      const { mediaPresenterUIN, requests } = state;
      const speakers = Object.values(state.participants).filter(({ grant }) => grant !== "none");
      const grants = Object.fromEntries(speakers.map(({ uin, grant, micState }) => [uin, `${grant} ${micState}`]));
      return { state: state.state, grants, mediaPresenterUIN, requests: requests.map(({ uin }) => uin).sort() };
    });
    const about = `round ${seed}: ${room.log.slice(-10).join(", ")}`;
    for (const other of others) assert.deepEqual(other, seen, about);
    for (const uin of [...Object.keys(seen!.grants), ...seen!.requests]) assert.ok(room.guests.has(Number(uin)), about);
    for (const { uin, isOnAir } of room.all) {
      assert.equal(isOnAir, seen?.grants[uin]?.endsWith(" unmuted") ?? false, `${uin} on air, ${about}`);
    }
    if (seen?.mediaPresenterUIN) presented++;
  }
  assert.ok(presented > 50, `${presented}`);
});
