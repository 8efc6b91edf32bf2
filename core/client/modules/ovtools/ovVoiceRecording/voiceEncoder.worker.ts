/*! The MP3 encoder in this script is lamejs (https://github.com/zhuker/lamejs), made from LAME (https://lame.sourceforge.net), under the LGPL 3.0. */
/** Encodes a recording while it is being made. Only this script contains the MP3 encoder, which is under the LGPL. */
import { Mp3Encoder } from "@breezystack/lamejs";

export interface EncoderOptions {
  encoding: "mp3" | "wav";
  rate: number;
  /** Bit rate of an MP3 in kbit/s. */
  bitRate: number;
  /** Maximum number of samples. Later ones are discarded. */
  mostSamples: number;
}

/** First the options, then samples, and finally "finish", to which the worker responds with the complete file. */
export type EncoderOrder = EncoderOptions | Float32Array | "finish";

export interface Encoded {
  file: Blob;
  /** False for intermediate results. */
  isWhole: boolean;
}

/** Seconds between two intermediate results. If the page ends unexpectedly, at most this much is lost. */
const stepSeconds = 3;
/** Each intermediate result contains the whole file, so large files are sent less often. */
const maxBytesPerSecond = 1_000_000;

let options: EncoderOptions;
let encoder: Mp3Encoder | undefined;
const parts: Uint8Array<ArrayBuffer>[] = [];
let sampleCount = 0;
let nextStep = 0;

addEventListener("message", ({ data }: MessageEvent<EncoderOrder>) => {
  if (data === "finish") sendFile(true);
  else if (data instanceof Float32Array) addSamples(data);
  else {
    options = data;
    nextStep = stepSeconds * options.rate;
    encoder = options.encoding === "mp3" ? new Mp3Encoder(1, options.rate, options.bitRate) : undefined;
  }
});

function addSamples(samples: Float32Array): void {
  if (sampleCount >= options.mostSamples) return;
  sampleCount += samples.length;
  const integers = Int16Array.from(samples, (sample) => Math.max(-1, Math.min(1, sample)) * 0x7fff);
  // Copied, because the encoder reuses its buffer.
  parts.push(encoder ? new Uint8Array(encoder.encodeBuffer(integers)) : new Uint8Array(integers.buffer));
  if (sampleCount < nextStep) return;
  const size = sendFile(false);
  nextStep = sampleCount + Math.max(stepSeconds, size / maxBytesPerSecond) * options.rate;
}

function sendFile(isWhole: boolean): number {
  if (encoder && isWhole) parts.push(new Uint8Array(encoder.flush()));
  const file = encoder
    ? new Blob(parts, { type: "audio/mpeg" })
    : new Blob([waveHeader(2 * sampleCount, options.rate), ...parts], { type: "audio/wav" });
  postMessage({ file, isWhole } satisfies Encoded);
  return file.size;
}

/** For one channel with 16 bits per sample. */
function waveHeader(bytes: number, rate: number): ArrayBuffer {
  const header = new DataView(new ArrayBuffer(44));
  const words: [at: number, text: string][] = [
    [0, "RIFF"],
    [8, "WAVEfmt "],
    [36, "data"],
  ];
  for (const [at, text] of words)
    for (const [i, char] of [...text].entries()) header.setUint8(at + i, char.charCodeAt(0));
  const setUint32 = (at: number, value: number) => header.setUint32(at, value, true);
  const setUint16 = (at: number, value: number) => header.setUint16(at, value, true);
  setUint32(4, 36 + bytes);
  setUint32(16, 16);
  setUint16(20, 1);
  setUint16(22, 1);
  setUint32(24, rate);
  setUint32(28, 2 * rate);
  setUint16(32, 2);
  setUint16(34, 16);
  setUint32(40, bytes);
  return header.buffer;
}
