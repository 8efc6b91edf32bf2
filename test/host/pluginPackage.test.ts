import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import AdmZip from "adm-zip";
import type { PluginManifest } from "../../core/client/modules/cmd/pluginRecords.ts";
import { validateManifest } from "../../core/service/plugins/manifest.ts";
import { compareVersions } from "../../core/service/plugins/versions.ts";
import { packPlugin } from "../../scripts/packPlugin.ts";
import { backgroundPlugin, packageOf, profileFolder, startPluginHost } from "./pluginHost.ts";

const clock = (version: string, more: object = {}): Record<string, string> => ({
  "manifest.json": JSON.stringify({
    ...{ id: "clock", name: "Clock", version, hostApi: "2", kind: "ui", entry: { settings: "panel.js" } },
    ...more,
  }),
  "panel.js": `exports.mount = (node) => { node.textContent = "${version}" };`,
});

test("refuses an invalid manifest, and names its first error", () => {
  const sound = JSON.parse(clock("1.0")["manifest.json"]!) as PluginManifest;
  const button = { id: "now", action: "now" };
  const cases: [change: object, complaint: string][] = [
    [{ id: "Clock" }, "invalid manifest.id"],
    [{ id: "../clock" }, "invalid manifest.id"],
    [{ name: " " }, "name is required"],
    [{ hostApi: 2 }, "hostApi is required"],
    [{ hostApi: "1" }, "unsupported hostApi"],
    [{ minHost: "1.2" }, "invalid minHost"],
    [{ requiresReload: "yes" }, "requiresReload must be a boolean"],
    [{ kind: "bg" }, "invalid manifest.kind"],
    [{ entry: [] }, "entry is required"],
    [{ entry: { panels: [] } }, "entry.panels must be an object"],
    [{ kind: "ui+bg" }, "entry.background is required"],
    [{ entry: { settings: null } }, "entry.settings must be a string or object"],
    [{ entry: { panels: { day: { file: "day.js", width: 319 } } } }, "invalid entry.panels.day.width"],
    [{ entry: { panels: { day: { file: "day.js", height: 4097 } } } }, "invalid entry.panels.day.height"],
    [{ entry: { panels: { day: { file: "day.js", layout: "wide" } } } }, "invalid entry.panels.day.layout"],
    [{ diagnostics: { level: "loud" } }, "invalid diagnostics.level"],
    [{ diagnostics: { logPath: "@data/a\\..\\b" } }, 'diagnostics.logPath must be "@data/<rel>" without ".."'],
    [{ capabilities: ["chatMessages", ""] }, "capabilities must be an array of strings"],
    [{ contributions: { Toolbar: [] } }, "unknown contribution anchor: Toolbar"],
    [{ contributions: { menuItems: {} } }, "contributions.menuItems must be an array"],
    [{ contributions: { menuItems: [{ id: "now" }] } }, "menuItems[].action is required"],
    [{ contributions: { menuItems: [button], clipItems: [button] } }, "duplicate contribution id: now"],
  ];
  for (const [change, complaint] of cases) {
    assert.throws(() => validateManifest({ ...sound, ...change }), { message: complaint });
  }
  const full = { minHost: "4.10.2", capabilities: ["other"], contributions: { menuItems: [button] }, extra: 1 };
  assert.deepEqual(validateManifest({ ...sound, ...full }), { ...sound, ...full });
  assert.deepEqual([compareVersions("2026.10.1", "2026.9.30"), compareVersions("2026.6.7", "2026.6.7.0")], [1, 0]);
});

test("packs a plugin without its earlier packages", (t) => {
  const folder = profileFolder(t);
  for (const [name, text] of Object.entries(clock("1.0"))) writeFileSync(join(folder, name), text);
  for (const name of ["clock-0.9.zip", "clock-data.zip", "new.zip"]) writeFileSync(join(folder, name), "");
  const entries = new AdmZip(packPlugin(folder, join(folder, "new.zip"))).getEntries();
  assert.deepEqual(entries.map(({ entryName }) => entryName).sort(), ["clock-data.zip", "manifest.json", "panel.js"]);
});

/** Returns the folders of the installed plugins, without the "package.json" beside them. */
const installed = (profile: string): string[] =>
  readdirSync(join(profile, "plugins"))
    .filter((name) => name !== "package.json")
    .sort();

test("keeps a plugin's settings and data over an update", async (t) => {
  const { host, profile, install, ask } = startPluginHost(t);
  const id = await install(clock("1.0"));
  await ask("storage.set", { key: "zone", value: "Kyiv" }, id);
  await ask("manager.keepAlive", { id, keepAlive: true });
  await install({ ...clock("0.9", { icon: "logo.PNG" }), "logo.PNG": "x" });
  const [row] = await ask("manager.list", {});
  assert.deepEqual(
    [row?.version, row?.enabled, row?.keepAlive, row?.iconDataUri, row?.health.state],
    ["0.9", true, true, "data:image/png;base64,eA==", "active"],
  );
  assert.equal(await ask("storage.get", { key: "zone" }, id), "Kyiv");
  assert.deepEqual(installed(profile), ["clock"]);

  await ask("manager.remove", { id });
  assert.deepEqual(installed(profile), []);
  assert.deepEqual(readdirSync(join(profile, "pluginData")), []);
  assert.deepEqual(await ask("manager.list", {}), []);
  await assert.rejects(ask("manager.remove", { id }), { message: "plugin is not installed: clock" });
  assert.equal(host.health.get(id), undefined);
});

