import { FloatingCPanel, MyTimer, makeDraggable } from "./floatingPanel.ts";
import { micError, micErrorReason, requestMic, VoiceDetection } from "./microphone.ts";
import { registerOvServiceModule } from "./ovServices.ts";

declare module "./ovServices.ts" {
  interface OvService extends MediaMembers {}
}
type MediaMembers = typeof mediaMembers;

const mediaMembers = {
  requestMic,
  micError,
  micErrorReason,
  VoiceDetection,
  makeDraggable,
  FloatingCPanel,
  MyTimer,
};

registerOvServiceModule("mediaTools", () => mediaMembers);
