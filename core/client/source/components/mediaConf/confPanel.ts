import { CMD } from "../../../modules/cmd/cmd.ts";
import type { OvAudioConf } from "../../../modules/ovtools/media/audioConf.ts";
import { loadDevicesList } from "../../../modules/ovtools/media/callMedia.ts";
import { MediaConfStateCode } from "../../../modules/ovtools/media/confSignals.ts";
import { CPanel, type PanelHandlers, type PanelLayout } from "../../../modules/ovtools/media/cPanel.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { text } from "../../ui/texts.ts";
import type { TellMembers } from "./index.ts";

interface ConferencePanel {
  conference: OvAudioConf;
  layout: PanelLayout;
  title?: string;
  tell: TellMembers;
  leave(): void;
  /** Additional handlers of a conference with video. */
  more?: PanelHandlers;
  signal: AbortSignal;
}

/** Creates the panel with the controls that every conference has, its duration and the devices. */
export function conferencePanel({
  conference,
  layout,
  title = "",
  tell,
  leave,
  more,
  signal,
}: ConferencePanel): CPanel {
  const { RS } = CMD;
  const panel = new CPanel({
    layout,
    rights: {
      hangup: ovService.checkRights(RS.QAllowLeaveMediaConf),
      mute: ovService.checkRights(RS.QPrivAllowMuteSoundDuringCalls),
      cameraOff: ovService.checkRights(RS.QPrivAllowDisableCameraDuringCalls),
      record: false,
    },
    state: { muted: conference.isMuted, title },
    handlers: {
      onHangup: leave,
      onMuteToggle: (isMuted) => conference.muteMic(isMuted),
      onMicSelect: (id) => conference.switchMic(id),
      onSpeakerMuteToggle: (isMuted) => conference.muteSpeaker(isMuted),
      onSpeakerSelect: (id) => conference.setSpeakerSink(id),
      ...more,
    },
  });
  conference.microphoneChanged = () => {
    const { isMuted } = conference;
    panel.set({ muted: isMuted });
    tell(isMuted ? MediaConfStateCode.microphoneOff : MediaConfStateCode.microphoneOn);
  };
  conference.onConnectionChange = (isBroken) => panel.set({ title: isBroken ? text("call.lost") : title });
  const timer = new ovService.MyTimer((timer) => panel.set({ timer }));
  timer.Start();
  signal.addEventListener("abort", () => void timer.Stop());
  const listDevices = async () => panel.setDevices(await loadDevicesList());
  navigator.mediaDevices.addEventListener("devicechange", listDevices, { signal });
  void listDevices();
  return panel;
}

/** Shows the panel of a conference without video, which floats above the conversation. */
export function showVoicePanel(options: Omit<ConferencePanel, "layout">): void {
  const panel = conferencePanel({
    ...options,
    layout: [
      ["mic-combo", "hangup"],
      ["speaker-combo", "timer"],
    ],
  });
  const bar = document.querySelector("#mediaConfBar") ?? document.querySelector(".ov-conversation > .ov-panel-head");
  const floating = new ovService.FloatingCPanel({
    panel,
    className: "audio-conf-cpanel-host",
    ...(bar && { centerNode: bar, top: bar.getBoundingClientRect().bottom + 8 }),
  });
  options.signal.addEventListener("abort", () => floating.destroy());
}
