import type { BrowserWindow } from "electron";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import type { PluginEnvelope } from "../../client/modules/cmd/pluginMsg.ts";
import { getProfilePath } from "../Profile.ts";
import type { PluginHost } from "../plugins/PluginHost.ts";
import { messageOf } from "../quorlConsole.ts";
import { jPackage } from "../records.ts";
import type { SendToPage } from "./handlers.ts";
import type { Shell } from "./program.ts";

const stopTimeoutMs = 2000;

/** Connects the window to the plugin host. */
export interface Plugins {
  /** Handles a message from the window. */
  receive(envelope: PluginEnvelope): Promise<void>;
  stop(): Promise<void>;
}

/**
 * Loads the plugin host with the first message from the window, to keep the start fast. If the list of plugins is
 * damaged, only requests to plugins fail.
 */
export function createPlugins({ dialog, utilityProcess }: Shell, window: BrowserWindow, send: SendToPage): Plugins {
  const toRender = (envelope: PluginEnvelope): void => send(CMD.ec_plugin_msg, envelope);
  let loaded: Promise<PluginHost> | undefined;
  const load = async (): Promise<PluginHost> => {
    const host = await import("../plugins/PluginHost.ts");
    return new host.PluginHost({
      profileRoot: getProfilePath(),
      toRender,
      hostVersion: `${jPackage.version}.${jPackage.buildNumber}`,
      showOpenDialog: (options) => dialog.showOpenDialog(window, options),
      processFactory: utilityProcess.fork,
    });
  };
  const host = (): Promise<PluginHost> => {
    loaded ??= load().catch((failure) => {
      // Retries with the next message, because the file may have been repaired.
      loaded = undefined;
      throw failure;
    });
    return loaded;
  };

  return {
    async receive(envelope) {
      try {
        (await host()).onRenderMessage(envelope);
      } catch (failure) {
        const { pluginId = "", reqId } = envelope;
        if (reqId === undefined) return;
        toRender({ type: "ack", pluginId, src: "host", dst: "ui", reqId, payload: null, error: messageOf(failure) });
      }
    },
    async stop() {
      await (await loaded)?.shutdownAll(stopTimeoutMs);
    },
  };
}
