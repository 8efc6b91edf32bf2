/**
 * The state of a webinar. The server stores none: each client has its own copy, and applies the same actions to it with
 * `reduceWebinarState`. In the state, IDs of users and connections are strings.
 */

import { flag, listOf, number, readRecord, recordOf, text } from "../other/fields.ts";
import type { PlainRecord } from "../ovService/base/data.ts";

/** Maps the name of each action to its code in the message that carries it. */
export const WebinarActionCode = {
  "webinar.request.create": "1001",
  "webinar.request.cancel": "1002",
  "webinar.request.approve": "1003",
  "webinar.request.reject": "1004",
  "webinar.grant.revoke": "1005",
  "webinar.speaker.release": "1006",
  "webinar.mic.forceMute": "1007",
  "webinar.mic.stateChange": "1008",
  "webinar.participant.left": "1009",
  "webinar.organizer.joined": "1010",
  "webinar.organizer.left": "1011",
  "webinar.state.snapshot": "1012",
  "webinar.invite.create": "1013",
  "webinar.invite.accept": "1014",
  "webinar.invite.reject": "1015",
  "webinar.invite.expire": "1016",
  "webinar.close": "1017",
  "webinar.media.stateChange": "1018",
} as const;
export type WebinarActionName = keyof typeof WebinarActionCode;

export interface WebinarAction {
  scope: "webinar";
  ver: number;
  confUID: string;
  action: string;
  /** An action with an ID is applied only once. */
  actionId: string;
  originUIN: number;
  originCID: string;
  /** Milliseconds since 1970. */
  ts: number;
  payload: PlainRecord;
}

const oneOf =
  <T extends string>(usual: T, ...others: T[]) =>
  (value: unknown): T =>
    others.find((one) => one === value) ?? usual;
const grant = oneOf("none", "voice", "media");
const wantedGrant = oneOf("voice", "media");
const source = oneOf("none", "screen", "camera", "unknown");
const micState = oneOf("muted", "unmuted");
/** Every copy of the state carries the IDs that members choose, so longer ones count as missing. */
const maxIdLength = 100;
const id = (value: unknown): string => {
  const found = text(value);
  return found.length > maxIdLength ? "" : found;
};
const ids = (value: unknown): string[] => (Array.isArray(value) ? value.map(id).filter(Boolean) : []);
/** A user has one connection for each device. */
const maxConnections = 10;
const connectionIds = (value: unknown): string[] => ids(value).slice(0, maxConnections);

/** Readers of what another member says the state is. */
const readOrganizer = recordOf({ uin: id, activeCIDs: connectionIds, connected: flag });
const readParticipant = recordOf({
  uin: id,
  activeCIDs: connectionIds,
  mediaCID: id,
  connected: flag,
  isOrganizer: flag,
  grant,
  mediaSource: source,
  micState,
  displayRole: oneOf("listener", "speaker"),
});
const readRequest = recordOf({
  requestId: id,
  confUID: id,
  uin: id,
  originCID: id,
  requestedGrant: wantedGrant,
  mediaSource: source,
  status: id,
  createdAt: number,
  handledAt: number,
  handledByUIN: id,
});
const readInvite = recordOf({
  inviteId: id,
  confUID: id,
  fromUIN: id,
  fromCID: id,
  toUIN: id,
  acceptedCID: id,
  grant: wantedGrant,
  mediaSource: source,
  status: id,
  createdAt: number,
  expiresAt: number,
});
const mapOf =
  <T>(read: (value: unknown) => T) =>
  (value: unknown): Record<string, T> =>
    Object.fromEntries(
      Object.entries(readRecord(value) ?? {})
        .filter(([key]) => id(key))
        .map(([key, one]) => [key, read(one)]),
    );
