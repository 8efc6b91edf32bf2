/**
 * This client's copy of a webinar, and how it stays the same as everybody else's:
 *
 * - The copy of whoever leads it holds. He tells it after whatever has happened, and the others take it; what he hasn't heard
 *   yet they apply to it again.
 * - While he is away, nobody gives anything. Whoever comes then learns from those who have the word how it stands.
 * - A stay is a connection. Whoever goes, or comes over another one, has neither the word nor a request.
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
  /** Who has started the webinar, and leads it. */
  creator: number;
  self: number;
  /** The state when this client last left a webinar, which may have been another one. */
  earlier?: WebinarState | undefined;
  /** An action has changed the state, which was another one before. */
  changed(action: WebinarAction, before: WebinarState): void;
  /** Sends the state to all others. */
  tell(state: WebinarState): void;
}

/** Milliseconds: when a webinar begins hundreds come at once, and everybody gets what is told to one of them. */
const gathering = 300;
/** How many actions may be on their way to somebody who tells the state, and how many he names as applied. */
const recent = { heard: 20, told: 50 };

export class WebinarCopy {
  readonly #options: WebinarCopyOptions;
  readonly #self: string;
  #state: WebinarState;
  /** With which one somebody has come last. */
  readonly #connections = new Map<number, string>();
  #recent: WebinarAction[] = [];
  /** Members who have said whether they have the word, or came later than this client. */
  readonly #heard = new Set<number>();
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
    const isTold = action.action === "webinar.state.snapshot";
    const next = isTold ? this.#take(action) : reduceWebinarState(before, action);
    if (next === before) return;
    this.#state = next;
    // What was before he came he has not heard, and never will.
    if (action.action === "webinar.organizer.joined") this.#recent = [];
    else if (action.actionId && !isTold) this.#recent = [...this.#recent.slice(1 - recent.heard), action];
    if (this.me.isOrganizer) this.#tellSoon();
    const { appliedActionsOrder, revision, updatedAt, ...content } = next;
    const announced = JSON.stringify(content);
    if (announced === this.#announced) return;
    this.#announced = announced;
    this.#options.changed(action, before);
  }

  /** Who is there, as the server knows it. */
  meet(users: { UIN: number; CID: string }[]): void {
    const { creator, self } = this.#options;
    for (const { UIN, CID } of users) this.#connections.set(UIN, CID);
    // While he is away there may be nobody else who could tell that.
    if (creator !== self && !this.#connections.has(creator)) this.#notice("webinar.organizer.left", creator, "");
  }

  joined(uin: number, cid: string): void {
    const before = this.#connections.get(uin);
    this.#connections.set(uin, cid);
    this.#heard.add(uin);
    // The server may take its time to notice that his line of before is dead.
    if (!isSameConnection(before, cid)) this.#notice("webinar.participant.left", uin, cid);
    if (uin === this.#options.creator) this.#notice("webinar.organizer.joined", uin, cid);
    const isLed = Object.keys(this.#state.organizers).some((organizer) => organizer !== String(uin));
    if (isLed ? this.me.isOrganizer : this.me.grant !== "none") this.#tellSoon();
  }

  left(uin: number, cid: string): void {
    // He is back already, and only his line of before is gone.
    if (!isSameConnection(this.#connections.get(uin), cid)) return;
    this.#connections.delete(uin);
    this.#notice("webinar.participant.left", uin, cid);
  }

  /** What the server tells of somebody, as an action of his. It has no name: he may come and go with the same connection. */
  #notice(action: WebinarActionName, originUIN: number, originCID: string): void {
    const about = { scope: "webinar", ver: 1, confUID: this.#state.confUID, ts: Date.now(), payload: {} } as const;
    this.apply({ ...about, action, actionId: "", originUIN, originCID });
  }

  #tellSoon(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      const { revision, appliedActionsOrder: applied } = this.#state;
      // It counts as newer than the state of who has just come.
      const about = { revision: revision + 1, appliedActionsOrder: applied.slice(-recent.told) };
      this.#options.tell({ ...this.#state, ...about });
    }, gathering);
  }

  #isPresent(uin: string): boolean {
    return uin === this.#self || this.#connections.has(Number(uin));
  }

  /**
   * Returns what a member says of themselves, as far as it can be true: while the leader is away nobody can give the word, so a
   * returning leader believes only in grants from before.
   */
  #claimOf(uin: number, told: WebinarState): WebinarParticipant {
    const { creator, self, earlier } = this.#options;
    const claim = participantOf(told, uin) ?? listener(String(uin));
    const isRemembered = creator === self && earlier?.confUID === told.confUID;
    return isRemembered && participantOf(earlier, uin)?.grant !== claim.grant ? listener(String(uin)) : claim;
  }

  /**
   * The leader, whom the server names, is believed in everything. Other members are only asked while the leader is away, or by
   * the leader who comes back: once, and about nobody but themselves.
   */
  #take({ originUIN, payload }: WebinarAction): WebinarState {
    const own = this.#state;
    const { creator, self } = this.#options;
    const isLeader = originUIN === creator;
    const isLed = creator !== self && this.#connections.has(creator);
    if (!isLeader && (isLed || this.#hasLeaderCopy || this.#heard.has(originUIN))) return own;
    const told = readWebinarState(payload.state);
    if (told.confUID !== own.confUID) return own;
    const known = isLeader && !this.#hasLeaderCopy ? this.#createState() : own;
    if (isLeader) {
      this.#hasLeaderCopy = true;
      // The leader has come back, and missed what this client told: its page may have been busy for too long.
      if (this.me.grant !== "none" && !participantOf(told, self)) this.#tellSoon();
    } else {
      this.#heard.add(originUIN);
      told.participants = { [originUIN]: this.#claimOf(originUIN, told) };
    }
    const [right, other] = isLeader ? [told, known] : [known, told];
    const { createdByUIN } = own;
    // A leader who has just come back may not know yet who speaks. Only members who are present are kept: others would add up.
    const participants = Object.fromEntries(
      Object.entries({ ...other.participants, ...right.participants })
        .filter(([uin]) => other === told || participantOf(told, uin) || this.#isPresent(uin))
        .map(([uin, participant]) => [uin, { ...participant, uin, isOrganizer: uin === createdByUIN }]),
    );
    const presents = [right, other].map(({ mediaPresenterUIN }) => mediaPresenterUIN);
    const mediaPresenterUIN = presents.find((uin) => participantOf({ participants }, uin)?.grant === "media") ?? "";
    const { appliedActionsOrder } = told;
    const next = { ...right, createdByUIN, participants, mediaPresenterUIN, appliedActionsOrder };
    return this.#recent.reduce((state, action) => reduceWebinarState(state, action), next);
  }
}
