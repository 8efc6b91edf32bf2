// npm run bench [-- NAME]
// measures each file of scripts/bench/ against a limit measured beside it, and prints how they compare.
import { globSync } from "node:fs";
import { pathToFileURL } from "node:url";
import type { Subject } from "./bench/subject.ts";

process.env.ORVANE_HEADLESS = "1";
const wanted = process.argv[2] ?? "";
let isSlow = false;
for (const file of globSync("scripts/bench/*.bench.ts").sort()) {
  const { name, against, atMost, measure }: Subject = (await import(pathToFileURL(file).href)).subject;
  if (!name.includes(wanted)) continue;
  const { measured, limit, unit } = await measure();
  const ratio = measured / limit;
  const isTooMuch = ratio > atMost;
  isSlow ||= isTooMuch;
  const figures = `${round(measured)} ${unit}, ${against} ${round(limit)} ${unit}`;
  console.log(`${isTooMuch ? "✖" : "✔"} ${name}: ${ratio.toFixed(2)} x (at most ${atMost} x; ${figures})`);
}
process.exit(isSlow ? 1 : 0);

function round(value: number): string {
  return value.toLocaleString("en", { maximumSignificantDigits: 3 });
}
