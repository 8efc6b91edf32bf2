import { type FileHandle, open } from "node:fs/promises";
import { join } from "node:path";
import { ovPluginMsg } from "../../client/modules/cmd/pluginMsg.ts";
import type { PluginDiagnosticsReport } from "../../client/modules/cmd/pluginRecords.ts";
import { info, logLevel, messageOf } from "../quorlConsole.ts";
import { manifestOf } from "./managerRow.ts";
import type { PluginHost } from "./PluginHost.ts";

const maxLogBytes = 65_536;
const dataMark = "@data/";

/** Collects a report about a plugin's state. It is also written to the log. */
export async function collectDiagnostics(host: PluginHost, id: string): Promise<PluginDiagnosticsReport> {
  const { registry, health, paths, processes } = host;
  const manifest = manifestOf(host, id);
  const { level = "", logPath } = manifest?.diagnostics ?? {};
  const asksPlugin = manifest?.kind === "ui+bg" && (level === "debug" || level === "trace");
  // `readManifest` has checked that the path stays inside the data folder.
  const pluginLog = logPath ? await endOfFile(join(paths.pluginData(id), logPath.slice(dataMark.length))) : null;
  const collect = asksPlugin
    ? await processes.request(id, ovPluginMsg.std.diagnostics).catch((failure) => ({ error: messageOf(failure) }))
    : null;
  const report = {
    id,
    version: manifest?.version ?? registry.get(id)?.version ?? null,
    health: health.get(id) ?? null,
    // Read last, to include what the plugin writes while it collects its own report.
    bgOutput: processes.outputOf(id),
    pluginLog,
    collect,
  };
  info(`[plugin:${id}] diagnostics collected`);
  info(() => `[plugin:${id}] diagnostics report ${JSON.stringify(report)}`, logLevel.L_Extended);
  return report;
}

async function endOfFile(path: string): Promise<string | null> {
  let file: FileHandle | undefined;
  try {
    file = await open(path);
    const { size } = await file.stat();
    const length = Math.min(size, maxLogBytes);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length);
    return buffer.toString("utf8", 0, bytesRead);
  } catch {
    return null;
  } finally {
    await file?.close();
  }
}
