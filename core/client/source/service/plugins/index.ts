/**
 * Plugins in the window. This small part is there from the start; the rest comes after the login, and costs nobody time
 * who is waiting for the window.
 */
import type { PluginEnvelope } from "../../../modules/cmd/pluginMsg.ts";
import { lazyUnit } from "../../../modules/ovtools/other/lazy.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { OvMessageRender } from "../ovMessageRender/index.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    "pluginClient.envelope"(envelope: PluginEnvelope): void;
    /** A plugin does better or worse than before. */
    "pluginClient.health"(id: string): void;
    /** Opens the plugin's settings, or tells why not. */
    "pluginClient.openSettings"(id: string, failed: (reason: string) => void): void;
  }
}

export const pluginEvents = [
  "showChatWrapper",
  "pluginClient.contextDirty",
  "pluginClient.envelope",
  "pluginClient.messageRendered",
  "pluginClient.openSettings",
] as const;

export function ovPluginClient(root: RootScope, renderer: OvMessageRender): void {
  lazyUnit(root, pluginEvents, async () => {
    const { PluginClient } = await import("./client.ts");
    return new PluginClient(root, renderer).hears;
  });
}
