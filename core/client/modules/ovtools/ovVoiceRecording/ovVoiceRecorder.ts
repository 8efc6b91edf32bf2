/** Records voice messages from the microphone, with an even volume and without clipping. */
import { requestMic } from "../ovService/microphone.ts";
import type { Encoded, EncoderOptions, EncoderOrder } from "./voiceEncoder.worker.ts";

interface VoiceOptions extends Pick<EncoderOptions, "encoding" | "bitRate"> {
  /** In seconds. The caller has to call `finish`; one second later, further sound is discarded. */
  timeLimit: number;
  /** Called when the microphone is disconnected. `finish` still returns what was recorded before. */
  lost(): void;
  /** Called every few seconds with the recording so far. */
  soFar(recording: Recording): void;
}

export interface Recording {
  file: Blob;
  seconds: number;
}

export interface OvVoiceRecorder {
  finish(): Promise<Recording>;
  cancel(): void;
}

const sampleRate = 44_100;

/** The browser's own processing is off, because it would interfere with the compressor below. */
const withoutProcessing = { echoCancellation: false, autoGainControl: false, noiseSuppression: false };

export async function recordVoice(options: VoiceOptions): Promise<OvVoiceRecorder> {
  const { encoding, bitRate, timeLimit, lost, soFar } = options;
  const stream = await requestMic(undefined, withoutProcessing);
  const context = new AudioContext({ sampleRate });
  const encoder = new Worker("build/voiceEncoder.worker.js");
  const send = (order: EncoderOrder, transfer: Transferable[] = []) => encoder.postMessage(order, transfer);

  function release(): void {
    for (const track of stream.getTracks()) track.stop();
    void context.close();
  }
  function cancel(): void {
    release();
    encoder.terminate();
  }

  try {
    await context.audioWorklet.addModule("build/voiceSamples.worker.js");
    send({ encoding, bitRate, rate: sampleRate, mostSamples: (timeLimit + 1) * sampleRate });
    const samples = new AudioWorkletNode(context, "voice-samples", {
      numberOfOutputs: 0,
      channelCount: 1,
      channelCountMode: "explicit",
    });
    samples.port.onmessage = ({ data }: MessageEvent<Float32Array<ArrayBuffer>>) => send(data, [data.buffer]);
    createVolumeNodes(context)
      .reduce((from: AudioNode, to) => from.connect(to), context.createMediaStreamSource(stream))
      .connect(samples);
    await context.resume();
  } catch (failure) {
    cancel();
    throw failure;
  }
  const startTime = context.currentTime;
  const length = () => Math.max(1, Math.floor(context.currentTime - startTime));
  encoder.onmessage = ({ data }: MessageEvent<Encoded>) => soFar({ file: data.file, seconds: length() });
  stream.getAudioTracks()[0]?.addEventListener("ended", lost);

  return {
    async finish() {
      const seconds = length();
      release();
      try {
        const file = await new Promise<Blob>((resolve, reject) => {
          encoder.onmessage = ({ data }: MessageEvent<Encoded>) => data.isWhole && resolve(data.file);
          encoder.onerror = ({ message }) => reject(new Error(message));
          send("finish");
        });
        return { file, seconds };
      } finally {
        encoder.terminate();
      }
    },
    cancel,
  };
}

/** Returns nodes that even out the volume, amplify the voice and softly limit its peaks. */
function createVolumeNodes(context: AudioContext): AudioNode[] {
  const compressor = new DynamicsCompressorNode(context, {
    threshold: -18,
    knee: 12,
    ratio: 4,
    attack: 0.003,
    release: 0.2,
  });
  return [compressor, new GainNode(context, { gain: 1.4 }), new WaveShaperNode(context, { curve: limiterCurve() })];
}

/** A curve that is linear up to 0.7 and then bends towards 0.85 at full scale. */
function limiterCurve(): Float32Array<ArrayBuffer> {
  const points = 1024;
  return Float32Array.from({ length: points }, (_, point) => {
    const x = (2 * point) / (points - 1) - 1;
    const over = Math.min((Math.abs(x) - 0.7) / 0.3, 1);
    return over <= 0 ? x : Math.sign(x) * (0.7 + 0.15 * (1 - (1 - over) ** 2));
  });
}
