import { ovConst } from "../../service/ovConst.ts";

const limits = { shortest: 5, usual: 300, longest: 600 };
const usualBitRate = 64;

interface VoiceSettings {
  encoding: "mp3" | "wav";
  /** kbit/s */
  bitRate: number;
  /** Seconds. */
  timeLimit: number;
}

/** How voice messages are recorded, as the user has it in his settings; what makes no sense there counts as usual. */
export function voiceSettings(): VoiceSettings {
  const { AudioMsgFormat, AudioMsgBitRate, AudioMsgMaxDuration } = ovConst.ClientSettings;
  const seconds = Number.parseInt(String(AudioMsgMaxDuration), 10) || limits.usual;
  return {
    encoding: AudioMsgFormat === "wav" ? "wav" : "mp3",
    bitRate: Number.parseInt(String(AudioMsgBitRate), 10) || usualBitRate,
    timeLimit: Math.min(Math.max(seconds, limits.shortest), limits.longest),
  };
}