const recordsOf = <T>(read: (value: unknown) => T) => listOf((value) => readRecord(value) && read(value));
export const readWebinarState = recordOf({
  version: number,
  confUID: id,
  type: id,
  state: oneOf("active", "no_organizer", "closed"),
  createdByUIN: id,
  organizers: mapOf(readOrganizer),
  config: recordOf({ requestsEnabled: flag, inviteTimeoutMs: number }),
  participants: mapOf(readParticipant),
  /** Who shows a screen or a camera; "" without one. */
  mediaPresenterUIN: id,
  voiceSpeakerUINs: ids,
  requests: recordsOf(readRequest),
  invites: recordsOf(readInvite),
  /** The IDs of applied actions, oldest first. A map of them would take milliseconds to copy with every action. */
  appliedActionsOrder: ids,
  /** How many actions this client has applied. */
  revision: number,
  updatedAt: number,
});

export type WebinarState = ReturnType<typeof readWebinarState>;
export type WebinarParticipant = ReturnType<typeof readParticipant>;
export type WebinarRequest = ReturnType<typeof readRequest>;
export type WebinarInvite = ReturnType<typeof readInvite>;
type Grant = "voice" | "media";

/** Returns an ID such as "req-1718000000000-x7f2". */
export function webinarId(kind: string, letters = 4): string {
  return `${kind}-${Date.now()}-${Math.random()
    .toString(36)
    .slice(2, 2 + letters)}`;
}

const maxRememberedActions = 500;
/** Organizers invite one by one, and an invitation is open for half a minute. */
const maxInvites = 100;

export function createInitialState(confUID: string | number, creatorUIN: string | number): WebinarState {
  const config = { requestsEnabled: true, inviteTimeoutMs: 30_000 };
  return readWebinarState({ version: 1, confUID, type: "WEBINAR", state: "active", createdByUIN: creatorUIN, config });
}

export function listener(uin: string): WebinarParticipant {
  return readParticipant({ uin, connected: true });
}

/** Only finds own properties: a UIN from outside could be the name of an inherited one. */
export function participantOf(
  { participants }: Pick<WebinarState, "participants">,
  uin: string | number,
): WebinarParticipant | undefined {
  return Object.hasOwn(participants, uin) ? participants[uin] : undefined;
}

/**
 * Returns the same object when the action is refused: it is for another webinar, was applied already, is unknown, or its
 * sender has no right to it. An applied action is remembered even if it has no effect.
 */
export function reduceWebinarState(state: WebinarState, action: WebinarAction): WebinarState {
  const isOther = action.scope !== "webinar" || action.confUID !== state.confUID;
  if (isOther || action.actionId.length > maxIdLength || state.appliedActionsOrder.includes(action.actionId))
    return state;
  const rule = Object.hasOwn(rules, action.action) ? rules[action.action as keyof typeof rules] : undefined;
  if (!rule || (forOrganizers.has(action.action) && !isByOrganizer(state, action))) return state;
  const next = structuredClone(state);
  if (action.actionId)
    next.appliedActionsOrder = [...state.appliedActionsOrder, action.actionId].slice(-maxRememberedActions);
  next.revision++;
  next.updatedAt = action.ts || Date.now();
  rule(new Change(next, action), action.payload);
  return next;
}

/** The member who has started the webinar leads it. The server says who that is, so no member can change it. */
const isByOrganizer = ({ createdByUIN }: WebinarState, { originUIN }: WebinarAction) =>
  text(originUIN) === createdByUIN;

/** The state while an action is applied, with the operations that several rules share. */
class Change {
  readonly state: WebinarState;
  readonly action: WebinarAction;
  readonly origin: string;

  constructor(state: WebinarState, action: WebinarAction) {
    this.state = state;
    this.action = action;
    this.origin = text(action.originUIN);
  }

  get isByOrganizer(): boolean {
    return isByOrganizer(this.state, this.action);
  }

  participant(uin: unknown): WebinarParticipant | undefined {
    return participantOf(this.state, text(uin));
  }

  ensure(uin: string): WebinarParticipant {
    const known = this.participant(uin);
    if (known) return known;
    const fresh = { ...listener(uin), isOrganizer: Object.hasOwn(this.state.organizers, uin) };
    this.state.participants[uin] = fresh;
    return fresh;
  }

