import { ovConst } from "../../service/ovConst.ts";

const limits = { min: 5, default: 300, max: 600 };
const defaultBitRate = 64;

interface VoiceSettings {
  encoding: "mp3" | "wav";
  /** kbit/s */
  bitRate: number;
  /** Seconds. */
  timeLimit: number;
}

/** Returns the user's settings for voice messages, with defaults in place of invalid values. */
export function voiceSettings(): VoiceSettings {
  const { AudioMsgFormat, AudioMsgBitRate, AudioMsgMaxDuration } = ovConst.ClientSettings;
  const seconds = Number.parseInt(String(AudioMsgMaxDuration), 10) || limits.default;
  return {
    encoding: AudioMsgFormat === "wav" ? "wav" : "mp3",
    bitRate: Number.parseInt(String(AudioMsgBitRate), 10) || defaultBitRate,
    timeLimit: Math.min(Math.max(seconds, limits.min), limits.max),
  };
}
