// npm run bench [-- NAME]
// Runs the benchmarks in scripts/bench/ and compares each result with its limit or with a baseline.
import { globSync } from "node:fs";
import { pathToFileURL } from "node:url";
import { logLevel, SetLogLevel } from "../core/service/quorlConsole.ts";
import type { Benchmark } from "./bench/benchmark.ts";

process.env.ORVANE_HEADLESS = "1";
const filter = process.argv[2] ?? "";
let hasFailed = false;
SetLogLevel(logLevel.ERROR);
console.log("This takes some minutes. Other programs disturb it: measure on a quiet machine.");
for (const file of globSync("scripts/bench/*.bench.ts").sort()) {
  const { name, against, limit, measure }: Benchmark = (await import(pathToFileURL(file).href)).benchmark;
  if (!name.includes(filter)) continue;
  const { measured, baseline, unit } = await measure();
  const exceedsLimit = measured / (baseline ?? 1) > limit;
  hasFailed ||= exceedsLimit;
  const format = (value: number) => `${value.toLocaleString("en", { maximumSignificantDigits: 3 })} ${unit}`;
  const comparison = baseline
    ? `${(measured / baseline).toFixed(2)} x ${against} (${format(baseline)}; at most ${limit} x)`
    : `at most ${format(limit)}`;
  console.log(`${exceedsLimit ? "✖" : "✔"} ${name}: ${format(measured)}, ${comparison}`);
}
process.exit(hasFailed ? 1 : 0);
