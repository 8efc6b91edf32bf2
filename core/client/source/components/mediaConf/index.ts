/**
 * Starts, joins, leaves and closes media conferences, each of which belongs to a text conference. The user can be in
 * one at a time, and its views close when they leave.
 */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { type AudioConfOptions, OvAudioConf } from "../../../modules/ovtools/media/audioConf.ts";
import { deviceConstraints } from "../../../modules/ovtools/media/callMedia.ts";
import type { OvConference } from "../../../modules/ovtools/media/conference.ts";
import { type MediaConfState, MediaConfStateCode } from "../../../modules/ovtools/media/confSignals.ts";
import { stopTracks } from "../../../modules/ovtools/media/mediaHelpers.ts";
import { ovMediaSession } from "../../../modules/ovtools/media/mediaSession.ts";
import { OvVideoConf } from "../../../modules/ovtools/media/videoConf.ts";
import { OvWebinar } from "../../../modules/ovtools/media/webinar.ts";
import type { WebinarState } from "../../../modules/ovtools/media/webinarState.ts";
import { askServer } from "../../../modules/ovtools/other/askServer.ts";
import type { EventArgs, RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { dialogName } from "../../service/dialogIds.ts";
import { isServerThere } from "../../service/isServerThere.ts";
import { ovConst } from "../../service/ovConst.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { kindOf, showConference } from "./confButtons.ts";
import { showVoicePanel } from "./confPanel.ts";
import { showMediaError } from "./failures.ts";
import { showVideoWindow } from "./videoWindow.ts";
import { showInvitation, showWebinar } from "./webinarBar.ts";
import { WebinarControl } from "./webinarControl.ts";

/** Sends a change to the other members of the conference, and to this client's own views. */
export type TellMembers = (cmd: MediaConfState, more?: { Target?: number; mid?: string }) => void;

/** How long the server may take to start a conference, and to list its members. */
const timeoutsMs = { start: 20_000, members: 2000 };

const ended = (reason?: string) => {
  if (reason) showMediaError(reason);
};

export function createConferences(root: RootScope) {
  const { VIDEO, WEBINAR } = ovConst.mediaConf;
  let activeConference: OvConference | undefined;
  let webinar: WebinarControl | undefined;
  let lastWebinar: WebinarState | undefined;
  /** Whether the user is about to start or join a conference. */
  let isBusy = false;
  /** IDs of all connections that this client has had, as the server may take a while to notice that one is dead. */
  const ownConnections = new Set<string>();
  /** The conference that the server has been asked to start. Except for a webinar, the microphone is already open. */
  let starting: { uid: number; microphone: MediaStream | undefined; timer: ReturnType<typeof setTimeout> } | undefined;

  const statusOf = (uid: number) => root.$broadcast("getConfMediaStatus", [uid]) ?? {};

  async function openMicrophone(): Promise<MediaStream | undefined> {
    try {
      return await ovService.requestMic(undefined, await deviceConstraints("mic"));
    } catch (failure) {
      showMediaError(ovService.micErrorReason(failure));
      return undefined;
    }
  }

  async function start(uid: number, kind: number): Promise<void> {
    if (isBusy || starting || statusOf(uid).State) return;
    if (ovMediaSession.current()) return toast(text("call.busy"));
    isBusy = true;
    const isThere = await isServerThere(root);
    const microphone = kind === WEBINAR || !isThere ? undefined : await openMicrophone();
    isBusy = false;
    if (!isThere || (kind !== WEBINAR && !microphone)) return;
    // The connection may have been lost while the microphone was being opened.
    if (!ovConst.LoggedIn || ovMediaSession.current() || statusOf(uid).State) return stopTracks(microphone);
    const timer = setTimeout(() => {
      stopTracks(takeStarting());
      showMediaError("timeout");
    }, timeoutsMs.start);
    starting = { uid, microphone, timer };
    root.SendCMDToServer([CMD.cs_create_media_conf, ovConst.SessionID, uid, kind]);
  }

  /** Forgets the conference that is being started. Returns its microphone, which the caller has to use or close. */
  function takeStarting(): MediaStream | undefined {
    clearTimeout(starting?.timer);
    const microphone = starting?.microphone;
    starting = undefined;
    return microphone;
  }

  async function join(uid: number, microphone?: MediaStream): Promise<void> {
    if (isBusy || ovMediaSession.current()) {
      stopTracks(microphone);
      if (!isBusy) toast(text("call.busy"));
      return;
    }
    // During a reconnect, the request would never reach the server.
    if (!ovConst.LoggedIn) {
      stopTracks(microphone);
      return showMediaError("offline");
    }
    isBusy = true;
    try {
      if (!(await isServerThere(root))) return stopTracks(microphone);
      if (await isElsewhere(uid)) {
        stopTracks(microphone);
        return toast(text("mediaConf.otherDevice"));
      }
      const kind = kindOf(statusOf(uid));
      if (kind === WEBINAR) return void enterWebinar(uid);
      const sound = microphone ?? (await openMicrophone());
      // The conference may have ended while the user was asked for the microphone.
      if (sound && statusOf(uid).State && !ovMediaSession.current()) enter(uid, kind, sound);
      else stopTracks(sound);
    } finally {
      isBusy = false;
    }
  }

  /**
   * Whether the user is already in the conference on another device. Two devices of one user would pick up each other's
   * sound.
   */
  async function isElsewhere(uid: number): Promise<boolean> {
    const { CID } = ovConst.UserInfo;
    if (!CID) return false;
    ownConnections.add(String(CID));
    const members = await askServer(root, [CMD.cs_get_media_conf_user_list, uid], { timeoutMs: timeoutsMs.members });
    const isOther = ({ UIN, CID }: { UIN: number; CID: string }) =>
      ovService.IM(UIN) && CID && !ownConnections.has(CID);
    const found = members?.Users.some(isOther);
    if (found) console.warn(`[mediaConf] join refused: UIN already in conf ${uid} from another CID`);
    return found ?? false;
  }

  /** Shows that the user is in the conference. Returns a signal that is aborted when they leave. */
  function begin(conference: OvConference): AbortSignal {
    const { uid, over } = conference;
    activeConference = conference;
    moveFocus();
    showConference(uid);
    over.addEventListener("abort", () => {
      moveFocus();
      if (activeConference === conference) activeConference = undefined;
      lastWebinar = webinar?.state ?? lastWebinar;
      webinar = undefined;
      showConference(0);
    });
    return over;
  }

  /**
   * Moves the focus to the conversation if the focused button is about to disappear. Otherwise, keyboard users would
   * have to start again at the top of the page.
   */
  function moveFocus(): void {
    const disappearing = "#mediaConfBar, #cPanel, .ov-media-window, #webinarPanelWrapper";
    if (document.activeElement?.closest(disappearing)) root.$broadcast("focusToEnterChat");
  }

  /** Lists the members beside the conference if the right panel is open. */
  function showMembers(): void {
    root.$broadcast("toggleTool", ["MediaConfUsers", { onlyIfRightOpen: true, skipIfPinned: true }]);
  }

  async function enterWebinar(uid: number): Promise<void> {
    let draw = () => {};
    const media = new OvWebinar({
      ...{ root, uid, ended },
      pictureChanged: () => draw(),
      presentationEnded: () => webinar?.presentationEnded(),
      microphoneLost: () => void webinar?.microphoneLost(),
    });
    begin(media);
    const reply = await media.enter();
    if (!reply || media.over.aborted) return;
    const creator = reply.Invoker || statusOf(uid).Invoker || Number(ovConst.UserInfo.UIN);
    webinar = new WebinarControl({
      ...{ root, media, creator, leave, earlier: lastWebinar },
      changed: () => draw(),
      showInvitation: (...invitation) => showInvitation(root, ...invitation),
    });
    draw = showWebinar(root, webinar, media);
    webinar.start();
    showMembers();
  }

  function enter(uid: number, kind: number, microphone: MediaStream): void {
    const tell: TellMembers = (cmd, more = {}) => {
      if (!conference.isInside) return;
      const change = { UID: uid, cmd, ...more };
      root.$broadcast("media_conf_broadcast", [{ ...change, UIN: Number(ovConst.UserInfo.UIN), CID: "", payload: {} }]);
      const message = JSON.stringify({ ...change, UID: String(uid) });
      root.SendCMDToServer([CMD.cs_media_conf_broadcast, ovConst.SessionID, message]);
    };
    const options: AudioConfOptions = {
      ...{ root, uid, microphone, ended },
      speaks: (isSpeaking) => tell(isSpeaking ? MediaConfStateCode.speaking : MediaConfStateCode.silent),
      microphoneLost: (failure) => showMediaError(ovService.micErrorReason(failure)),
    };
    let pictures: ReturnType<typeof showVideoWindow> | undefined;
    const conference =
      kind === VIDEO
        ? new OvVideoConf({
            ...options,
            pictureCame: (...picture) => pictures?.pictureCame(...picture),
            negotiated: () => pictures?.negotiated(),
            cameraChanged: () => pictures?.cameraChanged(),
          })
        : new OvAudioConf(options);
    const signal = begin(conference);
    void conference.enter().then((reply) => {
      if (!reply || signal.aborted) return;
      showMembers();
      const shown = { tell, leave, signal };
      if (conference instanceof OvVideoConf) pictures = showVideoWindow({ ...shown, root, conference });
      else showVoicePanel({ ...shown, conference, title: dialogName(root, `UID-${uid}`) });
    });
  }

  function leave(): void {
    webinar?.leaving();
    activeConference?.leave();
  }

  function close(uid: number): void {
    if (activeConference?.uid === uid && webinar?.me.isOrganizer) webinar.act("webinar.close", { reason: "organizer" });
    root.SendCMDToServer([CMD.cs_media_conf_close, ovConst.SessionID, uid]);
  }

  function statusChanged({ UID, State, Invoker }: EventArgs<"conf_status_change">[0]): void {
    if (!State && activeConference?.uid === UID) activeConference.end();
    if (starting?.uid !== UID) return;
    const microphone = takeStarting();
    // Another user may have started a conference first. This user can join it from the bar.
    if (State && Invoker && ovService.IM(Invoker)) void join(UID, microphone);
    else stopTracks(microphone);
  }
  root.$on("conf_status_change", (_event, [status]) => statusChanged(status));
  root.$on("serverRefused", () => stopTracks(takeStarting()));
  // Without the text conference, the user couldn't get back to its media conference.
  root.$on("removeConfFromDialogs", (_event, [uid]) => {
    if (starting?.uid === Number(uid)) stopTracks(takeStarting());
    if (activeConference?.uid === Number(uid)) leave();
  });
  // When the connection to the server is lost, the user is no longer in the conference.
  root.$on("stopCurrentCall", () => {
    stopTracks(takeStarting());
    // The sound warns users who look elsewhere that the others no longer hear them.
    if (activeConference) root.$broadcast("playSound", ["End"]);
    activeConference?.end();
  });

  return { start, join, leave, close };
}