test("runs only the packages on the organisation's list", async (t) => {
  const profile = profileFolder(t);
  // Some editors write a byte order mark.
  const list = { revision: 1, plugins: [{ id: "clock", checksum: "sha256:another package" }] };
  writeFileSync(join(profile, "allowlist.json"), `\ufeff${JSON.stringify(list)}`);
  const { host, install } = startPluginHost(t, { profileRoot: profile });
  const id = await install(clock("1.0"));
  assert.equal(host.health.get(id)?.state, "blocked");
  host.allowlist.setList({ plugins: [{ id, checksum: host.registry.get(id)?.checksum }] });
  host.activator.activate(id);
  assert.equal(host.health.get(id)?.state, "active");
});

test("changes nothing if a package can't be installed", async (t) => {
  const { host, profile, install, say, nextMessage } = startPluginHost(t);
  const running = await install(backgroundPlugin("running", `return { onMessage: () => send("here") }`));
  await install(clock("1.0"));
  const registry = readFileSync(join(profile, "plugins.json"), "utf8");
  const { "manifest.json": manifest, ...rest } = clock("2.0");
  const damaged = (damage: (archive: Buffer) => string | undefined): string => {
    const path = packageOf(profile, { ...clock("2.0"), "xx/evil.txt": "x".repeat(1000) });
    const archive = readFileSync(path);
    writeFileSync(path, damage(archive) ?? archive, "latin1");
    return path;
  };
  /** Returns the position of the last file's unpacked size in the archive's directory. */
  const sizeAt = (archive: Buffer): number => archive.lastIndexOf("PK\x01\x02") + 24;

  const cases: [path: string, complaint: RegExp][] = [
    [packageOf(profile, rest), /no "manifest.json" at its top/],
    [packageOf(profile, { ...rest, "manifest.json": "{" }), /JSON/],
    [packageOf(profile, { "manifest.json": manifest! }), /entry file does not exist: panel.js/],
    [packageOf(profile, clock("2.0", { minHost: "2026.11.15.2" })), /client >= 2026.11.15.2 \(current 2026.11.15.1\)/],
    [join(profile, "plugins.json"), /end of central directory/i],
    [damaged((archive) => archive.toString("latin1").replaceAll("xx/", "../")), /escapes target: \.\.\/evil.txt/],
    [damaged((archive) => archive.toString("latin1").replaceAll("xx/", "C:\\")), /escapes target: C:\\evil.txt/],
    [damaged((archive) => void archive.writeUInt32LE(999, sizeAt(archive))), /too many bytes/],
    [damaged((archive) => void archive.writeUInt32LE(4e9, sizeAt(archive))), /archive is too large/],
  ];
  for (const [path, complaint] of cases) {
    await assert.rejects(host.packages.install(path), complaint);
    assert.equal(readFileSync(join(profile, "plugins.json"), "utf8"), registry);
    assert.match(readFileSync(join(profile, "plugins/clock/panel.js"), "utf8"), /1\.0/);
    assert.deepEqual(readdirSync(join(profile, ".plugin-install")), []);
  }
  assert.ok(!existsSync(join(profile, ".plugin-install/evil.txt")));
  say(running, "are you there?");
  await nextMessage(running, "here");

  // If the registry can't be written, the new code is already in place and has to be removed again.
  mkdirSync(join(profile, "plugins.json.tmp"));
  await assert.rejects(install(clock("2.0")), /is a directory|EISDIR/);
  assert.match(readFileSync(join(profile, "plugins/clock/panel.js"), "utf8"), /1\.0/);
  assert.deepEqual(installed(profile), ["clock", "running"]);
});

test("restores a plugin after an interrupted update", async (t) => {
  const profileRoot = profileFolder(t);
  const { install, host } = startPluginHost(t, { profileRoot });
  await install(clock("1.0"));
  const code = host.paths.pluginCode("clock");
  const version = (): string => JSON.parse(readFileSync(join(code, "manifest.json"), "utf8")).version;
  const breakOff = (time: number, newCode?: Record<string, string>): void => {
    renameSync(code, `${code}.backup-${time}-0123456789ab`);
    if (newCode) mkdirSync(code);
    for (const [name, text] of Object.entries(newCode ?? {})) writeFileSync(join(code, name), text);
    mkdirSync(join(profileRoot, ".plugin-install/rest"));
    startPluginHost(t, { profileRoot });
    assert.deepEqual(installed(profileRoot), ["clock"]);
    assert.deepEqual(readdirSync(join(profileRoot, ".plugin-install")), []);
  };
  breakOff(Date.now());
  assert.equal(version(), "1.0", "the new code was not there yet");
  breakOff(Date.now() + 1, clock("2.0"));
  assert.equal(version(), "1.0", "the registry did not have the update yet");
  breakOff(Date.now() - 60_000, clock("2.0"));
  assert.equal(version(), "2.0", "only the old code was left to delete");
});

test("leaves a damaged plugin registry unchanged", (t) => {
  const profileRoot = profileFolder(t);
  for (const text of ["{", "[]", '{"plugins":{"clock":1}}']) {
    writeFileSync(join(profileRoot, "plugins.json"), text);
    assert.throws(() => startPluginHost(t, { profileRoot }), /^Error: invalid plugin registry: /);
    assert.equal(readFileSync(join(profileRoot, "plugins.json"), "utf8"), text);
  }
});
