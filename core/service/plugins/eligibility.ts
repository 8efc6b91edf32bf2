import type { PluginManifest } from "../../client/modules/cmd/pluginRecords.ts";
import { messageOf } from "../quorlConsole.ts";
import { readManifest } from "./manifest.ts";
import type { PluginHost } from "./PluginHost.ts";
import type { PluginRegistryEntry } from "./registry.ts";

export interface RunnablePlugin {
  ok: true;
  manifest: PluginManifest;
  meta: PluginRegistryEntry;
}

/** Why a plugin may not run. */
export interface RefusedPlugin {
  ok: false;
  state: "disabled" | "blocked" | "error";
  reason?: string;
}

/** Reads the manifest from disk each time, so that changes there take effect at once. */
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

/** Allows a plugin to read chat messages. */
export const CAP_CHAT_MESSAGES = "chatMessages";

export const hasCapability = ({ capabilities }: PluginManifest, name: string): boolean =>
  capabilities?.includes(name) ?? false;
