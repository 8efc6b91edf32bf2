import assert from "node:assert/strict";
import fs, { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { move, moveSync } from "../../core/service/move.ts";

test("retries a move while a virus scanner locks the file", async (t) => {
  const folder = mkdtempSync(join(tmpdir(), "orvane-move-"));
  let held = 0;
  const scan = () => {
    if (held-- > 0) throw Object.assign(new Error("operation not permitted"), { code: "EPERM" });
  };
  const { renameSync } = fs;
  const { rename } = fs.promises;
  t.mock.method(fs, "renameSync", (...paths: Parameters<typeof renameSync>) => {
    scan();
    renameSync(...paths);
  });
  t.mock.method(fs.promises, "rename", async (...paths: Parameters<typeof rename>) => {
    scan();
    await rename(...paths);
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
    rmSync(folder, { recursive: true });
  });

  for (const moveIt of [move, moveSync]) {
    writeFileSync(join(folder, "part"), "");
    held = 2;
    await moveIt(join(folder, "part"), join(folder, moveIt.name));
  }
  assert.deepEqual(readdirSync(folder), ["move", "moveSync"]);
});
