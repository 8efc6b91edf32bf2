/**
 * This client's copy of a webinar's state, and how all copies stay the same:
 *
 * - The leader's copy is authoritative. The leader broadcasts it after each change. The others adopt it, and reapply
 *   the actions that the leader may not have received yet.
 * - While the leader is away, no member can get the right to speak. Members who join then learn the state from those
 *   who have that right.
 * - A participation is bound to one connection. Members who leave, or reconnect, lose the right to speak and their
 *   request for it.
 */
import { isSameConnection } from "./confSignals.ts";
import {
  createInitialState,
  listener,
  participantOf,
  readWebinarState,
  reduceWebinarState,
  type WebinarAction,
  type WebinarActionName,
  type WebinarParticipant,
  type WebinarState,
} from "./webinarState.ts";

interface WebinarCopyOptions {
  confUID: number;
  /** The member who has started the webinar, and leads it. */
  creator: number;
  self: number;
  /** The state when this client last left a webinar, possibly another one. */
  earlier?: WebinarState | undefined;
  /** Called when an action has changed the state. `before` is the previous state. */
  changed(action: WebinarAction, before: WebinarState): void;
  /** Sends the state to all other members. */
  tell(state: WebinarState): void;
}

/**
 * Throttles the broadcasts of the state. When a webinar begins, hundreds of members join at once, and one broadcast
 * serves them all.
 */
const broadcastDelayMs = 300;
/**
 * How many recent actions are reapplied to a received state, because its sender may not have got them yet, and how many
 * IDs of applied actions a broadcast contains.
 */
const maxActions = { reapplied: 20, announced: 50 };

export class WebinarCopy {
  readonly #options: WebinarCopyOptions;
  readonly #self: string;
  #state: WebinarState;
  /** The ID of each present member's latest connection. */
  readonly #connections = new Map<number, string>();
  #recent: WebinarAction[] = [];
  /** Members who have said whether they may speak, or who joined after this client. */
  readonly #answered = new Set<number>();
  /** Members can claim anything, so the leader's first copy replaces what they said. */
  #hasLeaderCopy = false;
  /** The state as it was last announced, without the record of applied actions. */
  #announced = "";
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(options: WebinarCopyOptions) {
    this.#options = options;
    this.#self = String(options.self);
    this.#state = this.#createState();
  }

