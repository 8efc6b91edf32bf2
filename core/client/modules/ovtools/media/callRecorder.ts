/** Recordings of calls: the whole call when it is wanted, and the user's own voice always. */
import { ovConst } from "../../../source/service/ovConst.ts";
import { ovService } from "../ovService/ovServices.ts";
import { firstSupportedFormat, recordToFile } from "./mediaHelpers.ts";
import { StreamMixer } from "./streamMixer.ts";

export interface RecordedCall {
  caller: number;
  called: number;
  /** What the partner sends, then what the user sends. */
  streams: [remote: MediaStream, local: MediaStream];
  kind: "voice" | "video" | "screen";
  /** The screen that is recorded is the user's own. */
  sharesScreen: boolean;
  failed(reason: string): void;
}

export interface RunningRecording {
  /** The user has another microphone. */
  microphoneChanged(): void;
  stop(): Promise<void>;
}

/** Names of this session. Two recordings can begin in the same minute. */
const used = new Set<string>();

export function recordCall({ caller, called, streams, kind, sharesScreen, failed }: RecordedCall): RunningRecording {
  const mixer = new StreamMixer(streams, kind === "video");
  const output = mixer.output;
  // A screen keeps its size: there is something to read on it.
  const [screen] = kind === "screen" ? streams[sharesScreen ? 1 : 0].getVideoTracks() : [];
  if (screen) output.addTrack(screen.clone());
  const format = kind === "voice" ? undefined : firstSupportedFormat("video/webm; codecs=vp9", "video/webm");
  const recorder = new MediaRecorder(output, {
    ...(format && { mimeType: format, videoBitsPerSecond: 960_000, audioBitsPerSecond: 96_000 }),
  });
  const name = unused(`${caller}_${called}_${ovService.formatDate(new Date(), "yyyy-mm-dd-hh-nn")}`);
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

function unused(name: string): string {
  let free = name;
  for (let n = 2; used.has(free); n++) free = `${name}-${n}`;
  used.add(free);
  return free;
}

/** The user's own voice, for the archive of the organisation. */
export function recordOwnVoice(stream: MediaStream, MID: string): RunningRecording {
  let stop: (() => Promise<void>) | undefined;
  const start = () => {
    const voice = new MediaStream(stream.getAudioTracks());
    if (Number(MID) <= 0 || !voice.getTracks().length) return;
    const mimeType = firstSupportedFormat("audio/webm;codecs=opus", "audio/webm");
    const time = new Date(Date.now() - ovConst.serverClock.offsetMs);
    const stamp = ovService.formatDate(time, "yyyymmddhhnnsszzz", true);
    // One voice needs no more, and each call leaves such a file.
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
