/**
 * A webinar as this client takes part in it: keeps its state, tells the others what the user does, and lets what the state says
 * of him open and close his microphone, screen and camera.
 */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { isSameConnection } from "../../../modules/ovtools/media/confSignals.ts";
import { type OvWebinar, openCamera } from "../../../modules/ovtools/media/webinar.ts";
import {
  createInitialState,
  listener,
  participantOf,
  reduceWebinarState,
  type WebinarAction,
  WebinarActionCode,
  type WebinarActionName,
  type WebinarInvite,
  type WebinarParticipant,
  type WebinarState,
  webinarId,
} from "../../../modules/ovtools/media/webinarState.ts";
import type { EventArgs, RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { PlainRecord } from "../../../modules/ovtools/ovService/base/data.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { showCallCard } from "../calls/callCard.ts";
import { captureScreen, pickScreen } from "../calls/screenPicker.ts";
import { tellFailure } from "./failures.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  /** Answered by the webinar that the user is in. */
  interface PageEvents {
    getWebinarState(uid: number): WebinarState | undefined;
    /** Applies an action here, and tells it to the others. */
    sendWebinarAction(action: WebinarActionName, payload: PlainRecord): void;
    /** Without a state the user has left it. */
    webinar_state_changed(state: WebinarState | undefined): void;
  }
}

interface WebinarControlOptions {
  root: RootScope;
  media: OvWebinar;
  /** Who has started the webinar, and leads it. */
  creator: number;
  leave(): void;
  /** Something that is seen has changed. */
  changed(): void;
}

/** Whoever was about to mute himself when somebody else did so presses that late, in milliseconds. */
const lateClick = 1000;

const isHeard = ({ grant, micState }: WebinarParticipant) => grant !== "none" && micState === "unmuted";
/** With these the user ends it himself. */
const ownSilence: ReadonlySet<string> = new Set<WebinarActionName>([
  "webinar.mic.stateChange",
  "webinar.speaker.release",
]);

/** Milliseconds: when a webinar begins hundreds come at once, and everybody gets what is told to one of them. */
const gathering = 300;

type Shown = "screen" | "camera";
const isShown = (source: WebinarParticipant["mediaSource"]): source is Shown =>
  source === "screen" || source === "camera";
async function openScreen(): Promise<MediaStream | undefined> {
  const screen = await pickScreen();
  return screen === undefined ? undefined : captureScreen(screen);
}

export class WebinarControl {
  /** The line to the others is being restored. */
  isCutOff = false;
  readonly #options: WebinarControlOptions;
  readonly #self = String(ovConst.UserInfo.UIN);
  readonly #cid = String(ovConst.UserInfo.CID ?? "");
  #state: WebinarState;
  /** With which one somebody has come last. */
  readonly #connections = new Map<number, string>();
  /** The invitation that the user is being asked about. */
  #prompt: { id: string; over: AbortController } | undefined;
  #snapshotTimer: ReturnType<typeof setTimeout> | undefined;
  /** When somebody else has silenced the user. */
  #silenced = Number.NEGATIVE_INFINITY;

