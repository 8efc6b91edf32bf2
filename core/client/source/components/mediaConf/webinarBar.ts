/** A webinar within its conference: the bar with the user's role and controls, and the stage with the presentation. */
import { html, nothing, render } from "lit";
import { loadDevicesList } from "../../../modules/ovtools/media/callMedia.ts";
import { CPanel, type PanelLayout, pictureHandlers } from "../../../modules/ovtools/media/cPanel.ts";
import { exitFullscreenOnEscape } from "../../../modules/ovtools/media/mediaHelpers.ts";
import { type OvWebinar, openCamera } from "../../../modules/ovtools/media/webinar.ts";
import { participantOf } from "../../../modules/ovtools/media/webinarState.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { strips } from "../../service/contributionPoints.ts";
import { dialogName } from "../../service/dialogIds.ts";
import { isDialogShown, isMediaFullscreen, recheckReadState } from "../../service/userAttention.ts";
import { toolButton } from "../../ui/elements.ts";
import { text } from "../../ui/texts.ts";
import { onCoverChange } from "../../ui/topLayer.ts";
import { showCallCard } from "../calls/callCard.ts";
import { isShown, type WebinarControl } from "./webinarControl.ts";

type Role = "receiver" | "screen" | "camera";

const layouts: Record<Role, PanelLayout> = {
  receiver: [["maxmin", "speaker-combo", "rotate", "mirror"]],
  screen: [["speaker-combo", "mic-combo"]],
  camera: [["camera-combo", "speaker-combo", "mic-combo", "mirror"]],
};

/** Shows the bar and the stage until the user leaves. Returns a function that redraws them. */
export function showWebinar(root: RootScope, control: WebinarControl, media: OvWebinar): () => void {
  const { uid, over: signal } = media;
  const drawFloating = createFloatingPanel(root, control, media, () => {
    stage.maximize(false);
    root.$broadcast("selectDialog", [`UID-${uid}`]);
    control.showRequests();
  });
  const stage = new WebinarStage(control, media, (isFull) => {
    drawFloating();
    if (!isFull) recheckReadState(root);
  });
  // A maximized picture must not cover another dialog.
  const shrinkWhenAway = () => isDialogShown(root, `UID-${uid}`) || stage.maximize(false);
  root.$on("setChatViewAndTools", () => void shrinkWhenAway(), { signal });
  const place = { group: "above", order: 2 } as const;
  const isHere = ({ isConference, number }: { isConference: boolean; number: number }) =>
    isConference && number === uid;
  strips.add({ ...place, id: "webinarPanelWrapper", fits: isHere, draw: () => bar(control) }, { signal });
  strips.add(
    {
      ...place,
      id: "webinarMediaWrapper",
      fits: (dialog) => isHere(dialog) && stage.role !== undefined,
      draw() {
        queueMicrotask(() => stage.resume());
        return html`${stage.element}`;
      },
    },
    { signal },
  );
  signal.addEventListener("abort", () => stage.close());
  return () => {
    stage.update();
    strips.changed();
    drawFloating();
  };
}

export function showInvitation(
  root: RootScope,
  organizer: number,
  answer: (isAccepted: boolean) => void,
  signal: AbortSignal,
): void {
  const about = { id: "webinarInvitation", uin: organizer, name: root.getDisplayName(organizer) };
  const buttons = [
    {
      id: "acceptWebinarInvitation",
      icon: "microphone",
      label: text("webinar.accept"),
      kind: "accept",
      run: () => answer(true),
    },
    {
      id: "declineWebinarInvitation",
      icon: "times",
      label: text("webinar.decline"),
      kind: "refuse",
      run: () => answer(false),
    },
  ] as const;
  showCallCard(
    { ...about, heading: text("webinar.invitation"), title: text("webinar.invited"), buttons: [...buttons] },
    signal,
  );
}

/**
 * While the conference is out of view, a floating panel shows users that they can be heard or seen, and lets them end
 * that. Returns a function that redraws it.
 */
