/**
 * The user's part in a webinar: keeps its state, sends the user's actions to the other members, and opens and closes
 * the user's microphone, screen and camera as the state requires.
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
  /** Handled by the webinar that the user is in. */
  interface PageEvents {
    getWebinarState(uid: number): WebinarState | undefined;
    /** Applies an action here and sends it to the other members. */
    sendWebinarAction(action: WebinarActionName, payload: PlainRecord): void;
    /** The state is undefined when the user has left. */
    webinar_state_changed(state: WebinarState | undefined): void;
  }
}

interface WebinarControlOptions {
  root: RootScope;
  media: OvWebinar;
  /** The user who has started the webinar and leads it. */
  creator: number;
  /** State of the last webinar when the user left it. */
  earlier?: WebinarState | undefined;
  leave(): void;
  /** Called when something visible has changed. */
  changed(): void;
  /** Shows an organizer's invitation to speak until the signal is aborted. */
  showInvitation(organizer: number, answer: (isAccepted: boolean) => void, signal: AbortSignal): void;
}

/** For this long after another user has muted them, a user's click can't unmute: it was probably meant to mute. */
const unmuteBlockMs = 1000;

const isHeard = ({ grant, micState }: WebinarParticipant) => grant !== "none" && micState === "unmuted";
/** Actions with which users end their own speaking. */
const selfMuteActions: ReadonlySet<string> = new Set<WebinarActionName>([
  "webinar.mic.stateChange",
  "webinar.speaker.release",
]);

type Shown = "screen" | "camera";
export const isShown = (source: WebinarParticipant["mediaSource"] | undefined): source is Shown =>
  source === "screen" || source === "camera";
async function openScreen(): Promise<MediaStream | undefined> {
  const screen = await pickScreen();
  return screen === undefined ? undefined : captureScreen(screen);
}

export class WebinarControl {
  /** Whether the connection to the other members is lost and being restored. */
  isCutOff = false;
  readonly #options: WebinarControlOptions;
  readonly #self = String(ovConst.UserInfo.UIN);
  readonly #cid = String(ovConst.UserInfo.CID ?? "");
  readonly #copy: WebinarCopy;
  /** The invitation that is being shown. */
  #prompt: { id: string; over: AbortController } | undefined;
  /** When another user has muted this one. */
  #mutedAt = Number.NEGATIVE_INFINITY;

