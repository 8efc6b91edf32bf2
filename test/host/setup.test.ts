import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { cpSync, mkdirSync, mkdtempSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { fileURLToPath } from "node:url";

const setup = fileURLToPath(new URL("../../scripts/setup.mjs", import.meta.url));

test("builds only what has changed before a command runs", (t) => {
  const root = mkdtempSync(join(tmpdir(), "orvane-setup-"));
  t.after(() => rmSync(root, { recursive: true }));
  const write = (file: string, text: string) => {
    mkdirSync(join(root, file, ".."), { recursive: true });
    writeFileSync(join(root, file), text);
  };
  cpSync(setup, join(root, "scripts/setup.mjs"));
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

test("names a full disk if the packages can't be installed", (t) => {
  const root = mkdtempSync(join(tmpdir(), "orvane-setup-"));
  t.after(() => rmSync(root, { recursive: true }));
  cpSync(setup, join(root, "scripts/setup.mjs"));
  mkdirSync(join(root, "node_modules/.bin"), { recursive: true });
  writeFileSync(join(root, "node_modules/.bin/npm"), "#!/bin/sh\nexit 1\n", { mode: 0o755 });
  const start = (megabytes: number) => {
    const disk = `import fs from "node:fs"; fs.statfsSync = () => ({ bavail: ${megabytes}, bsize: 1e6 })`;
    const args = ["--import", `data:text/javascript,${disk}`, "scripts/setup.mjs"];
    return spawnSync(process.execPath, args, { cwd: root, encoding: "utf8" }).stderr;
  };
  assert.match(start(280), /The disk may be full: 280 MB are free/);
  assert.doesNotMatch(start(50_000), /disk may/);
});