function createFloatingPanel(
  root: RootScope,
  control: WebinarControl,
  { uid, over: signal }: OvWebinar,
  openRequests: () => void,
): () => void {
  const dialog = `UID-${uid}`;
  const content = document.createElement("div");
  content.className = "ov-webinar-afloat";
  const panel = { mount: (host: HTMLElement) => host.append(content), destroy: () => content.remove() };
  let box: InstanceType<typeof ovService.FloatingCPanel<typeof panel>> | undefined;
  let isCovered = false;
  const draw = () => {
    const isAway = isCovered || !isDialogShown(root, dialog) || isMediaFullscreen();
    if (signal.aborted || !isAway || !isOnStage(control)) {
      box?.destroy();
      box = undefined;
      return;
    }
    render(
      html`<b class="ov-cut">${status(control)} <br />${dialogName(root, dialog)}</b>
        ${requests(control, openRequests)} ${toggles(control)}`,
      content,
    );
    box ??= new ovService.FloatingCPanel({ panel, top: 60 }); // below the headers
  };
  root.$on("setChatViewAndTools", draw, { signal });
  onCoverChange((isNowCovered) => {
    isCovered = isNowCovered;
    draw();
  }, signal);
  signal.addEventListener("abort", draw);
  return draw;
}

function bar(control: WebinarControl) {
  const { me, state, request } = control;
  const isLed = state.state !== "no_organizer";
  const mayAsk = isLed && !me.isOrganizer && me.grant === "none" && !request;
  const button = (id: string, label: string, run: () => void) =>
    html`<vaadin-button id=${id} theme="small" @click=${run}>${label}</vaadin-button>`;
  return html`<b id="webinarStatusLabel" class="ov-cut">${status(control)}</b>
    ${requests(control, () => control.showRequests(), "webinarRequestsBtn")}
    ${mayAsk ? button("webinarRequestVoiceBtn", text("webinar.askVoice"), () => control.ask("voice")) : nothing}
    ${mayAsk ? button("webinarRequestMediaBtn", text("webinar.askMedia"), () => control.ask("media")) : nothing}
    ${request ? button("webinarCancelRequestBtn", text("webinar.cancelRequest"), () => control.cancelRequest()) : nothing}
    ${isOnStage(control) ? toggles(control, true) : nothing}
    ${
      me.grant !== "none" && !me.isOrganizer
        ? button("webinarReleaseBtn", text("webinar.release"), () => control.releaseGrant())
        : nothing
    }`;
}

/** Shows organizers the number of requests, as the list of participants may be closed. */
function requests({ me, state }: WebinarControl, run: () => void, id?: string) {
  const badge = me.isOrganizer ? state.requests.length : 0;
  return badge ? toolButton({ id, icon: "hand-paper-o", label: text("webinar.requests"), badge, run }) : nothing;
}

/** Whether the user is allowed to speak, and maybe to present. */
const isOnStage = ({ me }: WebinarControl) => me.isOrganizer || me.grant !== "none";

/** Buttons for the microphone, the screen and the camera. Only those in the bar have IDs. */
function toggles(control: WebinarControl, hasIds = false) {
  const { me } = control;
  const toggle = (
    id: string,
    icons: [on: string, off: string],
    labels: [string, string],
    isOn: boolean,
    run: () => void,
  ) =>
    toolButton({ ...(hasIds && { id }), icon: icons[isOn ? 0 : 1], label: labels[isOn ? 0 : 1], pressed: isOn, run });
  const present = (id: string, kind: "screen" | "camera", icon: string, labels: [string, string]) =>
    toggle(id, ["times", icon], labels, me.mediaSource === kind, () => void control.toggleMedia(kind));
  return [
    toggle(
      "webinarVoiceToggleBtn",
      ["microphone", "microphone-slash"],
      [text("call.mute"), text("call.unmute")],
      me.micState === "unmuted",
      () => void control.setMic(me.micState === "muted"),
    ),
    me.isOrganizer || me.grant === "media"
      ? [
          present("webinarScreenToggleBtn", "screen", "desktop", [text("webinar.screenOff"), text("webinar.screenOn")]),
          present("webinarVideoToggleBtn", "camera", "video-camera", [
            text("webinar.cameraOff"),
            text("webinar.cameraOn"),
          ]),
        ]
      : nothing,
  ];
}

