import assert from "node:assert/strict";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import AdmZip from "adm-zip";
import { installUpdate, removeLeftovers, type UpdatePaths } from "../../core/service/installUpdate.ts";

const program = (text: string): Record<string, string> => ({
  "app/package.json": JSON.stringify({ main: "core/main.js" }),
  "app/core/main.js": text,
});

/** Creates an installed program and a downloaded package. */
function installation(t: TestContext, installed: Record<string, string>, archive?: Buffer): UpdatePaths {
  const folder = mkdtempSync(join(tmpdir(), "orvane-update-"));
  t.after(() => rmSync(folder, { recursive: true }));
  const paths = { resources: join(folder, "resources"), archive: join(folder, "new.zip"), temp: join(folder, "temp") };
  mkdirSync(paths.resources);
  for (const [name, text] of Object.entries(installed)) {
    mkdirSync(join(paths.resources, name, ".."), { recursive: true });
    writeFileSync(join(paths.resources, name), text);
  }
  if (archive) writeFileSync(paths.archive, archive);
  return paths;
}

function packed(files: Record<string, string>): Buffer {
  const archive = new AdmZip();
  for (const [name, text] of Object.entries(files)) archive.addFile(name, Buffer.from(text));
  return archive.toBuffer();
}

const code = ({ resources }: UpdatePaths) => readFileSync(join(resources, "app/core/main.js"), "utf8");

test("replaces the program's code, and cleans up at the second start", async (t) => {
  const old = { ...program("old"), "app/core/gone.js": "", "app.asar": "packed", "app.asar.unpacked/native": "" };
  const paths = installation(t, old, packed(program("new")));
  assert.equal(await installUpdate(paths), "clear");
  assert.equal(code(paths), "new");
  assert.ok(!existsSync(join(paths.resources, "app/core/gone.js")), "no file of the old code stays among the new ones");
  assert.equal(await removeLeftovers(paths), "start");
  assert.deepEqual(readdirSync(paths.resources), ["app"]);
  assert.ok(!existsSync(paths.temp));
});

test("leaves a complete program after simultaneous updates", async (t) => {
  const files = Object.fromEntries(Array.from({ length: 300 }, (_, index) => [`app/core/${index}.js`, "new"]));
  const archive = packed({ ...program("new"), ...files });
  const one = installation(t, program("old"), archive);
  const other = { ...installation(t, {}, archive), resources: one.resources };
  const update = async (paths: UpdatePaths) => {
    if ((await installUpdate(paths)) === "clear") await removeLeftovers(paths);
  };
  await Promise.all([update(one), update(other)]);
  assert.deepEqual(readdirSync(one.resources), ["app"]);
  assert.equal(readdirSync(join(one.resources, "app/core")).length, 301);
});

test("leaves the program unchanged if the package is invalid", async (t) => {
  const whole = packed(program("new"));
  const bad: Record<string, Buffer> = {
    "no archive": Buffer.from("<html>The server is being repaired</html>"),
    "cut off": whole.subarray(0, whole.length / 2),
    "without its entry file": packed({ "app/package.json": program("")["app/package.json"] ?? "" }),
    "with a folder for its entry file": packed({ ...program("new"), "app/package.json": '{ "main": "core" }' }),
    "with a file outside of it": Buffer.from(
      packed({ ...program("new"), "xx/evil.js": "" })
        .toString("latin1")
        .replaceAll("xx/evil.js", "../evil.js"),
      "latin1",
    ),
  };
  for (const [name, archive] of Object.entries(bad)) {
    const paths = installation(t, program("old"), archive);
    const end = await installUpdate(paths);
    assert.ok(typeof end === "object", name);
    assert.match(end.problem, /^Update (file is corrupted and deleted|error restart app)/, name);
    assert.equal(code(paths), "old", name);
    assert.ok(!existsSync(paths.archive), `${name}: the next start must not try it again`);
    assert.ok(!existsSync(join(paths.temp, "../evil.js")), name);
  }
});

test("keeps the packed code until other code can start", async (t) => {
  const paths = installation(t, { "app.asar": "packed" });
  assert.equal(await installUpdate(paths), "start", "there is nothing to install");
  assert.deepEqual(readdirSync(paths.resources), ["app.asar"]);
});
