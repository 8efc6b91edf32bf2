// npm test [-- [-t NAME] [--jobs FILES_AT_A_TIME] FILE...]
// Runs each test file in its own network namespace, because the client finds servers by broadcast and must only find
// those of its test.
import { globSync } from "node:fs";
import { availableParallelism } from "node:os";
import { relative, resolve } from "node:path";
import { Readable } from "node:stream";
import { run } from "node:test";
import { spec, type TestEvent } from "node:test/reporters";
import { fileURLToPath } from "node:url";
import { parseArgs } from "node:util";

const { values, positionals } = parseArgs({
  options: { name: { type: "string", short: "t" }, jobs: { type: "string" } },
  allowPositionals: true,
});

// The test runner uses this program to start each file.
process.execPath = fileURLToPath(new URL("isolatedNode", import.meta.url));
const files = positionals.length ? positionals : globSync("test/**/*.test.ts").sort();
const events = run({
  files: files.map((file) => resolve(file)),
  // Half of the processors, because tests with a window run several browser processes.
  concurrency: Number(values.jobs) || Math.max(1, Math.floor(availableParallelism() / 2)),
  // Connections left open by a failed test must not block the run.
  forceExit: true,
  // For each test. Almost all take less than 140 seconds on a busy computer.
  timeout: 240_000,
  ...(values.name && { testNamePatterns: [values.name] }),
});
Readable.from(showOutputOfFailures(events)).pipe(spec()).pipe(process.stdout);

/** Shows the output of test files only if one of their tests has failed, right before the list of failures. */
async function* showOutputOfFailures(events: AsyncIterable<TestEvent>): AsyncGenerator<TestEvent> {
  const output: Extract<TestEvent, { type: "test:stdout" | "test:stderr" }>[] = [];
  const failed = new Set<string>();
  for await (const event of events) {
    if (event.type === "test:stdout" || event.type === "test:stderr") {
      output.push(event);
      continue;
    }
    if (event.type === "test:fail") {
      process.exitCode = 1;
      failed.add(event.data.file ?? "");
    }
    // The summary of the whole run contains the failures.
    const isLast = event.type === "test:summary" && !event.data.file;
    for (const file of isLast ? failed : []) {
      const log = output.filter(({ data }) => data.file === file);
      if (log.length) yield { type: "test:stdout", data: { file, message: `\nPrinted by ${relative("", file)}:\n` } };
      yield* log;
    }
    yield event;
  }
}
