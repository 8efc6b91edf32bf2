/** A page with two sounds of two seconds each. */
import { ovPlayerInit } from "../../core/client/modules/ovtools/ovMediaPlayer/controls.ts";
import { buildMediaPlayer } from "../../core/client/modules/ovtools/ovMediaPlayer/index.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";

ovConst.Lang = "en";
const rate = 8000;
const wave = new Uint8Array(44 + 2 * rate).fill(128, 44);
const header = new DataView(wave.buffer);
const words = (at: number, text: string) => wave.set(new TextEncoder().encode(text), at);
words(0, "RIFF");
header.setUint32(4, wave.length - 8, true);
words(8, "WAVEfmt ");
for (const [at, value] of [
  [16, 16],
  [20, 1],
  [22, 1],
  [24, rate],
  [28, rate],
  [32, 1],
  [34, 8],
] as const)
  header.setUint16(at, value, true);
words(36, "data");
header.setUint32(40, 2 * rate, true);
const href = URL.createObjectURL(new Blob([wave], { type: "audio/wav" }));

document.body.innerHTML = ["a/b", "c"]
  .map((hash) => buildMediaPlayer({ kind: "audio", href, hash, msgIdx: 12, duration: 75, width: 450 }))
  .join("");
// Every view that draws a player calls this.
for (let n = 0; n < 3; n++) ovPlayerInit(document.body);
