import { type ManagerCalls, ovPluginMsg, type Unchecked } from "../../client/modules/cmd/pluginMsg.ts";
import type { PluginHealth, PluginManagerRow } from "../../client/modules/cmd/pluginRecords.ts";
import { info, messageOf } from "../quorlConsole.ts";
import { collectDiagnostics } from "./diagnostics.ts";
import { managerRow } from "./managerRow.ts";
import type { PluginHost } from "./PluginHost.ts";

type Handlers = {
  [Type in keyof ManagerCalls]: (
    host: PluginHost,
    payload: Unchecked<ManagerCalls[Type]["payload"]>,
  ) => ManagerCalls[Type]["answer"] | Promise<ManagerCalls[Type]["answer"]>;
};

/** Requests of the plugin manager in the window. */
export const managerCalls: Handlers = {
  "manager.list": listPlugins,
  "manager.pickAndInstall": pickAndInstall,
  "manager.remove": async ({ packages, health }, { id }) => {
    await packages.remove(String(id));
    health.forget(String(id));
  },
  "manager.enable": async (host, { id, enabled, lang }) => {
    await host.packages.runExclusive(() => host.activator.setEnabled(String(id), Boolean(enabled), lang));
    return managerRow(host, String(id));
  },
  "manager.keepAlive": (host, { id, keepAlive }) => {
    host.activator.setKeepAlive(String(id), Boolean(keepAlive));
    return managerRow(host, String(id));
  },
  "manager.check": (host, { id }) => checkHealth(host, String(id)),
  "manager.activateEnabled": (host, { lang }) => {
    host.activator.activateEnabled(lang);
    return listPlugins(host);
  },
  "manager.collect": (host, { id }) => collectDiagnostics(host, String(id)),
  "manager.reportHealth": ({ health }, { id, ...changes }) => health.set(String(id), changes),
};

function listPlugins(host: PluginHost): PluginManagerRow[] {
  return host.registry.list().map(({ id }) => managerRow(host, id));
}

async function pickAndInstall(host: PluginHost): Promise<PluginManagerRow | null> {
  const { filePaths } = await host.options.showOpenDialog({
    properties: ["openFile"],
    filters: [{ name: "Plugin package", extensions: ["zip"] }],
  });
  if (!filePaths[0]) return null;
  const { id } = await host.packages.install(filePaths[0]);
  if (host.registry.get(id)?.enabled) host.activator.activate(id);
  return managerRow(host, id);
}

/**
 * Asks the plugin to report its health, which arrives as a separate message. Returns a health only if the plugin can't
 * run or doesn't respond.
 */
async function checkHealth(host: PluginHost, id: string): Promise<PluginHealth | undefined> {
  const { health, processes } = host;
  info(`[plugin:${id}] manual health check`);
  if (!host.requireRunnable(id)) return health.get(id);
  processes.resetFailures(id);
  try {
    processes.send(id, { type: ovPluginMsg.std.healthCheck, payload: {} });
  } catch (failure) {
    return health.set(id, { state: "error", lastError: messageOf(failure) });
  }
  return (await processes.killIfUnresponsive(id)) ? health.get(id) : undefined;
}
