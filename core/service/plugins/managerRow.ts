import { readFileSync } from "node:fs";
import { extname } from "node:path";
import type { PluginManagerRow, PluginManifest } from "../../client/modules/cmd/pluginRecords.ts";
import { canRun } from "./eligibility.ts";
import { readManifest, resolveEntry } from "./manifest.ts";
import { resolveTexts } from "./manifestTexts.ts";
import type { PluginHost } from "./PluginHost.ts";

const ICON_MIME: Record<string, string> = {
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
};

/** Returns what the plugin manager shows about a plugin, even if its files are damaged. */
export function managerRow(host: PluginHost, id: string): PluginManagerRow {
  const { enabled = false, keepAlive = false, version = "" } = host.registry.get(id) ?? {};
  const codeDir = host.paths.pluginCode(id);
  const source = manifestOf(host, id);
  const manifest = source && resolveTexts(source, codeDir, host.activator.language);
  return {
    id,
    name: manifest?.name ?? id,
    version,
    kind: manifest?.kind ?? "",
    enabled,
    keepAlive,
    capabilities: manifest?.capabilities ?? [],
    hasSettings: Boolean(manifest?.entry.settings),
    requiresReload: manifest?.requiresReload ?? false,
    iconDataUri: iconDataUri(codeDir, manifest?.icon),
    health: host.health.get(id) ?? firstHealth(host, id),
  };
}

/** Returns the manifest of an installed plugin, or undefined if it is damaged. */
export function manifestOf({ registry, paths }: PluginHost, id: string): PluginManifest | undefined {
  if (!registry.get(id)) return undefined;
  try {
    return readManifest(paths.pluginCode(id));
  } catch {
    return undefined;
  }
}

/** Returns the state of a plugin that hasn't reported any since the start of the client. */
function firstHealth(host: PluginHost, id: string): { state: string; reason: string } {
  if (!host.registry.get(id)) return { state: "unknown", reason: "" };
  const gate = canRun(host, id);
  return gate.ok ? { state: "inactive", reason: "" } : { state: gate.state, reason: gate.reason ?? "" };
}

function iconDataUri(codeDir: string, icon: string | undefined): string | null {
  const mime = ICON_MIME[extname(icon ?? "").toLowerCase()];
  if (!mime) return null;
  try {
    return `data:${mime};base64,${readFileSync(resolveEntry(codeDir, icon)).toString("base64")}`;
  } catch {
    return null;
  }
}
