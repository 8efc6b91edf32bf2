/**
 * Media conferences of text conferences: starts, enters, leaves and closes them. The user is in one at a time; what is seen of
 * it comes and goes with his stay.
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
import { kindOf, showConference } from "./confButtons.ts";
import { showVoicePanel } from "./confPanel.ts";
import { showMediaError } from "./failures.ts";
import { showVideoWindow } from "./videoWindow.ts";
import { showInvitation, showWebinar } from "./webinarBar.ts";
import { WebinarControl } from "./webinarControl.ts";

/** Tells the other members of the running conference, and this client's own views. */
export type TellMembers = (cmd: MediaConfState, more?: { Target?: number; mid?: string }) => void;

/** Milliseconds: until the server has started a conference, and until it tells who is in one. */
const patience = { start: 20_000, members: 2000 };

const ended = (reason?: string) => {
  if (reason) showMediaError(reason);
};

export function createConferences(root: RootScope) {
  const { VIDEO, WEBINAR } = ovConst.mediaConf;
  let stay: OvConference | undefined;
  let webinar: WebinarControl | undefined;
  let lastWebinar: WebinarState | undefined;
  /** The user is about to start or to enter one. */
  let isBusy = false;
  /** Those that this client has had: the server may take its time to notice that a line is dead. */
  const ownConnections = new Set<string>();
  /** The server is to start it; the microphone is open already. */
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
    if (ovMediaSession.current()) return toast(ovService.Lang(1128));
    isBusy = true;
    const isThere = await isServerThere(root);
    const microphone = kind === WEBINAR || !isThere ? undefined : await openMicrophone();
    isBusy = false;
    if (!isThere || (kind !== WEBINAR && !microphone)) return;
    // The connection may have gone while the microphone was being opened.
    if (!ovConst.LoggedIn || ovMediaSession.current() || statusOf(uid).State) return stopTracks(microphone);
    const timer = setTimeout(() => {
      stopTracks(takeStarting());
      showMediaError("timeout");
    }, patience.start);
    starting = { uid, microphone, timer };
    root.SendCMDToServer([CMD.cs_create_media_conf, ovConst.SessionID, uid, kind]);
  }

  function takeStarting(): MediaStream | undefined {
    clearTimeout(starting?.timer);
    const microphone = starting?.microphone;
    starting = undefined;
    return microphone;
  }

  async function join(uid: number, microphone?: MediaStream): Promise<void> {
    if (isBusy || ovMediaSession.current()) {
      stopTracks(microphone);
      if (!isBusy) toast(ovService.Lang(1128));
      return;
    }
    // The line is being restored, and the server would never hear of it.
    if (!ovConst.LoggedIn) {
      stopTracks(microphone);
      return showMediaError("offline");
    }
    isBusy = true;
    try {
      if (!(await isServerThere(root))) return stopTracks(microphone);
      if (await isElsewhere(uid)) {
        stopTracks(microphone);
        return toast(ovService.Lang(1133));
      }
      const kind = kindOf(statusOf(uid));
      if (kind === WEBINAR) return void enterWebinar(uid);
      const sound = microphone ?? (await openMicrophone());
      // It may have ended while the user was being asked.
      if (sound && statusOf(uid).State && !ovMediaSession.current()) enter(uid, kind, sound);
      else stopTracks(sound);
    } finally {
      isBusy = false;
    }
  }

  /** One user, one device: the same conference on a second one would hear itself. */
  async function isElsewhere(uid: number): Promise<boolean> {
    const { CID } = ovConst.UserInfo;
    if (!CID) return false;
    ownConnections.add(String(CID));
    const members = await askServer(root, [CMD.cs_get_media_conf_user_list, uid], { patience: patience.members });
    const isOther = ({ UIN, CID }: { UIN: number; CID: string }) =>
      ovService.IM(UIN) && CID && !ownConnections.has(CID);
    const found = members?.Users.some(isOther);
    if (found) console.warn(`[mediaConf] join refused: UIN already in conf ${uid} from another CID`);
    return found ?? false;
  }

  /** From now on the user is there, until the signal is aborted. */
  function begin(conference: OvConference): AbortSignal {
    const { uid, over } = conference;
    stay = conference;
    passFocus();
    showConference(uid);
    over.addEventListener("abort", () => {
      passFocus();
      if (stay === conference) stay = undefined;
      lastWebinar = webinar?.state ?? lastWebinar;
      webinar = undefined;
      showConference(0);
    });
    return over;
  }

  /** The button that was pressed goes; whoever uses the keyboard alone would have to begin at the top of the page. */
  function passFocus(): void {
    const goes = "#mediaConfBar, #cPanel, .ov-media-window, #webinarPanelWrapper";
    if (document.activeElement?.closest(goes)) root.$broadcast("focusToEnterChat");
  }

  /** The members of a conference are seen beside it, where there is room. */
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
      const news = { UID: uid, cmd, ...more };
      root.$broadcast("media_conf_broadcast", [{ ...news, UIN: Number(ovConst.UserInfo.UIN), CID: "", payload: {} }]);
      const message = JSON.stringify({ ...news, UID: String(uid) });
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
    stay?.leave();
  }

  function close(uid: number): void {
    if (stay?.uid === uid && webinar?.me.isOrganizer) webinar.act("webinar.close", { reason: "organizer" });
    root.SendCMDToServer([CMD.cs_media_conf_close, ovConst.SessionID, uid]);
  }

  function statusChanged({ UID, State, Invoker }: EventArgs<"conf_status_change">[0]): void {
    if (!State && stay?.uid === UID) stay.end();
    if (starting?.uid !== UID) return;
    const microphone = takeStarting();
    // Somebody else may have been quicker: the bar leads to his.
    if (State && Invoker && ovService.IM(Invoker)) void join(UID, microphone);
    else stopTracks(microphone);
  }
  root.$on("conf_status_change", (_event, [status]) => statusChanged(status));
  root.$on("serverRefused", () => stopTracks(takeStarting()));
  // Whoever is no longer in the text conference has no way back to this one.
  root.$on("removeConfFromDialogs", (_event, [uid]) => {
    if (starting?.uid === Number(uid)) stopTracks(takeStarting());
    if (stay?.uid === Number(uid)) leave();
  });
  // The connection to the server is gone, and with it the place in the conference.
  root.$on("stopCurrentCall", () => {
    stopTracks(takeStarting());
    // Whoever looks elsewhere would go on talking.
    if (stay) root.$broadcast("playSound", ["End"]);
    stay?.end();
  });

  return { start, join, leave, close };
}
