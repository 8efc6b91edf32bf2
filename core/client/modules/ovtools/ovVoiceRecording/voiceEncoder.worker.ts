/*! The MP3 encoder in this script is lamejs (https://github.com/zhuker/lamejs), made from LAME (https://lame.sourceforge.net), under the LGPL 3.0. */
/** Makes a file of samples while they are recorded. The MP3 encoder is a library under the LGPL: this script holds it alone. */
import { Mp3Encoder } from "@breezystack/lamejs";

export interface EncoderOptions {
  encoding: "mp3" | "wav";
  rate: number;
  /** Of an MP3, in kbit/s. */
  bitRate: number;
  /** Later samples are left out. */
  mostSamples: number;
}

/** First the options, then the samples, and "finish", which the file answers. */
export type EncoderOrder = EncoderOptions | Float32Array | "finish";

export interface Encoded {
  file: Blob;
  /** Others hold what was recorded until then. */
  isWhole: boolean;
}

/** So many seconds of a usual recording are lost at most when the page ends. */
const stepLength = 3;
/** The whole file is written each time: a large one more rarely, so that it takes no more bytes a second. */
const mostWritten = 1_000_000;

let options: EncoderOptions;
let encoder: Mp3Encoder | undefined;
const parts: Uint8Array<ArrayBuffer>[] = [];
let count = 0;
let nextStep = 0;

addEventListener("message", ({ data }: MessageEvent<EncoderOrder>) => {
  if (data === "finish") tell(true);
  else if (data instanceof Float32Array) take(data);
  else {
    options = data;
    nextStep = stepLength * options.rate;
    encoder = options.encoding === "mp3" ? new Mp3Encoder(1, options.rate, options.bitRate) : undefined;
  }
});

function take(samples: Float32Array): void {
  if (count >= options.mostSamples) return;
  count += samples.length;
  const whole = Int16Array.from(samples, (sample) => Math.max(-1, Math.min(1, sample)) * 0x7fff);
  // The encoder gives parts of its own memory.
  parts.push(encoder ? new Uint8Array(encoder.encodeBuffer(whole)) : new Uint8Array(whole.buffer));
  if (count < nextStep) return;
  const size = tell(false);
  nextStep = count + Math.max(stepLength, size / mostWritten) * options.rate;
}

function tell(isWhole: boolean): number {
  if (encoder && isWhole) parts.push(new Uint8Array(encoder.flush()));
  const file = encoder
    ? new Blob(parts, { type: "audio/mpeg" })
    : new Blob([waveHeader(2 * count, options.rate), ...parts], { type: "audio/wav" });
  postMessage({ file, isWhole } satisfies Encoded);
  return file.size;
}

/** One channel of 16 bits. */
function waveHeader(bytes: number, rate: number): ArrayBuffer {
  const header = new DataView(new ArrayBuffer(44));
  const words: [at: number, text: string][] = [
    [0, "RIFF"],
    [8, "WAVEfmt "],
    [36, "data"],
  ];
  for (const [at, text] of words)
    for (const [i, char] of [...text].entries()) header.setUint8(at + i, char.charCodeAt(0));
  const long = (at: number, value: number) => header.setUint32(at, value, true);
  const short = (at: number, value: number) => header.setUint16(at, value, true);
  long(4, 36 + bytes);
  long(16, 16);
  short(20, 1);
  short(22, 1);
  long(24, rate);
  long(28, 2 * rate);
  short(32, 2);
  short(34, 16);
  long(40, bytes);
  return header.buffer;
}