  #createState(): WebinarState {
    const state = createInitialState(this.#options.confUID, this.#options.creator);
    state.participants[this.#self] = listener(this.#self);
    return state;
  }

  get state(): WebinarState {
    return this.#state;
  }

  get me(): WebinarParticipant {
    return participantOf(this.#state, this.#self) ?? listener(this.#self);
  }

  close(): void {
    clearTimeout(this.#timer);
  }

  /** Calls `changed` only if the action has an effect, so `changed` may apply actions of its own. */
  apply(action: WebinarAction): void {
    const before = this.#state;
    const isSnapshot = action.action === "webinar.state.snapshot";
    const next = isSnapshot ? this.#adopt(action) : reduceWebinarState(before, action);
    if (next === before) return;
    this.#state = next;
    // Actions from before the leader joined never reach the leader, so they must not be reapplied.
    if (action.action === "webinar.organizer.joined") this.#recent = [];
    else if (action.actionId && !isSnapshot) this.#recent = [...this.#recent.slice(1 - maxActions.reapplied), action];
    if (this.me.isOrganizer) this.#scheduleBroadcast();
    const { appliedActionsOrder, revision, updatedAt, ...content } = next;
    const announced = JSON.stringify(content);
    if (announced === this.#announced) return;
    this.#announced = announced;
    this.#options.changed(action, before);
  }

  /** Takes over the list of members that the server has sent. */
  meet(users: { UIN: number; CID: string }[]): void {
    const { creator, self } = this.#options;
    for (const { UIN, CID } of users) this.#connections.set(UIN, CID);
    // If the leader is away, there may be no other member who could announce that.
    if (creator !== self && !this.#connections.has(creator))
      this.#applyNotification("webinar.organizer.left", creator, "");
  }

  joined(uin: number, cid: string): void {
    const before = this.#connections.get(uin);
    this.#connections.set(uin, cid);
    this.#answered.add(uin);
    // The server may not have noticed yet that the member's previous connection is dead.
    if (!isSameConnection(before, cid)) this.#applyNotification("webinar.participant.left", uin, cid);
    if (uin === this.#options.creator) this.#applyNotification("webinar.organizer.joined", uin, cid);
    const isLed = Object.keys(this.#state.organizers).some((organizer) => organizer !== String(uin));
    if (isLed ? this.me.isOrganizer : this.me.grant !== "none") this.#scheduleBroadcast();
  }

  left(uin: number, cid: string): void {
    // The member is already back, and only the previous connection was closed.
    if (!isSameConnection(this.#connections.get(uin), cid)) return;
    this.#connections.delete(uin);
    this.#applyNotification("webinar.participant.left", uin, cid);
  }

  /**
   * Applies what the server reports about a member as an action of that member. It has no ID, which would allow it only
   * once: a member may come and go repeatedly with the same connection.
   */
  #applyNotification(action: WebinarActionName, originUIN: number, originCID: string): void {
    const about = { scope: "webinar", ver: 1, confUID: this.#state.confUID, ts: Date.now(), payload: {} } as const;
    this.apply({ ...about, action, actionId: "", originUIN, originCID });
  }

  #scheduleBroadcast(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      const { revision, appliedActionsOrder: applied } = this.#state;
      // The higher revision makes it count as newer than the state of a member who has just joined.
      const about = { revision: revision + 1, appliedActionsOrder: applied.slice(-maxActions.announced) };
      this.#options.tell({ ...this.#state, ...about });
    }, broadcastDelayMs);
  }

  #isPresent(uin: string): boolean {
    return uin === this.#self || this.#connections.has(Number(uin));
  }

  /**
   * Returns what a member says of themselves, as far as it can be true. While the leader is away no member can get the
   * right to speak, so a leader who returns only accepts rights that they remember.
   */
  #readClaim(uin: number, received: WebinarState): WebinarParticipant {
    const { creator, self, earlier } = this.#options;
    const claim = participantOf(received, uin) ?? listener(String(uin));
    const isRemembered = creator === self && earlier?.confUID === received.confUID;
    return isRemembered && participantOf(earlier, uin)?.grant !== claim.grant ? listener(String(uin)) : claim;
  }

  /**
   * Everything is adopted from the leader, whom the server names. Other members only count while the leader is away, or
   * for a leader who returns: once each, and only for what they say of themselves.
   */
  #adopt({ originUIN, payload }: WebinarAction): WebinarState {
    const own = this.#state;
    const { creator, self } = this.#options;
    const isLeader = originUIN === creator;
    const isLed = creator !== self && this.#connections.has(creator);
    if (!isLeader && (isLed || this.#hasLeaderCopy || this.#answered.has(originUIN))) return own;
    const received = readWebinarState(payload.state);
    if (received.confUID !== own.confUID) return own;
    const known = isLeader && !this.#hasLeaderCopy ? this.#createState() : own;
    if (isLeader) {
      this.#hasLeaderCopy = true;
      // The leader has returned and missed this client's broadcast, perhaps because the leader's page was busy for too
      // long.
      if (this.me.grant !== "none" && !participantOf(received, self)) this.#scheduleBroadcast();
    } else {
      this.#answered.add(originUIN);
      received.participants = { [originUIN]: this.#readClaim(originUIN, received) };
    }
    const [right, other] = isLeader ? [received, known] : [known, received];
    const { createdByUIN } = own;
    // A leader who has just returned may not know yet who may speak. Only members who are present are kept, because the
    // others would add up.
    const participants = Object.fromEntries(
      Object.entries({ ...other.participants, ...right.participants })
        .filter(([uin]) => other === received || participantOf(received, uin) || this.#isPresent(uin))
        .map(([uin, participant]) => [uin, { ...participant, uin, isOrganizer: uin === createdByUIN }]),
    );
    const presents = [right, other].map(({ mediaPresenterUIN }) => mediaPresenterUIN);
    const mediaPresenterUIN = presents.find((uin) => participantOf({ participants }, uin)?.grant === "media") ?? "";
    const { appliedActionsOrder } = received;
    const next = { ...right, createdByUIN, participants, mediaPresenterUIN, appliedActionsOrder };
    return this.#recent.reduce((state, action) => reduceWebinarState(state, action), next);
  }
}
