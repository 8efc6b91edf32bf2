// npm test [-- [-t NAME] FILE ...]
// Each file runs on a network of its own: the client finds servers by broadcast, and must find only those of its test.
import { globSync } from "node:fs";
import { availableParallelism } from "node:os";
import { relative, resolve } from "node:path";
import { Readable } from "node:stream";
import { run } from "node:test";
import { spec, type TestEvent } from "node:test/reporters";
import { fileURLToPath } from "node:url";
import { parseArgs } from "node:util";

const { values, positionals } = parseArgs({
  options: { name: { type: "string", short: "t" } },
  allowPositionals: true,
});

// The runner starts each file with this program.
process.execPath = fileURLToPath(new URL("isolatedNode", import.meta.url));
const files = positionals.length ? positionals : globSync("test/**/*.test.ts").sort();
const events = run({
  files: files.map((file) => resolve(file)),
  // Each test with a window runs a browser of several processes.
  concurrency: Math.max(1, Math.floor(availableParallelism() / 2)),
  // What a failed test leaves open must not keep the others waiting.
  forceExit: true,
  timeout: 600_000,
  ...(values.name && { testNamePatterns: [values.name] }),
});
Readable.from(sortOut(events)).pipe(spec()).pipe(process.stdout);

/** What a test file prints helps only when one of its tests fails: then it comes just before the reasons, at the end. */
async function* sortOut(events: AsyncIterable<TestEvent>): AsyncGenerator<TestEvent> {
  const printed: Extract<TestEvent, { type: "test:stdout" | "test:stderr" }>[] = [];
  const failed = new Set<string>();
  for await (const event of events) {
    if (event.type === "test:stdout" || event.type === "test:stderr") {
      printed.push(event);
      continue;
    }
    if (event.type === "test:fail") {
      process.exitCode = 1;
      failed.add(event.data.file ?? "");
    }
    // The summary of the whole run holds the reasons.
    const isLast = event.type === "test:summary" && !event.data.file;
    for (const file of isLast ? failed : []) {
      const log = printed.filter(({ data }) => data.file === file);
      if (log.length) yield { type: "test:stdout", data: { file, message: `\nPrinted by ${relative("", file)}:\n` } };
      yield* log;
    }
    yield event;
  }
}
