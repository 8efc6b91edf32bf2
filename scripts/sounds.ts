// Synthesizes the client's sounds: short phrases of a soft bell.
import { Mp3Encoder } from "@breezystack/lamejs";

const rate = 44_100;

/** Frequency in hertz, start and decay in seconds, volume from 0 to 1. */
type Note = [frequency: number, start: number, decay: number, volume: number];

const [G4, A4, C5, D5, E5, G5, A5, C6, E6] = [392, 440, 523.25, 587.33, 659.25, 783.99, 880, 1046.5, 1318.5];

const phrases: Record<string, { length: number; notes: Note[] }> = {
  // Repeated until the call is answered: first the caller's sound, then that of the called user.
  "mediaincomingcall.mp3": {
    length: 4,
    notes: [
      [A4, 0, 1.1, 0.3],
      [E5, 0.02, 1.1, 0.22],
    ],
  },
  "mediacall.mp3": {
    length: 3.2,
    notes: [
      [E5, 0, 0.5, 0.4],
      [G5, 0.18, 0.5, 0.4],
      [C6, 0.36, 0.9, 0.45],
      [G5, 0.9, 0.5, 0.35],
      [C6, 1.08, 1, 0.4],
    ],
  },
  "mediaendcall.mp3": {
    length: 0.9,
    notes: [
      [E5, 0, 0.3, 0.35],
      [C5, 0.14, 0.6, 0.35],
    ],
  },
  "mediacallreject.mp3": {
    length: 1,
    notes: [
      [D5, 0, 0.25, 0.35],
      [A4, 0.16, 0.25, 0.35],
      [G4, 0.32, 0.6, 0.3],
    ],
  },
  "mediabusy.mp3": {
    length: 1.2,
    notes: [
      [A4, 0, 0.2, 0.35],
      [A4, 0.35, 0.2, 0.35],
      [A4, 0.7, 0.3, 0.35],
    ],
  },
  "private.mp3": {
    length: 0.9,
    notes: [
      [G5, 0, 0.3, 0.35],
      [C6, 0.09, 0.7, 0.4],
    ],
  },
  "chat.mp3": {
    length: 0.7,
    notes: [
      [E5, 0, 0.5, 0.32],
      [A5, 0.07, 0.5, 0.25],
    ],
  },
  "newmsg.mp3": {
    length: 1.3,
    notes: [
      [C5, 0, 0.5, 0.3],
      [E5, 0.12, 0.5, 0.3],
      [G5, 0.24, 0.9, 0.35],
    ],
  },
  "broadcast.mp3": {
    length: 1.5,
    notes: [
      [G5, 0, 0.4, 0.35],
      [E5, 0.16, 0.4, 0.35],
      [C6, 0.32, 1, 0.4],
    ],
  },
  "filesrequest.mp3": {
    length: 0.9,
    notes: [
      [D5, 0, 0.3, 0.32],
      [A5, 0.12, 0.6, 0.32],
    ],
  },
  "filesdone.mp3": {
    length: 0.9,
    notes: [
      [A5, 0, 0.3, 0.32],
      [D5, 0.12, 0.6, 0.32],
    ],
  },
  "join.mp3": {
    length: 0.6,
    notes: [
      [C5, 0, 0.25, 0.28],
      [G5, 0.1, 0.4, 0.28],
    ],
  },
  "leave.mp3": {
    length: 0.6,
    notes: [
      [G5, 0, 0.25, 0.28],
      [C5, 0.1, 0.4, 0.28],
    ],
  },
  "signal.mp3": {
    length: 1.2,
    notes: [
      [E6, 0, 0.3, 0.4],
      [E6, 0.2, 0.3, 0.4],
      [E6, 0.4, 0.7, 0.45],
    ],
  },
  // Keystrokes: very short and quiet.
  "chattype.mp3": { length: 0.12, notes: [[G5, 0, 0.03, 0.14]] },
  "chatbs.mp3": { length: 0.12, notes: [[C5, 0, 0.03, 0.16]] },
  "chatret.mp3": { length: 0.25, notes: [[A5, 0, 0.08, 0.2]] },
};

/** Returns the file name and the MP3 data of each sound. */
export const sounds = (): [name: string, data: Buffer][] =>
  Object.entries(phrases).map(([name, { length, notes }]) => [name, encode(synthesize(notes, length))]);

function synthesize(notes: Note[], length: number): Int16Array {
  const samples = new Float64Array(Math.round(length * rate));
  for (const [frequency, start, decay, volume] of notes) {
    for (let index = Math.round(start * rate); index < samples.length; index++) {
      const time = index / rate - start;
      const wave = 2 * Math.PI * frequency * time;
      // As in a real bell, overtones decay faster than the fundamental. The short attack avoids a click.
      const tone = Math.sin(wave) + 0.35 * Math.sin(2 * wave) * Math.exp((-6 * time) / decay);
      const overtone = 0.18 * Math.sin(4 * wave) * Math.exp((-14 * time) / decay);
      const envelope = Math.min(1, time / 0.004) * Math.exp((-4.5 * time) / decay);
      samples[index]! += volume * envelope * (tone + overtone);
    }
  }
  const fadeOut = 0.02 * rate;
  return Int16Array.from(samples, (sample, index) => {
    const ending = Math.min(1, (samples.length - index) / fadeOut);
    return Math.round(Math.max(-1, Math.min(1, sample * ending)) * 32_767);
  });
}

function encode(samples: Int16Array): Buffer {
  const encoder = new Mp3Encoder(1, rate, 96);
  return Buffer.concat([encoder.encodeBuffer(samples), encoder.flush()].map((part) => Buffer.from(part)));
}
