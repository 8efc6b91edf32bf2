import { existsSync, statSync } from "node:fs";
import path from "node:path";
import {
  type PluginDiagnostics,
  type PluginManifest,
  type PluginSlotRecord,
  pluginAnchors,
} from "../../client/modules/cmd/pluginRecords.ts";
import { hasParentSegment } from "../archive.ts";
import { isObject } from "../text.ts";
import { readJson } from "./jsonFile.ts";
import { isVersion } from "./versions.ts";

/** Reads the manifest in a plugin's folder. Throws if it is invalid or if a file that it refers to is missing. */
export function readManifest(codeDir: string): PluginManifest {
  const content = readJson(path.join(codeDir, "manifest.json"));
  check(content !== undefined, 'the plugin has no "manifest.json" at its top');
  const manifest = validateManifest(content);
  validateEntries(codeDir, manifest);
  return manifest;
}

/** Returns a copy of a valid manifest. Throws at the first error. */
export function validateManifest(manifest: unknown): PluginManifest {
  check(isObject(manifest), "manifest must be an object");
  for (const member of ["id", "name", "version", "hostApi", "kind"]) requireText(manifest[member], member);
  check(/^[a-z0-9-]+$/.test(String(manifest.id)), "invalid manifest.id");
  check(manifest.hostApi === "2", "unsupported hostApi");
  const { minHost, requiresReload, kind, entry, diagnostics, capabilities, contributions } = manifest;
  if (minHost !== undefined) {
    requireText(minHost, "minHost");
    check(isVersion(minHost), "invalid minHost");
  }
  check(requiresReload === undefined || typeof requiresReload === "boolean", "requiresReload must be a boolean");
  check(kind === "ui" || kind === "ui+bg", "invalid manifest.kind");
  check(isObject(entry), "entry is required");
  const { panels = {}, background, settings } = entry;
  check(isObject(panels), "entry.panels must be an object");
  if (kind === "ui+bg") requireText(background, "entry.background");
  if (settings !== undefined) normalizeSlot(settings, "entry.settings");
  for (const [name, slot] of Object.entries(panels)) normalizeSlot(slot, `entry.panels.${name}`);
  if (diagnostics !== undefined) checkDiagnostics(diagnostics);
  check(
    capabilities === undefined ||
      (Array.isArray(capabilities) && capabilities.every((name) => typeof name === "string" && name)),
    "capabilities must be an array of strings",
  );
  if (contributions !== undefined) checkContributions(contributions);
  return structuredClone(manifest) as object as PluginManifest;
}

/** Returns the long form of a panel or settings entry, which may be just a file name. */
function normalizeSlot(value: unknown, field: string): PluginSlotRecord {
  check(typeof value === "string" || isObject(value), `${field} must be a string or object`);
  const { file, layout = "fill", width, height } = typeof value === "string" ? { file: value } : value;
  requireText(file, `${field}.file`);
  check(layout === "fill" || layout === "scroll", `invalid ${field}.layout`);
  checkSize(width, 320, `invalid ${field}.width`);
  checkSize(height, 120, `invalid ${field}.height`);
  return { file, layout, ...(width !== undefined && { width }), ...(height !== undefined && { height }) };
}

function checkSize(value: unknown, min: number, message: string): asserts value is number | undefined {
  check(value === undefined || (Number.isInteger(value) && Number(value) >= min && Number(value) <= 4096), message);
}

function checkDiagnostics(diagnostics: unknown): void {
  check(isObject(diagnostics), "diagnostics must be an object");
  const { level, logPath } = diagnostics;
  const levels: unknown[] = ["error", "warn", "info", "debug", "trace"] satisfies PluginDiagnostics["level"][];
  check(level === undefined || levels.includes(level), "invalid diagnostics.level");
  if (logPath === undefined) return;
  requireText(logPath, "diagnostics.logPath");
  check(
    logPath.startsWith("@data/") && !hasParentSegment(logPath),
    'diagnostics.logPath must be "@data/<rel>" without ".."',
  );
}

function checkContributions(contributions: unknown): void {
  check(isObject(contributions), "contributions must be an object");
  const seen = new Set<string>();
  for (const [anchor, items] of Object.entries(contributions)) {
    check((pluginAnchors as readonly string[]).includes(anchor), `unknown contribution anchor: ${anchor}`);
    check(Array.isArray(items), `contributions.${anchor} must be an array`);
    for (const item of items as unknown[]) {
      const { id, action } = isObject(item) ? item : {};
      requireText(id, `${anchor}[].id`);
      requireText(action, `${anchor}[].action`);
      check(!seen.has(id), `duplicate contribution id: ${id}`);
      seen.add(id);
    }
  }
}

/** Checks that all files in the manifest exist. */
function validateEntries(codeDir: string, { icon, entry }: PluginManifest): void {
  if (icon) resolveEntry(codeDir, icon);
  if (entry.background) resolveEntry(codeDir, entry.background);
  if (entry.settings) resolveEntry(codeDir, normalizeSlot(entry.settings, "entry.settings").file);
  for (const [name, slot] of Object.entries(entry.panels ?? {})) {
    resolveEntry(codeDir, normalizeSlot(slot, `entry.panels.${name}`).file);
  }
}

/** Returns the absolute path of a plugin's file. Throws if it doesn't exist or is outside the plugin's folder. */
export function resolveEntry(codeDir: string, entry: unknown): string {
  requireText(entry, "entry");
  check(!path.isAbsolute(entry), "absolute entry is forbidden");
  const folder = path.resolve(codeDir);
  const file = path.resolve(folder, entry);
  check(file === folder || isInside(folder, file), "entry escapes plugin directory");
  check(existsSync(file) && statSync(file).isFile(), `entry file does not exist: ${entry}`);
  return file;
}

/** Whether an absolute path is inside a folder. The folder itself is not. */
export const isInside = (folder: string, file: string): boolean =>
  file.startsWith(folder.endsWith(path.sep) ? folder : folder + path.sep);

function requireText(value: unknown, name: string): asserts value is string {
  check(typeof value === "string" && value.trim(), `${name} is required`);
}

function check(condition: unknown, message: string): asserts condition {
  if (!condition) throw new Error(message);
}
