// npm test [-- FILE ...]
// Options of Node's test runner may stand among the files.
import { spawnSync } from "node:child_process";
import { globSync } from "node:fs";
import { availableParallelism } from "node:os";

const args = process.argv.slice(2);
const hasFiles = args.some((argument) => !argument.startsWith("-"));
const options = [
  "--test",
  // Each test with a window runs a browser of several processes.
  `--test-concurrency=${Math.max(1, Math.floor(availableParallelism() / 2))}`,
  "--test-timeout=120000",
];
const files = hasFiles ? [] : globSync("test/**/*.test.ts").sort();
const { status } = spawnSync("scripts/isolated", ["node", ...options, ...args, ...files], { stdio: "inherit" });
process.exitCode = status ?? 1;