  give(uin: string, granted: Grant, mediaSource: WebinarParticipant["mediaSource"]): void {
    if (granted === "media") this.takeStage(uin);
    else this.take(uin, "media");
    const participant = this.ensure(uin);
    participant.grant = granted;
    if (granted === "media") participant.mediaSource = mediaSource === "none" ? "unknown" : mediaSource;
    participant.micState = "muted";
    this.addSpeaker(participant);
  }

  /** Only one member presents at a time. */
  takeStage(uin: string): void {
    const before = this.state.mediaPresenterUIN;
    if (before && before !== uin) this.take(before, "media");
    this.state.mediaPresenterUIN = uin;
  }

  addSpeaker(participant: WebinarParticipant): void {
    participant.displayRole = "speaker";
    const { voiceSpeakerUINs } = this.state;
    if (!voiceSpeakerUINs.includes(participant.uin)) voiceSpeakerUINs.push(participant.uin);
  }

  take(uin: string, kind: Grant): void {
    const { state } = this;
    if (kind === "media" && state.mediaPresenterUIN === uin) state.mediaPresenterUIN = "";
    state.voiceSpeakerUINs = state.voiceSpeakerUINs.filter((other) => other !== uin);
    const participant = this.participant(uin);
    if (!participant) return;
    if (kind === "media") participant.mediaSource = "none";
    Object.assign(participant, { grant: "none", micState: "muted", displayRole: "listener" });
  }

  revoke(uin: string, what: unknown): void {
    if (!this.participant(uin)) return;
    if (what === "media" || what === "all") this.take(uin, "media");
    if (what === "voice" || what === "all") this.take(uin, "voice");
  }

  takeRequest(id: unknown): WebinarRequest | undefined {
    const found = this.state.requests.find(({ requestId, status }) => requestId === id && status === "pending");
    if (!found || !(this.isByOrganizer || found.uin === this.origin)) return undefined;
    this.state.requests = this.state.requests.filter((request) => request !== found);
    return found;
  }

  /** Removes and returns an invitation, if it was sent to the author of this action. */
  takeInvite(id: unknown): WebinarInvite | undefined {
    const found = this.state.invites.find(({ inviteId, toUIN }) => inviteId === id && toUIN === this.origin);
    this.state.invites = this.state.invites.filter((invite) => invite !== found);
    return found;
  }
}

type Rule = (change: Change, payload: PlainRecord) => void;

/** Actions that only the leader may send. The server forwards them from any member. */
const forOrganizers: ReadonlySet<string> = new Set<WebinarActionName>([
  "webinar.request.approve",
  "webinar.request.reject",
  "webinar.grant.revoke",
  "webinar.mic.forceMute",
  "webinar.invite.create",
  "webinar.organizer.joined",
  "webinar.organizer.left",
  "webinar.close",
]);

