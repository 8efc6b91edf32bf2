/**
 * The entry point for plugins in the window. It only registers the events; the rest is loaded after the login, so that
 * it doesn't delay the start.
 */
import type { PluginEnvelope } from "../../../modules/cmd/pluginMsg.ts";
import { lazyUnit } from "../../../modules/ovtools/other/lazy.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { OvMessageRender } from "../ovMessageRender/index.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    "pluginClient.envelope"(envelope: PluginEnvelope): void;
    /** The health state of a plugin has changed. */
    "pluginClient.health"(id: string): void;
    /** Opens the settings screen of a plugin. `failed` gets the reason if that isn't possible. */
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
    return new PluginClient(root, renderer).handlers;
  });
}
