// npm run bench [-- NAME]
// runs each file of scripts/bench/ and prints what it measured, for most beside the least that the same work takes.
import { globSync } from "node:fs";
import { pathToFileURL } from "node:url";
import { logLevel, SetLogLevel } from "../core/service/quorlConsole.ts";
import type { Subject } from "./bench/subject.ts";

process.env.ORVANE_HEADLESS = "1";
const wanted = process.argv[2] ?? "";
let isSlow = false;
SetLogLevel(logLevel.ERROR);
console.log("This takes some minutes. Other programs disturb it: measure on a quiet machine.");
for (const file of globSync("scripts/bench/*.bench.ts").sort()) {
  const { name, against, atMost, measure }: Subject = (await import(pathToFileURL(file).href)).subject;
  if (!name.includes(wanted)) continue;
  const { measured, least, unit } = await measure();
  const isTooMuch = measured / (least ?? 1) > atMost;
  isSlow ||= isTooMuch;
  const figure = (value: number) => `${value.toLocaleString("en", { maximumSignificantDigits: 3 })} ${unit}`;
  const comparison = least
    ? `${(measured / least).toFixed(2)} x ${against} (${figure(least)}; at most ${atMost} x)`
    : `at most ${figure(atMost)}`;
  console.log(`${isTooMuch ? "✖" : "✔"} ${name}: ${figure(measured)}, ${comparison}`);
}
process.exit(isSlow ? 1 : 0);
