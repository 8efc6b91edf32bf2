/** What the user sees of a running call (controls, pictures, timer), and its recording. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { chosenDevices, loadDevicesList, setSpeaker } from "../../../modules/ovtools/media/callMedia.ts";
import { type RunningRecording, recordCall, recordOwnVoice } from "../../../modules/ovtools/media/callRecorder.ts";
import {
  CPanel,
  type PanelHandlers,
  type PanelLayout,
  pictureHandlers,
} from "../../../modules/ovtools/media/cPanel.ts";
import { canBlur } from "../../../modules/ovtools/media/mediaBlur.ts";
import type { MediaCall } from "../../../modules/ovtools/media/mediaCall.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { announce } from "../../ui/announce.ts";
import { focusOnNextTab } from "../../ui/nextTab.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { showCall } from "./callButtons.ts";
import { openCallWindow, type WindowLayouts } from "./callWindow.ts";

const { VOICE, VIDEO } = CMD.callType;

export interface ShownCall {
  uin: number;
  name: string;
  MID: string;
  /** Whether the user placed the call. */
  isMine: boolean;
}

interface CallScreenHooks {
  hangUp(): void;
  /** Called when the user starts or stops speaking. */
  speaks(isSpeaking: boolean): void;
}

export class CallScreen {
  /** Play the partner's media and show the user's own camera. */
  readonly elements: { callee: HTMLMediaElement; mirror?: HTMLVideoElement };
  readonly #call: ShownCall;
  readonly #type: number;
  readonly #hooks: CallScreenHooks;
  readonly #ended = new AbortController();
  #panel: CPanel | undefined;
  #recording: RunningRecording | undefined;

  constructor(call: ShownCall, type: number, hooks: CallScreenHooks) {
    this.#call = call;
    this.#type = type;
    this.#hooks = hooks;
    const callee = document.createElement(type === VOICE ? "audio" : "video");
    Object.assign(callee, { id: type === VOICE ? "audioStreamName" : "videoStreamName", autoplay: true });
    this.elements = { callee };
    if (type !== VIDEO) return;
    const mirror = document.createElement("video");
    Object.assign(mirror, { id: "mirrorStreamName", autoplay: true, muted: true });
    this.elements.mirror = mirror;
  }

