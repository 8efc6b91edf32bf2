/** Records calls: the whole call on request, and the user's own voice always. */
import { ovConst } from "../../../source/service/ovConst.ts";
import { ovService } from "../ovService/ovServices.ts";
import { firstSupportedFormat, recordToFile } from "./mediaHelpers.ts";
import { StreamMixer } from "./streamMixer.ts";

export interface RecordedCall {
  caller: number;
  called: number;
  streams: [remote: MediaStream, local: MediaStream];
  kind: "voice" | "video" | "screen";
  /** Whether the recorded screen is the user's own. */
  sharesScreen: boolean;
  failed(reason: string): void;
}

export interface RunningRecording {
  /** Called when the user has switched to another microphone. */
  microphoneChanged(): void;
  stop(): Promise<void>;
}

/** Names given in this session: two recordings can begin in the same minute. */
const usedNames = new Set<string>();

export function recordCall({ caller, called, streams, kind, sharesScreen, failed }: RecordedCall): RunningRecording {
  const mixer = new StreamMixer(streams, kind === "video");
  const output = mixer.output;
  // A screen is recorded in its original size, so that text on it stays readable.
  const [screen] = kind === "screen" ? streams[sharesScreen ? 1 : 0].getVideoTracks() : [];
  if (screen) output.addTrack(screen.clone());
  const format = kind === "voice" ? undefined : firstSupportedFormat("video/webm; codecs=vp9", "video/webm");
  const recorder = new MediaRecorder(output, {
    ...(format && { mimeType: format, videoBitsPerSecond: 960_000, audioBitsPerSecond: 96_000 }),
  });
  const name = createUniqueName(`${caller}_${called}_${ovService.formatDate(new Date(), "yyyy-mm-dd-hh-nn")}`);
  const stop = recordToFile(recorder, {
    name: `${name}.webm`,
    kind: kind === "voice" ? "audio" : "video",
    folder: ovConst.ClientSettings.RecordMediaCallsDir,
    failed,
  });
  console.log("!Starting recording");
  return {
    microphoneChanged: () => mixer.connect(),
    async stop() {
      console.log("Stopping recording");
      const finished = stop();
      mixer.close();
      await finished;
    },
  };
}

function createUniqueName(name: string): string {
  let free = name;
  for (let n = 2; usedNames.has(free); n++) free = `${name}-${n}`;
  usedNames.add(free);
  return free;
}

/** Records the user's own voice for the organisation's archive. Each microphone gets a file of its own. */
export function recordOwnVoice(stream: MediaStream, MID: string): RunningRecording {
  let stop: (() => Promise<void>) | undefined;
  const start = () => {
    const voice = new MediaStream(stream.getAudioTracks());
    if (Number(MID) <= 0 || !voice.getTracks().length) return;
    const mimeType = firstSupportedFormat("audio/webm;codecs=opus", "audio/webm");
    const time = new Date(Date.now() - ovConst.serverClock.offsetMs);
    const stamp = ovService.formatDate(time, "yyyymmddhhnnsszzz", true);
    // Enough for one voice, and small, because every call leaves such a file.
    const options = { audioBitsPerSecond: 32_000, ...(mimeType && { mimeType }) };
    stop = recordToFile(new MediaRecorder(voice, options), {
      name: `${MID}_${ovConst.UserInfo.UIN}-${stamp}.webm`,
      kind: "audio",
      folder: ovConst.ClientSettings.RecordMediaCallsDir,
      failed: (reason) => console.error(`ovSelfVoiceRecord: ${reason}`),
    });
  };
  start();
  return {
    microphoneChanged() {
      void stop?.();
      start();
    },
    stop: async () => stop?.(),
  };
}