function status({ me, state, request, isCutOff }: WebinarControl): string {
  if (isCutOff) return text("call.lost");
  if (state.state === "no_organizer") return text("webinar.noOrganizer");
  if (me.grant === "voice") return text(me.micState === "unmuted" ? "webinar.onAir" : "webinar.turnOnMicrophone");
  if (me.grant === "media") return text("webinar.presenter");
  return text(request ? "webinar.waiting" : "webinar.listener");
}

/** The presentation, with its controls. */
class WebinarStage {
  readonly element = document.createElement("div");
  /** Undefined while there is no presentation. */
  role: Role | undefined;
  readonly #control: WebinarControl;
  readonly #media: OvWebinar;
  readonly #onMaximize: (isFull: boolean) => void;
  readonly #picture = document.createElement("div");
  readonly #video = document.createElement("video");
  #panel: CPanel | undefined;

  /** `onMaximize` is called when the picture is maximized, and when it is restored. */
  constructor(control: WebinarControl, media: OvWebinar, onMaximize: (isFull: boolean) => void) {
    this.#control = control;
    this.#media = media;
    this.#onMaximize = onMaximize;
    this.element.className = "ov-webinar-stage";
    this.#picture.className = "ov-media-body";
    Object.assign(this.#video, { id: "webinarMediaVideo", autoplay: true, muted: true, playsInline: true });
    this.#picture.append(this.#video);
    this.element.append(this.#picture);
    exitFullscreenOnEscape(
      () => this.#panel?.state.maximized === true,
      () => this.maximize(false),
      media.over,
    );
    navigator.mediaDevices.addEventListener("devicechange", () => this.#listDevices(), { signal: media.over });
  }

  update(): void {
    const { me, state } = this.#control;
    const own = isShown(me.mediaSource) ? me.mediaSource : undefined;
    const track = own ? this.#media.presentation : this.#media.pictureOf(Number(state.mediaPresenterUIN));
    const role = track && (own ?? "receiver");
    this.#show(track);
    // Without a presentation, no panel shows that the sound is off, or can turn it on again. Presenters may speak long
    // before they show something.
    const presenter = participantOf(state, state.mediaPresenterUIN);
    if (!track && !isShown(presenter?.mediaSource)) this.#media.muteSpeaker(false);
    if (role !== this.role) this.#build(role);
    this.#panel?.set({ muted: me.micState === "muted", cameraOff: false });
  }

  /** The browser pauses the video while another dialog is open. */
  resume(): void {
    if (this.#video.paused && this.#video.srcObject) this.#video.play().catch(() => {}); // rejected if it was removed
  }

  close(): void {
    this.maximize(false);
    this.#show(undefined);
    this.#panel?.destroy();
    this.element.remove();
  }

  #show(track: MediaStreamTrack | undefined): void {
    const shown = this.#video.srcObject as MediaStream | null;
    if (shown?.getVideoTracks()[0] !== track) this.#video.srcObject = track ? new MediaStream([track]) : null;
  }

  maximize(isFull: boolean): void {
    const { classList } = this.element;
    if (classList.contains("webinar-media-maximized") === isFull) return;
    classList.toggle("webinar-media-maximized", isFull);
    this.#panel?.set({ maximized: isFull });
    this.#onMaximize(isFull);
  }

  #build(role: Role | undefined): void {
    this.role = role;
    this.#panel?.destroy();
    this.#panel = undefined;
    this.#video.className = "";
    this.maximize(false);
    if (!role) return;
    const [control, media] = [this.#control, this.#media];
    const panel = new CPanel({
      layout: layouts[role],
      state: { speakerMuted: media.isSpeakerMuted },
      handlers: {
        onMuteToggle: (isMuted) => control.setMic(!isMuted),
        onCameraToggle: () => void control.toggleMedia("camera"),
        onMicSelect: (id) => media.startVoiceSpeaker(id),
        onCameraSelect: (id) => media.startMediaTracks(() => openCamera(id)),
        onSpeakerSelect: (id) => media.setSpeakerSink(id),
        onSpeakerMuteToggle: (isMuted) => media.muteSpeaker(isMuted),
        onMaxToggle: (isFull) => this.maximize(isFull),
        ...pictureHandlers(this.#video),
      },
    });
    panel.mount(this.element);
    this.#panel = panel;
    void this.#listDevices();
  }

  async #listDevices(): Promise<void> {
    const devices = await loadDevicesList();
    this.#panel?.setDevices(devices);
  }
}