  /** Called once the call is connected. */
  show(engine: MediaCall): void {
    const { signal } = this.#ended;
    const { RS } = CMD;
    const { RecordMediaCalls, BackgroundBlur } = ovConst.ClientSettings;
    const recordsAll = Number(RecordMediaCalls) === 1;
    const hasCamera = engine.media.stream.getVideoTracks().length > 0;
    const sent = () => ({ muted: !engine.media.isOn("audio"), cameraOff: !engine.media.isOn("video") });
    const detector = new ovService.VoiceDetection({ logPrefix: "ovCallManager", onChange: this.#hooks.speaks });
    const handlers = this.#handlers(engine, detector);
    const panel = new CPanel({
      layout: layouts.voice,
      rights: {
        hangup: ovService.checkRights(RS.QPrivAllowHangUpCalls),
        mute: ovService.checkRights(RS.QPrivAllowMuteSoundDuringCalls),
        cameraOff: hasCamera && ovService.checkRights(RS.QPrivAllowDisableCameraDuringCalls),
        record: !recordsAll && ovService.checkRights(RS.QPrivAllowRecordMediaCalls),
      },
      state: {
        ...sent(),
        blur: this.#type === VIDEO && Number(BackgroundBlur) === 1,
        title: this.#title,
      },
      handlers,
    });
    this.#panel = panel;
    Object.assign(panel.root, { role: "group", ariaLabel: text("call.title") });
    focusOnNextTab(panel.root, signal);
    this.#place(panel, handlers);

    const timer = new ovService.MyTimer((time) => {
      panel.set({ timer: time });
      if (!signal.aborted) showCall({ time });
    });
    timer.Start();
    detector.start(engine.media.stream);
    const ownVoice = recordOwnVoice(engine.media.stream, this.#call.MID);
    signal.addEventListener("abort", () => {
      timer.Stop();
      detector.stop();
      void ownVoice.stop();
      void this.#recording?.stop();
    });
    if (recordsAll) this.#record(engine);
    const warnNoMicrophone = () => void (signal.aborted || toast(text("call.noMicrophone"), "error"));
    const warnNoCamera = () => void (signal.aborted || toast(text("conf.noCamera"), "error"));
    if (!engine.media.stream.getAudioTracks().length) warnNoMicrophone();
    engine.media.addEventListener("silent", warnNoMicrophone);
    engine.media.addEventListener("unseen", warnNoCamera);
    for (const event of ["microphone", "camera", "silent", "unseen"]) {
      engine.media.addEventListener(event, () => panel.set(sent()));
    }
    if (this.elements.mirror && !hasCamera) {
      this.elements.mirror.hidden = true;
      warnNoCamera();
    }

    engine.media.addEventListener("microphone", () => {
      detector.start(engine.media.stream);
      ownVoice.microphoneChanged();
      this.#recording?.microphoneChanged();
    });
    engine.media.addEventListener("blurOff", () => {
      panel.set({ blur: false });
      toast(text("call.blurTooSlow"));
    });
    const listDevices = async () => {
      panel.setSelected(chosenDevices());
      panel.setDevices(await loadDevicesList());
      await setSpeaker(this.elements.callee, chosenDevices().speaker);
    };
    navigator.mediaDevices.addEventListener("devicechange", listDevices, { signal });
    void listDevices();
  }

  get #title(): string {
    const { name, isMine } = this.#call;
    if (this.#type === VOICE) return name;
    return isMine && this.#type !== VIDEO ? text("call.seesScreen", name) : "";
  }

  /** Shows whether the connection is lost. The partner can't hear the user until it is restored. */
  showConnectionLost(isBroken: boolean): void {
    if (isBroken) announce(text("call.lost"));
    this.#panel?.set({ title: isBroken ? text("call.lost") : this.#title });
  }

  partnerSpeaks(isSpeaking: boolean): void {
    this.#panel?.set({ speakerVoiceActive: isSpeaking });
  }

  close(): void {
    this.#ended.abort();
  }

  /** Opens a window if there are pictures to see. Otherwise the controls float over the conversation. */
  #place(panel: CPanel, handlers: PanelHandlers): void {
    const { signal } = this.#ended;
    const { callee, mirror } = this.elements;
    if (this.#type === VIDEO || (this.#type !== VOICE && !this.#call.isMine)) {
      const pictures = mirror ? [callee, mirror] : [callee];
      const shown = openCallWindow({ pictures, panel, layouts: mirror ? videoLayouts() : layouts.screen }, signal);
      Object.assign(handlers, {
        onFitToggle: shown.fill,
        onMaxToggle: shown.maximize,
        onCollapseToggle: shown.collapse,
      } satisfies PanelHandlers);
      return;
    }
    const head = document.querySelector(".ov-conversation > .ov-panel-head");
    const floating = new ovService.FloatingCPanel({
      panel,
      ...(head && { centerNode: head, top: head.getBoundingClientRect().bottom + 8 }),
    });
    signal.addEventListener("abort", () => floating.destroy());
  }

  #handlers(engine: MediaCall, detector: { start(): boolean; stop(notify: boolean): void }): PanelHandlers {
    const { media } = engine;
    return {
      onHangup: this.#hooks.hangUp,
      onRecord: () => (this.#recording ? this.#stopRecording() : this.#record(engine)),
      onMuteToggle() {
        if (media.switchMicrophone()) detector.start();
        else detector.stop(true);
      },
      onMicSelect: (id) => media.changeMicrophoneDevice(id),
      onCameraToggle: () => void media.switchCamera(),
      onCameraSelect: (id) => media.changeCameraDevice(id),
      onSpeakerSelect: (id) => engine.changeSpeakerDevice(id),
      onSpeakerMuteToggle: (isMuted) => engine.muteSpeaker(isMuted),
      onBlurToggle: (isOn) => void media.setBackgroundBlur(isOn, ovConst.ClientSettings.BackgroundBlurStrength),
      ...pictureHandlers(this.elements.callee),
    };
  }

  #record(engine: MediaCall): void {
    if (this.#recording) return;
    const { uin, isMine } = this.#call;
    const own = Number(ovConst.UserInfo.UIN);
    try {
      this.#recording = recordCall({
        caller: isMine ? own : uin,
        called: isMine ? uin : own,
        streams: [engine.remote, engine.media.stream],
        kind: this.#type === VOICE ? "voice" : this.#type === VIDEO ? "video" : "screen",
        sharesScreen: isMine,
        failed: (reason) => this.#notRecorded(reason),
      });
      this.#panel?.set({ recording: true });
    } catch (failure) {
      this.#notRecorded((failure as Error).message);
    }
  }

  #stopRecording(): void {
    void this.#recording?.stop();
    this.#recording = undefined;
    this.#panel?.set({ recording: false });
  }

  #notRecorded(reason: string): void {
    console.error(`The call is not recorded: ${reason}`);
    // Resets the button, so that the user can try again with another folder.
    this.#stopRecording();
    toast(text("call.notRecorded", reason), "error");
  }
}

const screenRows: PanelLayout = [
  ["mic-combo", "record", "hangup"],
  ["speaker-combo", "maxmin", "collapse", "timer"],
];
const layouts = {
  voice: [
    ["mic-combo", "record", "hangup"],
    ["speaker-combo", "timer"],
  ] satisfies PanelLayout,
  screen: { wide: screenRows, compact: screenRows } satisfies WindowLayouts,
};

function videoLayouts(): WindowLayouts {
  const blur = canBlur() ? (["blur"] as const) : [];
  return {
    wide: [
      ["timer", "hangup", "record", "mic-combo", "fit", "maxmin", "collapse"],
      ["camera-combo", "speaker-combo", "rotate", "mirror", ...blur],
    ],
    compact: [
      ["hangup", "mic-combo", "maxmin", "collapse"],
      ["timer", "record", "fit", "speaker-combo"],
      ["camera-combo", "rotate", "mirror", ...blur],
    ],
  };
}
