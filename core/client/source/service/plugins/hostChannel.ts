/** The page's line to the plugin host. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { answerTime, type PluginCalls, type PluginEnvelope } from "../../../modules/cmd/pluginMsg.ts";
import { PluginRequests } from "../../../modules/cmd/pluginRequests.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";

const patience: Partial<Record<keyof PluginCalls, number>> = {
  // The user chooses a file meanwhile.
  "manager.pickAndInstall": 600_000,
  // The host itself waits for the plugin so long, and has the rest of the report all the same.
  "manager.collect": 2 * answerTime,
};
const requests = new PluginRequests();
let count = 0;

export function tellPluginHost(envelope: PluginEnvelope): void {
  tellHost(CMD.ce_plugin_msg, envelope);
}

/** Asks the host, in the name of a plugin or of the window itself. Fails with the text of what went wrong. */
export function askPluginHost<T extends keyof PluginCalls>(
  type: T,
  payload: PluginCalls[T]["payload"],
  pluginId = "",
): Promise<PluginCalls[T]["answer"]> {
  const reqId = `plugin-${newNumber()}`;
  const send = (): void => tellPluginHost({ pluginId, src: "ui", dst: "host", type, payload, reqId });
  const answer = requests.ask(reqId, send, `Plugin request timeout: ${type}`, patience[type] ?? answerTime);
  return answer as Promise<PluginCalls[T]["answer"]>;
}

/** Hands an answer to the request that waits for it. False when none does. */
export const settleRequest = (envelope: PluginEnvelope): boolean => requests.settle(envelope);

/** Never the same twice, also after the page was loaded anew. */
export const newNumber = (): string => `${Date.now()}-${++count}`;

/** Told only to whoever has set `OV_PLUGIN_DEBUG` in the developer tools. */
export function debug(line: string): void {
  if ((globalThis as { OV_PLUGIN_DEBUG?: unknown }).OV_PLUGIN_DEBUG) console.log(line);
}