  constructor(options: WebinarControlOptions) {
    this.#options = options;
    const { root, media, creator, earlier, changed } = options;
    const { uid, over: signal } = media;
    media.onConnectionChange = (isBroken) => {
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

  /** Makes the user the organizer if they have started the webinar, and fetches the members. */
  start(): void {
    const { root, creator, media } = this.#options;
    if (ovService.IM(creator)) this.act("webinar.organizer.joined", { uin: this.#self, cid: this.#cid });
    else root.$broadcast("webinar_state_changed", [this.state]);
    const onMembers = ({ Users }: { Users?: { UIN: number; CID: string }[] }) => {
      if (!media.over.aborted && Users) this.#copy.meet(Users);
    };
    root.SendCMDToServer([CMD.cs_get_media_conf_user_list, ovConst.SessionID, media.uid, onMembers]);
  }

  get state(): WebinarState {
    return this.#copy.state;
  }

  get me(): WebinarParticipant {
    return this.#copy.me;
  }

  /** ID of the user's own pending request. */
  get request(): string | undefined {
    return this.state.requests.find(({ uin }) => uin === this.#self)?.requestId;
  }

  /** Asks the organizers for the permission to speak, or to present. */
  ask(requestedGrant: "voice" | "media"): void {
    if (this.request) return;
    const about = { requestedGrant, mediaSource: "unknown", originCID: this.#cid };
    this.act("webinar.request.create", { requestId: webinarId("req"), ...about });
  }

  cancelRequest(): void {
    this.act("webinar.request.cancel", { requestId: this.request });
  }

  /** Opens the list of participants, which contains the requests. */
  showRequests(): void {
    this.#options.root.$broadcast("toggleTool", ["MediaConfUsers"]);
  }

  releaseGrant(): void {
    this.act("webinar.speaker.release", { release: "all", mediaCID: this.#cid });
  }

  /**
   * Mutes or unmutes the microphone. Only the user can unmute it. If it couldn't be opened before, this tries again.
   */
  async setMic(isOn: boolean): Promise<void> {
    const { media, changed } = this.#options;
    if (isOn && performance.now() - this.#mutedAt < unmuteBlockMs) return changed();
    if (isOn && !media.hasMicrophone && !(await this.#openMicrophone())) return changed();
    // Only after the microphone is open, as another user's action may have muted it meanwhile.
    media.muteLocalMic(!isOn);
    this.act("webinar.mic.stateChange", { micState: isOn ? "unmuted" : "muted" });
    // The action has no effect if the user has lost the permission to speak meanwhile.
    if (!isHeard(this.me)) media.muteLocalMic(true);
    changed();
  }

  /** Switches to another microphone, or mutes the user if there is none. */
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

  /** Starts or stops presenting the screen or the camera. */
  async toggleMedia(kind: Shown): Promise<void> {
    const { media } = this.#options;
    if (this.me.mediaSource === kind) return this.#tellMedia("none");
    try {
      const open = kind === "camera" ? () => openCamera() : openScreen;
      if (!(await media.startMediaTracks(open))) return;
      this.#tellMedia(kind);
      // The user may have lost the permission to present while choosing a screen.
      if (this.me.mediaSource !== kind) await media.stopMediaTracks();
    } catch (failure) {
      console.error(`[webinar] media start error: ${failure}`);
      toast(text(kind === "screen" ? "conf.noScreen" : "conf.noCamera"), "error");
    }
  }

  /** Called when the presentation has ended without the user's action. */
  presentationEnded(): void {
    if (isShown(this.me.mediaSource)) this.#tellMedia("none");
  }

  /** Notifies the other members that the user leaves. */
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
    this.#updateDevices(before, this.me);
    const next = this.state;
    // Without this notice, a user in the middle of a sentence would go on unheard.
    if (isHeard(before) && !isHeard(this.me) && !selfMuteActions.has(action.action)) {
      this.#mutedAt = performance.now();
      toast(text("conf.silenced"), "error");
    }
    if (next.state === "closed") {
      leave();
      return;
    }
    this.#updateInvitation();
    // The organizer may be presenting from another program, and needs a notification.
    const newest = next.requests[old.requests.length];
    if (this.me.isOrganizer && newest) {
      const name = root.getDisplayName(Number(newest.uin));
      root.$broadcast("showNotifyMessage", [true, text("webinar.requests"), name, true, Number(next.confUID)]);
    }
    root.$broadcast("webinar_state_changed", [next]);
    changed();
  }

  /**
   * Applies changes by other users to the devices. Others can close the microphone and the presentation. They can only
   * open the microphone, which stays muted until the user unmutes it.
   */
  #updateDevices(before: WebinarParticipant, now: WebinarParticipant): void {
    const { media } = this.#options;
    if (isShown(before.mediaSource) && !isShown(now.mediaSource)) void media.stopMediaTracks();
    if (!isHeard(now)) media.muteLocalMic(true);
    // The others don't know that the microphone is muted if it was so when the user got the permission, or if the user
    // has reconnected unnoticed.
    else if (media.isMuted) this.act("webinar.mic.stateChange", { micState: "muted" });
    if (before.grant !== "none" && now.grant === "none") void media.stopVoiceSpeaker();
    if (before.grant === "none" && now.grant !== "none" && !media.hasMicrophone) void this.#openMicrophone();
  }

  #updateInvitation(): void {
    const invite = this.state.invites.find(({ toUIN }) => toUIN === this.#self);
    if (invite?.inviteId === this.#prompt?.id) return;
    this.#prompt?.over.abort();
    this.#prompt = undefined;
    if (invite) this.#showInvitation(invite);
  }

  #showInvitation({ inviteId, fromUIN, createdAt, expiresAt }: WebinarInvite): void {
    const over = new AbortController();
    this.#prompt = { id: inviteId, over };
    // Both times come from the organizer's clock, which may differ from this computer's by minutes.
    const timer = setTimeout(() => this.act("webinar.invite.expire", { inviteId }), expiresAt - createdAt);
    over.signal.addEventListener("abort", () => clearTimeout(timer));
    const from = Number(fromUIN);
    const { root, media, showInvitation } = this.#options;
    // The user may be listening from another program, and needs a notification.
    root.$broadcast("showNotifyMessage", [true, text("webinar.invited"), root.getDisplayName(from), true, media.uid]);
    const answer = (isAccepted: boolean) => {
      if (isAccepted) this.act("webinar.invite.accept", { inviteId, acceptedCID: this.#cid });
      else this.act("webinar.invite.reject", { inviteId });
    };
    showInvitation(from, answer, over.signal);
  }
}