const rules: Record<Exclude<WebinarActionName, "webinar.state.snapshot">, Rule> = {
  "webinar.request.create"({ state, origin, action }, payload) {
    const isWaiting = state.requests.some(({ uin, status }) => uin === origin && status === "pending");
    const speaks = (participantOf(state, origin)?.grant ?? "none") !== "none";
    if (isWaiting || speaks) return;
    const about = { ...payload, mediaSource: payload.mediaSource ?? "unknown", handledAt: 0, handledByUIN: "" };
    const { confUID } = state;
    const request = readRequest({ ...about, confUID, uin: origin, status: "pending", createdAt: action.ts });
    if (request.requestId) state.requests.push(request);
  },
  "webinar.request.cancel": (change, { requestId }) => void change.takeRequest(requestId),
  "webinar.request.approve"(change, { requestId, granted, mediaSource }) {
    const request = change.takeRequest(requestId);
    if (request) change.give(request.uin, wantedGrant(granted), source(mediaSource ?? request.mediaSource));
  },
  "webinar.request.reject": (change, { requestId }) => void change.takeRequest(requestId),

  "webinar.grant.revoke": (change, { targetUIN, revoke }) => change.revoke(text(targetUIN), revoke),
  "webinar.speaker.release": (change, { release }) => change.revoke(change.origin, release),
  "webinar.mic.forceMute"(change, { targetUIN }) {
    const target = change.participant(targetUIN);
    if (target) target.micState = "muted";
  },
  "webinar.mic.stateChange"(change, payload) {
    const speaker = change.participant(change.origin);
    const wanted = micState(payload.micState);
    // A leader who has let another member present can speak again at any time.
    if (change.isByOrganizer && speaker?.grant === "none" && wanted === "unmuted") {
      change.give(speaker.uin, "voice", "none");
    }
    if (speaker && speaker.grant !== "none") speaker.micState = wanted;
  },

  "webinar.participant.left"(change) {
    const { state, origin } = change;
    change.revoke(origin, "all");
    state.requests = state.requests.filter(({ uin }) => uin !== origin);
    state.invites = state.invites.filter(({ toUIN }) => toUIN !== origin);
    const participant = change.participant(origin);
    if (participant) Object.assign(participant, { connected: false, activeCIDs: [] });
    if (change.isByOrganizer) rules["webinar.organizer.left"](change, {});
  },
  "webinar.organizer.joined"(change) {
    const { state, origin, action } = change;
    const present = { activeCIDs: [action.originCID], connected: true };
    state.organizers[origin] = { uin: origin, ...present };
    const participant = Object.assign(change.ensure(origin), { ...present, isOrganizer: true });
    // Leaders speak without asking, and their own client already assumes that they may.
    if (participant.grant === "none") change.give(origin, "voice", "none");
    if (state.state === "no_organizer") state.state = "active";
  },
  /** Also drops requests and invitations, because only the leader could handle them. */
  "webinar.organizer.left"({ state }) {
    Object.assign(state, { state: "no_organizer", organizers: {}, requests: [], invites: [] });
  },

  "webinar.invite.create"({ state, origin, action }, payload) {
    const toUIN = id(payload.targetUIN);
    if (state.invites.some((invite) => invite.toUIN === toUIN && invite.status === "pending")) return;
    const about = { ...payload, mediaSource: payload.mediaSource ?? "unknown", acceptedCID: "" };
    const { confUID } = state;
    const from = { fromUIN: origin, fromCID: action.originCID, toUIN };
    const invite = readInvite({ ...about, ...from, confUID, status: "pending", createdAt: action.ts });
    state.invites = [...state.invites.slice(1 - maxInvites), invite];
  },
  "webinar.invite.accept"(change, { inviteId }) {
    const invite = change.takeInvite(inviteId);
    // The invitation may be over here, but still open in other copies. With the member in the state, the leader's next
    // broadcast tells those that this member has no right to speak.
    change.ensure(change.origin);
    if (invite) change.give(invite.toUIN, invite.grant, invite.mediaSource);
  },
  "webinar.invite.reject": (change, { inviteId }) => void change.takeInvite(inviteId),
  "webinar.invite.expire": (change, { inviteId }) => void change.takeInvite(inviteId),

  "webinar.close"({ state }) {
    state.state = "closed";
  },
  "webinar.media.stateChange"(change, payload) {
    const { state, origin } = change;
    const mayShow = change.isByOrganizer || change.participant(origin)?.grant === "media";
    if (!mayShow && state.mediaPresenterUIN !== origin) return;
    const participant = change.ensure(origin);
    const shown = source(payload.mediaSource);
    if (mayShow && (shown === "screen" || shown === "camera")) {
      change.takeStage(origin);
      Object.assign(participant, { grant: "media", mediaSource: shown });
      change.addSpeaker(participant);
    } else if (state.mediaPresenterUIN === origin) {
      state.mediaPresenterUIN = "";
      participant.mediaSource = "none";
      participant.grant = change.isByOrganizer ? "voice" : "none";
      participant.displayRole = change.isByOrganizer ? "speaker" : "listener";
    }
  },
};
