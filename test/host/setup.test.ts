import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { cpSync, mkdirSync, mkdtempSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { fileURLToPath } from "node:url";

test("builds only what has changed before a command runs", (t) => {
  const root = mkdtempSync(join(tmpdir(), "orvane-setup-"));
  t.after(() => rmSync(root, { recursive: true }));
  const write = (file: string, text: string) => {
    mkdirSync(join(root, file, ".."), { recursive: true });
    writeFileSync(join(root, file), text);
  };
  cpSync(fileURLToPath(new URL("../../scripts/setup.mjs", import.meta.url)), join(root, "scripts/setup.mjs"));
  for (const lock of ["package-lock.json", "node_modules/.package-lock.json"]) write(lock, '{ "packages": {} }');
  write("shell/app.ts", "");
  write("scripts/browser.ts", "");
  write(
    "scripts/build.ts",
    'import { cpSync } from "node:fs"; cpSync("core/client/page.ts", "core/client/build/page.js");',
  );
  write("core/client/page.ts", "one");
  const command = ["scripts/setup.mjs", "node", "-p", "fs.readFileSync('core/client/build/page.js', 'utf8')"];
  /** Runs a command. Returns the build that it finds, and whether it was built just before. */
  const start = (): [string, boolean] => {
    const built = () => statSync(join(root, "core/client/build/page.js"), { throwIfNoEntry: false })?.ctimeMs;
    const before = built();
    const { stdout } = spawnSync(process.execPath, command, { cwd: root, encoding: "utf8" });
    return [stdout.trim(), before !== built()];
  };
  assert.deepEqual(start(), ["one", true]);
  assert.deepEqual(start(), ["one", false]);

  // A file that is restored from a backup keeps its old times.
  const { atime, mtime } = statSync(join(root, "core/client/page.ts"));
  write("core/client/page.ts", "two");
  utimesSync(join(root, "core/client/page.ts"), atime, mtime);
  assert.deepEqual(start(), ["two", true]);
  write("core/client/new.worker.ts", "");
  assert.deepEqual(start(), ["two", true]);
  rmSync(join(root, "core/client/new.worker.ts"));
  assert.deepEqual(start(), ["two", true]);
  rmSync(join(root, "core/client/build"), { recursive: true });
  assert.deepEqual(start(), ["two", true]);
  assert.deepEqual(start(), ["two", false]);
});
