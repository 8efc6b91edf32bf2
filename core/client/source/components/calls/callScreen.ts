/** What is seen of a running call: its panel of controls, and the pictures. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { chosenDevices, loadDevicesList } from "../../../modules/ovtools/media/callMedia.ts";
import { CPanel, type PanelLayout } from "../../../modules/ovtools/media/cPanel.ts";
import type { MediaCall } from "../../../modules/ovtools/media/mediaCall.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { showCall } from "./callButtons.ts";

const { VOICE } = CMD.callType;

interface CallScreenHooks {
  hangUp(): void;
  /** The user begins to speak, or stops. */
  speaks(isSpeaking: boolean): void;
}

export class CallScreen {
  /** The partner, and the own camera. */
  readonly elements: { callee: HTMLMediaElement; mirror?: HTMLVideoElement };
  readonly #hooks: CallScreenHooks;
  readonly #ended = new AbortController();
  #panel: CPanel | undefined;

  constructor(type: number, hooks: CallScreenHooks) {
    this.#hooks = hooks;
    const callee = document.createElement(type === VOICE ? "audio" : "video");
    callee.autoplay = true;
    this.elements = { callee };
  }

  /** The two hear each other. */
  async show(engine: MediaCall): Promise<void> {
    const { signal } = this.#ended;
    const { RS } = CMD;
    const panel = new CPanel({
      layout: layouts.voice,
      rights: {
        hangup: ovService.checkRights(RS.QPrivAllowHangUpCalls),
        mute: ovService.checkRights(RS.QPrivAllowMuteSoundDuringCalls),
        cameraOff: ovService.checkRights(RS.QPrivAllowDisableCameraDuringCalls),
        record: ovService.checkRights(RS.QPrivAllowRecordMediaCalls),
      },
      handlers: {
        onHangup: this.#hooks.hangUp,
        onMuteToggle: () => void engine.media.switchMicrophone(),
        onCameraToggle: () => void engine.media.switchCamera(),
        onMicSelect: (id) => void engine.media.changeMicrophoneDevice(id),
        onCameraSelect: (id) => void engine.media.changeCameraDevice(id),
        onSpeakerSelect: (id) => void engine.changeSpeakerDevice(id),
        onSpeakerMuteToggle: (isMuted) => engine.muteSpeaker(isMuted),
      },
    });
    this.#panel = panel;
    const head = document.querySelector(".ov-conversation > .ov-panel-head");
    const floating = new ovService.FloatingCPanel({
      panel,
      ...(head && { centerNode: head, top: head.getBoundingClientRect().bottom + 8 }),
    });
    signal.addEventListener("abort", () => floating.destroy());

    const timer = new ovService.MyTimer((time) => {
      panel.set({ timer: time });
      showCall({ time });
    }, true);
    timer.Start();
    signal.addEventListener("abort", () => void timer.Stop());

    const detector = new ovService.VoiceDetection({ logPrefix: "ovCallManager", onChange: this.#hooks.speaks });
    detector.start(engine.media.stream);
    signal.addEventListener("abort", () => detector.stop());

    const listDevices = async () => panel.setDevices(await loadDevicesList());
    navigator.mediaDevices.addEventListener("devicechange", listDevices, { signal });
    panel.setSelected(chosenDevices());
    await listDevices();
  }

  partnerSpeaks(isSpeaking: boolean): void {
    this.#panel?.set({ speakerVoiceActive: isSpeaking });
  }

  close(): void {
    this.#ended.abort();
  }
}

const layouts = {
  voice: [
    ["mic-combo", "record", "hangup"],
    ["speaker-combo", "timer"],
  ],
} satisfies Record<string, PanelLayout>;
