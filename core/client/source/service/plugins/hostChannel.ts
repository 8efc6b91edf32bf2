/** The page's connection to the plugin host. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { type PluginCalls, type PluginEnvelope, requestTimeoutMs } from "../../../modules/cmd/pluginMsg.ts";
import { PluginRequests } from "../../../modules/cmd/pluginRequests.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";

const timeouts: Partial<Record<keyof PluginCalls, number>> = {
  // The user chooses a file first.
  "manager.pickAndInstall": 600_000,
  // The host itself waits up to `requestTimeoutMs` for the plugin, and then returns the report without its part.
  "manager.collect": 2 * requestTimeoutMs,
};
const requests = new PluginRequests();
let count = 0;

export function tellPluginHost(envelope: PluginEnvelope): void {
  tellHost(CMD.ce_plugin_msg, envelope);
}

/** Sends a request to the host, for a plugin or for the window itself. Rejects with the reason if it fails. */
export function askPluginHost<T extends keyof PluginCalls>(
  type: T,
  payload: PluginCalls[T]["payload"],
  pluginId = "",
): Promise<PluginCalls[T]["answer"]> {
  const reqId = `plugin-${newNumber()}`;
  const send = (): void => tellPluginHost({ pluginId, src: "ui", dst: "host", type, payload, reqId });
  const answer = requests.ask(reqId, send, `Plugin request timeout: ${type}`, timeouts[type] ?? requestTimeoutMs);
  return answer as Promise<PluginCalls[T]["answer"]>;
}

/** Resolves the pending request that the message answers. Returns false if there is none. */
export const settleRequest = (envelope: PluginEnvelope): boolean => requests.settle(envelope);

/** Returns a unique number, even across page loads. */
export const newNumber = (): string => `${Date.now()}-${++count}`;

/** Logs a line if `OV_PLUGIN_DEBUG` is set in the developer tools. */
export function debug(line: string): void {
  if ((globalThis as { OV_PLUGIN_DEBUG?: unknown }).OV_PLUGIN_DEBUG) console.log(line);
}
