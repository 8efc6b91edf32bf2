// npm test [-- [-t NAME] FILE ...]
// Each file runs on a network of its own: the client finds servers by broadcast, and must find only those of its test.
import { globSync } from "node:fs";
import { availableParallelism } from "node:os";
import { run } from "node:test";
import { spec } from "node:test/reporters";
import { fileURLToPath } from "node:url";
import { parseArgs } from "node:util";

const { values, positionals } = parseArgs({
  options: { name: { type: "string", short: "t" } },
  allowPositionals: true,
});

// The runner starts each file with this program.
process.execPath = fileURLToPath(new URL("isolatedNode", import.meta.url));
run({
  files: positionals.length ? positionals : globSync("test/**/*.test.ts").sort(),
  // Each test with a window runs a browser of several processes.
  concurrency: Math.max(1, Math.floor(availableParallelism() / 2)),
  // What a failed test leaves open must not keep the others waiting.
  forceExit: true,
  timeout: 180_000,
  ...(values.name && { testNamePatterns: [values.name] }),
})
  .on("test:fail", () => {
    process.exitCode = 1;
  })
  .compose(spec())
  .pipe(process.stdout);
