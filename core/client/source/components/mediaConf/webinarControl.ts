/**
 * A webinar as this client takes part in it: keeps its state, tells the others what the user does, and lets what the state says
 * of him open and close his microphone, screen and camera.
 */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { type OvWebinar, openCamera } from "../../../modules/ovtools/media/webinar.ts";
import { WebinarCopy } from "../../../modules/ovtools/media/webinarCopy.ts";
import {
  listener,
  participantOf,
  type WebinarAction,
  WebinarActionCode,
  type WebinarActionName,
  type WebinarInvite,
  type WebinarParticipant,
  type WebinarState,
  webinarId,
} from "../../../modules/ovtools/media/webinarState.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { PlainRecord } from "../../../modules/ovtools/ovService/base/data.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { captureScreen, pickScreen } from "../calls/screenPicker.ts";
import { showMediaError } from "./failures.ts";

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
  /** The state when the user last left a webinar. */
  earlier?: WebinarState | undefined;
  leave(): void;
  /** Something that is seen has changed. */
  changed(): void;
  /** Shows that an organizer invites the user to speak, until the signal is aborted. */
  showInvitation(organizer: number, answer: (isAccepted: boolean) => void, signal: AbortSignal): void;
}

/** Whoever was about to mute himself when somebody else did so presses that late, in milliseconds. */
const lateClick = 1000;

const isHeard = ({ grant, micState }: WebinarParticipant) => grant !== "none" && micState === "unmuted";
/** With these the user ends it himself. */
const ownSilence: ReadonlySet<string> = new Set<WebinarActionName>([
  "webinar.mic.stateChange",
  "webinar.speaker.release",
]);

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
  readonly #copy: WebinarCopy;
  /** The invitation that the user is being asked about. */
  #prompt: { id: string; over: AbortController } | undefined;
  /** When somebody else has silenced the user. */
  #silenced = Number.NEGATIVE_INFINITY;

  constructor(options: WebinarControlOptions) {
    this.#options = options;
    const { root, media, creator, earlier, changed } = options;
    const { uid, over: signal } = media;
    media.lineBroke = (isBroken) => {
      this.isCutOff = isBroken;
      changed();
    };
    this.#copy = new WebinarCopy({
      ...{ confUID: uid, creator, earlier, self: Number(this.#self) },
      changed: (action, before) => this.#changed(action, before),
      tell: (state) => void this.#tell("webinar.state.snapshot", { state }),
    });
    root.$on("getWebinarState", (_event, [wanted]) => (wanted === uid ? this.state : undefined), { signal });
    root.$on("sendWebinarAction", (_event, [action, payload]) => this.act(action, payload), { signal });
    root.$on("webinar_action", (_event, [action]) => this.#copy.apply(action), { signal });
    const isOther = ({ UID, UIN }: { UID: number; UIN: number }) => UID === uid && !ovService.IM(UIN);
    root.$on("media_conf_user_joined", (_, [who]) => void (isOther(who) && this.#copy.joined(who.UIN, who.CID)), {
      signal,
    });
    root.$on("media_conf_leave", (_, [who]) => void (isOther(who) && this.#copy.left(who.UIN, who.CID)), { signal });
    signal.addEventListener("abort", () => {
      this.#copy.close();
      this.#prompt?.over.abort();
      root.$broadcast("webinar_state_changed", [undefined]);
    });
  }

  /** Whoever has started the webinar leads it. */
  start(): void {
    const { root, creator, media } = this.#options;
    if (ovService.IM(creator)) this.act("webinar.organizer.joined", { uin: this.#self, cid: this.#cid });
    else root.$broadcast("webinar_state_changed", [this.state]);
    const learn = ({ Users }: { Users?: { UIN: number; CID: string }[] }) => {
      if (!media.over.aborted && Users) this.#copy.meet(Users);
    };
    root.SendCMDToServer([CMD.cs_get_media_conf_user_list, ovConst.SessionID, media.uid, learn]);
  }

  get state(): WebinarState {
    return this.#copy.state;
  }

  get me(): WebinarParticipant {
    return this.#copy.me;
  }

  /** The user's own open request. */
  get request(): string | undefined {
    return this.state.requests.find(({ uin }) => uin === this.#self)?.requestId;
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
    // The action has no effect if the user has lost the word meanwhile.
    if (!isHeard(this.me)) media.muteLocalMic(true);
    changed();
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
      showMediaError(ovService.micErrorReason(failure));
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
    if (this.state.state === "closed") return;
    if (this.me.isOrganizer) this.#tell("webinar.organizer.left", { uin: this.#self, cid: this.#cid });
    this.#tell("webinar.participant.left", { targetUIN: this.#self, targetCID: this.#cid });
  }

  act(action: WebinarActionName, payload: PlainRecord): void {
    this.#copy.apply(this.#tell(action, payload));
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

  #changed(action: WebinarAction, old: WebinarState): void {
    const { root, leave, changed } = this.#options;
    const before = participantOf(old, this.#self) ?? listener(this.#self);
    this.#follow(before, this.me);
    const next = this.state;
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
    const newest = next.requests[old.requests.length];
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
    if (!isHeard(now)) media.muteLocalMic(true);
    // Others can't know that, when he was muted as he spoke up, or has come back without their hearing that he was gone.
    else if (media.isMuted) this.act("webinar.mic.stateChange", { micState: "muted" });
    if (before.grant !== "none" && now.grant === "none") void media.stopVoiceSpeaker();
    if (before.grant === "none" && now.grant !== "none" && !media.hasMicrophone) void this.#openMicrophone();
  }

  #askAboutInvitation(): void {
    const invite = this.state.invites.find(({ toUIN }) => toUIN === this.#self);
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
    const from = Number(fromUIN);
    const { root, media, showInvitation } = this.#options;
    // He may be listening from another program.
    root.$broadcast("showNotifyMessage", [true, ovService.Lang(931), root.getDisplayName(from), true, media.uid]);
    const answer = (isAccepted: boolean) => {
      if (isAccepted) this.act("webinar.invite.accept", { inviteId, acceptedCID: this.#cid });
      else this.act("webinar.invite.reject", { inviteId });
    };
    showInvitation(from, answer, over.signal);
  }
}
