import assert from "node:assert/strict";
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { makeFolderInside, placeInside, sanitizeFileName } from "../../core/service/tools/safeNames.ts";

test("turns a received name into one that is valid on every system", () => {
  const names = {
    "report (1).pdf": "report (1).pdf",
    "Звіт 🙂.docx": "Звіт 🙂.docx",
    ".profile": ".profile",
    'a/b\\c:"d".txt': "a_b_c_d_.txt",
    "../../.ssh/keys": ".._.._.ssh_keys",
    "..": "_",
    "plan. . ": "plan",
    "con.txt": "_con.txt",
    LPT9: "_LPT9",
    "console.txt": "console.txt",
    "line\nbreak\0.txt": "linebreak.txt",
    "pay\u202efdp.exe": "payfdp.exe",
  };
  for (const [sent, name] of Object.entries(names)) assert.equal(sanitizeFileName(sent), name);
  const long = sanitizeFileName(`${"ї".repeat(1000)}.tar.gz`);
  assert.ok(Buffer.byteLength(long) <= 240 && long.endsWith("ї.gz"), long);
});

test("keeps a received path inside its folder", async (t) => {
  const root = mkdtempSync(join(tmpdir(), "orvane-names-"));
  t.after(() => rmSync(root, { recursive: true }));
  assert.equal(placeInside(root, ""), root);
  assert.equal(placeInside(root, "a/b\\con"), join(root, "a/b/_con"));
  for (const sent of [
    "..",
    "a/../../b",
    "a\\..\\b",
    "/etc",
    "//server/share",
    "C:\\x",
    "c:x",
    "a//b",
    "./a",
    ".. /a",
  ]) {
    assert.equal(placeInside(root, sent), undefined, sent);
  }

  await makeFolderInside(root, join(root, "received/photos"));
  assert.ok(existsSync(join(root, "received/photos")));
  await assert.rejects(makeFolderInside(join(root, "received"), join(root, "received2")));
  mkdirSync(join(root, "private"));
  symlinkSync(join(root, "private"), join(root, "received/link"));
  await assert.rejects(makeFolderInside(join(root, "received"), join(root, "received/link/deep")));
  assert.ok(!existsSync(join(root, "private/deep")));
});
