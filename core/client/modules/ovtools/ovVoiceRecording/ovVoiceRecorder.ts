/** Records what somebody says into the microphone: clear, evenly loud and never clipped. */
import { requestMic } from "../ovService/microphone.ts";
import type { Encoded, EncoderOptions, EncoderOrder } from "./voiceEncoder.worker.ts";

interface VoiceOptions extends Pick<EncoderOptions, "encoding" | "bitRate"> {
  /** Seconds. Whoever records ends it then; a second later the file takes no more. */
  timeLimit: number;
  /** The microphone is gone. What was said until then can still be had. */
  lost(): void;
  /** Gets what was said until then, every few seconds. */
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

const rate = 44_100;

/** Its own way to make a voice loud would fight with the chain's. */
const plainSound = { echoCancellation: false, autoGainControl: false, noiseSuppression: false };

export async function recordVoice(options: VoiceOptions): Promise<OvVoiceRecorder> {
  const { encoding, bitRate, timeLimit, lost, soFar } = options;
  const stream = await requestMic(undefined, plainSound);
  const context = new AudioContext({ sampleRate: rate });
  const encoder = new Worker("build/voiceEncoder.worker.js");
  const tell = (order: EncoderOrder, transfer: Transferable[] = []) => encoder.postMessage(order, transfer);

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
    tell({ encoding, bitRate, rate, mostSamples: (timeLimit + 1) * rate });
    const samples = new AudioWorkletNode(context, "voice-samples", {
      numberOfOutputs: 0,
      channelCount: 1,
      channelCountMode: "explicit",
    });
    samples.port.onmessage = ({ data }: MessageEvent<Float32Array<ArrayBuffer>>) => tell(data, [data.buffer]);
    evenChain(context)
      .reduce((from: AudioNode, to) => from.connect(to), context.createMediaStreamSource(stream))
      .connect(samples);
    await context.resume();
  } catch (failure) {
    cancel();
    throw failure;
  }
  const begin = context.currentTime;
  const length = () => Math.max(1, Math.floor(context.currentTime - begin));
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
          tell("finish");
        });
        return { file, seconds };
      } finally {
        encoder.terminate();
      }
    },
    cancel,
  };
}

/** Brings quiet and loud words together, then makes all of it louder; what would be too loud is rounded off. */
function evenChain(context: AudioContext): AudioNode[] {
  const compressor = new DynamicsCompressorNode(context, {
    threshold: -18,
    knee: 12,
    ratio: 4,
    attack: 0.003,
    release: 0.2,
  });
  return [compressor, new GainNode(context, { gain: 1.4 }), new WaveShaperNode(context, { curve: softLimit() })];
}

/** Straight up to 0.7, from there bent towards 0.85 at full scale. */
function softLimit(): Float32Array<ArrayBuffer> {
  const points = 1024;
  return Float32Array.from({ length: points }, (_, point) => {
    const x = (2 * point) / (points - 1) - 1;
    const over = Math.min((Math.abs(x) - 0.7) / 0.3, 1);
    return over <= 0 ? x : Math.sign(x) * (0.7 + 0.15 * (1 - (1 - over) ** 2));
  });
}
