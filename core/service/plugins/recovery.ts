import { existsSync, readdirSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { messageOf, warn } from "../quorlConsole.ts";
import type { PluginPaths } from "./paths.ts";
import type { PluginRegistry } from "./registry.ts";

/**
 * Cleans up installations that were interrupted when the client ended. If the registry doesn't contain the update yet,
 * the old code is restored.
 */
export function recoverInstalls(paths: PluginPaths, registry: PluginRegistry): void {
  try {
    for (const name of readdirSync(paths.codeRoot)) {
      const [id = "", time] = name.split(/\.backup-(\d+)-/);
      if (!time) continue;
      const backup = join(paths.codeRoot, name);
      const code = paths.pluginCode(id);
      const isUpdated = existsSync(code) && Number(registry.get(id)?.installedAt) >= Number(time);
      if (!isUpdated) {
        warn(`[plugin:${id}] An update was broken off: the old code comes back`);
        deleteFolder(code);
        renameSync(backup, code);
      }
      deleteFolder(backup);
    }
    for (const name of readdirSync(paths.installRoot)) deleteFolder(join(paths.installRoot, name));
  } catch (failure) {
    warn(`[plugins] The rest of an installation can't be cleared: ${messageOf(failure)}`);
  }
}

const deleteFolder = (path: string): void => rmSync(path, { recursive: true, force: true });
