import type { PluginManifest } from "../../client/modules/cmd/pluginRecords.ts";
import { messageOf } from "../quorlConsole.ts";
import { readManifest } from "./manifest.ts";
import type { PluginHost } from "./PluginHost.ts";
import type { PluginRegistryEntry } from "./registry.ts";

/** What a plugin that may run is run from. */
export interface RunnablePlugin {
  ok: true;
  manifest: PluginManifest;
  meta: PluginRegistryEntry;
}

/** The state of a plugin that may not run, and why it may not. */
export interface RefusedPlugin {
  ok: false;
  state: "disabled" | "blocked" | "error";
  reason?: string;
}

/** Looks at the disk each time: a plugin that was changed there counts as it is now. */
export function canRun({ registry, allowlist, paths }: PluginHost, id: string): RunnablePlugin | RefusedPlugin {
  const meta = registry.get(id);
  if (!meta?.enabled) return { ok: false, state: "disabled" };
  if (allowlist.hasCache() && !allowlist.verify(id, meta.checksum)) {
    return { ok: false, state: "blocked", reason: "allowlist/checksum" };
  }
  try {
    return { ok: true, manifest: readManifest(paths.pluginCode(id)), meta };
  } catch (failure) {
    return { ok: false, state: "error", reason: messageOf(failure) };
  }
}

/** The capability to read what people write to each other. */
export const CAP_CHAT_MESSAGES = "chatMessages";

export const hasCapability = ({ capabilities }: PluginManifest, name: string): boolean =>
  capabilities?.includes(name) ?? false;