  constructor(options: WebinarControlOptions) {
    this.#options = options;
    const { root, media, creator, changed } = options;
    const { uid, over: signal } = media;
    media.lineBroke = (isBroken) => {
      this.isCutOff = isBroken;
      changed();
    };
    this.#state = createInitialState(uid, creator);
    this.#state.participants[this.#self] = { ...listener(this.#self), activeCIDs: [this.#cid] };
    root.$on("getWebinarState", (_event, [wanted]) => (wanted === uid ? this.#state : undefined), { signal });
    root.$on("sendWebinarAction", (_event, [action, payload]) => this.act(action, payload), { signal });
    root.$on("webinar_action", (_event, [action]) => this.#apply(action), { signal });
    root.$on("media_conf_user_joined", (_event, [who]) => this.#joined(who), { signal });
    root.$on("media_conf_leave", (_event, [who]) => this.#left(who), { signal });
    signal.addEventListener("abort", () => {
      clearTimeout(this.#snapshotTimer);
      this.#prompt?.over.abort();
      root.$broadcast("webinar_state_changed", [undefined]);
    });
  }

  /** Whoever has started the webinar leads it. */
  start(): void {
    const { root, creator, media } = this.#options;
    const leads = ovService.IM(creator);
    if (leads) this.act("webinar.organizer.joined", { uin: this.#self, cid: this.#cid });
    else root.$broadcast("webinar_state_changed", [this.#state]);
    const learn = ({ Users }: { Users?: { UIN: number; CID: string }[] }) => {
      if (media.over.aborted || !Users) return;
      for (const { UIN, CID } of Users) this.#connections.set(UIN, CID);
      // While he is away there may be nobody else who could tell that.
      if (!leads && !this.#connections.has(creator)) this.#notice("webinar.organizer.left", creator, "", {});
    };
    root.SendCMDToServer([CMD.cs_get_media_conf_user_list, ovConst.SessionID, media.uid, learn]);
  }

  get state(): WebinarState {
    return this.#state;
  }

  get me(): WebinarParticipant {
    return participantOf(this.#state, this.#self) ?? listener(this.#self);
  }

  /** The user's own open request. */
  get request(): string | undefined {
    return this.#state.requests.find(({ uin }) => uin === this.#self)?.requestId;
  }

  /** Asks the organizers for the word, or for the stage. */
  ask(requestedGrant: "voice" | "media"): void {
    if (this.request) return;
    const about = { requestedGrant, mediaSource: "unknown", originCID: this.#cid };
    this.act("webinar.request.create", { requestId: webinarId("req"), ...about });
  }

  cancelRequest(): void {
    this.act("webinar.request.cancel", { requestId: this.request });
  }

  /** They stand in the list of participants. */
  showRequests(): void {
    this.#options.root.$broadcast("toggleTool", ["MediaConfUsers"]);
  }

  releaseGrant(): void {
    this.act("webinar.speaker.release", { release: "all", mediaCID: this.#cid });
  }

  /** Only the user himself ever turns his microphone on. One that could not be opened before is tried again. */
  async setMic(isOn: boolean): Promise<void> {
    const { media, changed } = this.#options;
    if (isOn && performance.now() - this.#silenced < lateClick) return changed();
    if (isOn && !media.hasMicrophone && !(await this.#openMicrophone())) return changed();
    // Only now: whatever others did while it was being opened has muted it again.
    media.muteLocalMic(!isOn);
    this.act("webinar.mic.stateChange", { micState: isOn ? "unmuted" : "muted" });
  }

  /** Another one takes its place, if there is any. */
  async microphoneLost(): Promise<void> {
    if (!(await this.#openMicrophone())) await this.setMic(false);
  }

  async #openMicrophone(): Promise<boolean> {
    try {
      await this.#options.media.startVoiceSpeaker();
      return true;
    } catch (failure) {
      console.error(`[webinar] voice start error: ${failure}`);
      tellFailure(ovService.micErrorReason(failure));
      return false;
    }
  }

  /** Shows the screen or the camera to everybody, or ends that. */
  async toggleMedia(kind: Shown): Promise<void> {
    const { media } = this.#options;
    if (this.me.mediaSource === kind) return this.#tellMedia("none");
    try {
      const open = kind === "camera" ? () => openCamera() : openScreen;
      if (!(await media.startMediaTracks(open))) return;
      this.#tellMedia(kind);
      // The stage may have been taken from him while he chose.
      if (this.me.mediaSource !== kind) await media.stopMediaTracks();
    } catch (failure) {
      console.error(`[webinar] media start error: ${failure}`);
      toast(text(kind === "screen" ? "conf.noScreen" : "conf.noCamera"), "error");
    }
  }

  /** The presentation has ended by itself. */
  presentationEnded(): void {
    if (isShown(this.me.mediaSource)) this.#tellMedia("none");
  }

  /** Tells that the user goes. */
  leaving(): void {
    if (this.#state.state === "closed") return;
    if (this.me.isOrganizer) this.#tell("webinar.organizer.left", { uin: this.#self, cid: this.#cid });
    this.#tell("webinar.participant.left", { targetUIN: this.#self, targetCID: this.#cid });
  }

  act(action: WebinarActionName, payload: PlainRecord): void {
    this.#apply(this.#tell(action, payload));
  }

  #tellMedia(mediaSource: Shown | "none"): void {
    this.act("webinar.media.stateChange", { mediaSource, mediaCID: this.#cid });
  }

  #tell(action: WebinarActionName, payload: PlainRecord): WebinarAction {
    const { uid } = this.#options.media;
    const about = { scope: "webinar", ver: 1, action, actionId: webinarId("act", 6), ts: Date.now(), payload } as const;
    const message = JSON.stringify({ UID: String(uid), cmd: WebinarActionCode[action], ...about });
    this.#options.root.SendCMDToServer([CMD.cs_media_conf_broadcast, ovConst.SessionID, message]);
    return { ...about, confUID: String(uid), originUIN: Number(this.#self), originCID: this.#cid };
  }

  #apply(action: WebinarAction): void {
    const { root, leave, changed } = this.#options;
    const before = this.me;
    const { length: asked } = this.#state.requests;
    const next = reduceWebinarState(this.#state, action);
    if (next === this.#state) return;
    this.#state = next;
    this.#follow(before, this.me);
    // Whoever is in the middle of a sentence would go on.
    if (isHeard(before) && !isHeard(this.me) && !ownSilence.has(action.action)) {
      this.#silenced = performance.now();
      toast(text("conf.silenced"), "error");
    }
    if (next.state === "closed") {
      leave();
      return;
    }
    this.#askAboutInvitation();
    // He may be presenting from another program.
    const newest = next.requests[asked];
    if (this.me.isOrganizer && newest) {
      const name = root.getDisplayName(Number(newest.uin));
      root.$broadcast("showNotifyMessage", [true, ovService.Lang(910), name, true, Number(next.confUID)]);
    }
    root.$broadcast("webinar_state_changed", [next]);
    changed();
  }

  /** Others can close what the user sends. What they open is his microphone alone, and that is muted until he turns it on. */
  #follow(before: WebinarParticipant, now: WebinarParticipant): void {
    const { media } = this.#options;
    if (isShown(before.mediaSource) && !isShown(now.mediaSource)) void media.stopMediaTracks();
    if (now.micState === "muted") media.muteLocalMic(true);
    if (before.grant !== "none" && now.grant === "none") void media.stopVoiceSpeaker();
    if (before.grant === "none" && now.grant !== "none" && !media.hasMicrophone) void this.#openMicrophone();
  }

  /** Whoever comes later learns the state from one of those who know it: an organizer, else somebody who speaks. */
  #joined({ UID, UIN, CID }: EventArgs<"media_conf_user_joined">[0]): void {
    if (UID !== this.#options.media.uid || ovService.IM(UIN)) return;
    this.#connections.set(UIN, CID);
    if (String(UIN) === this.#state.createdByUIN) {
      this.#notice("webinar.organizer.joined", UIN, CID, { uin: UIN, cid: CID });
    }
    const { participants } = this.#state;
    const others = Object.values(participants).filter(({ uin, connected }) => connected && uin !== String(UIN));
    const organizers = others.filter(({ isOrganizer }) => isOrganizer);
    const speakers = others.filter(({ grant }) => grant !== "none");
    const [first] = (organizers.length ? organizers : speakers).map(({ uin }) => Number(uin)).sort((a, b) => a - b);
    if (first !== Number(this.#self)) return;
    this.#snapshotTimer ??= setTimeout(() => this.#tellState(), gathering);
  }

  /** It counts as newer than the state of who has just come, who remembers himself what he has applied. */
  #tellState(): void {
    this.#snapshotTimer = undefined;
    const revision = this.#state.revision + 1;
    const state = { ...this.#state, revision, appliedActions: {}, appliedActionsOrder: [] };
    this.#tell("webinar.state.snapshot", { state });
  }

  #left({ UID, UIN, CID }: EventArgs<"media_conf_leave">[0]): void {
    if (UID !== this.#options.media.uid || ovService.IM(UIN)) return;
    const { activeCIDs: known = [], isOrganizer = false } = participantOf(this.#state, UIN) ?? {};
    // He is back already, and only his line of before is gone. Organizers are known by all their lines.
    if (!isOrganizer && !isSameConnection(this.#connections.get(UIN), CID)) return;
    // Other clients may know the connection by another name than the server.
    const targetCID = known.includes(CID) ? CID : (known[0] ?? CID);
    this.#notice("webinar.participant.left", UIN, CID, { targetUIN: UIN, targetCID });
  }

  /** What the server tells of somebody, as an action of his. It has no name: he may come and go with the same connection. */
  #notice(action: WebinarActionName, originUIN: number, originCID: string, payload: PlainRecord): void {
    const about = { scope: "webinar", ver: 1, confUID: this.#state.confUID, ts: Date.now() } as const;
    this.#apply({ ...about, action, actionId: "", originUIN, originCID, payload });
  }

  #askAboutInvitation(): void {
    const invite = this.#state.invites.find(({ toUIN }) => toUIN === this.#self);
    if (invite?.inviteId === this.#prompt?.id) return;
    this.#prompt?.over.abort();
    this.#prompt = undefined;
    if (invite) this.#showInvitation(invite);
  }

  #showInvitation({ inviteId, fromUIN, createdAt, expiresAt }: WebinarInvite): void {
    const over = new AbortController();
    this.#prompt = { id: inviteId, over };
    // Both times are of the organizer's clock, and that of this computer may be minutes away from it.
    const timer = setTimeout(() => this.act("webinar.invite.expire", { inviteId }), expiresAt - createdAt);
    over.signal.addEventListener("abort", () => clearTimeout(timer));
    const accept = () => this.act("webinar.invite.accept", { inviteId, acceptedCID: this.#cid });
    const decline = () => this.act("webinar.invite.reject", { inviteId });
    const { Lang } = ovService;
    const from = Number(fromUIN);
    const { root, media } = this.#options;
    const name = root.getDisplayName(from);
    // He may be listening from another program.
    root.$broadcast("showNotifyMessage", [true, Lang(931), name, true, media.uid]);
    const about = { id: "webinarInvitation", uin: from, name };
    const buttons = [
      { id: "acceptWebinarInvitation", icon: "microphone", label: Lang(913), kind: "accept", run: accept } as const,
      { id: "declineWebinarInvitation", icon: "times", label: Lang(932), kind: "refuse", run: decline } as const,
    ];
    showCallCard({ ...about, heading: Lang(930), title: Lang(931), buttons }, over.signal);
  }
}
