import type { HostServedCalls, Unchecked } from "../../client/modules/cmd/pluginMsg.ts";
import { readText } from "./jsonFile.ts";
import { resolveEntry } from "./manifest.ts";
import type { PluginHost } from "./PluginHost.ts";

type HostCalls = {
  [Type in keyof HostServedCalls]: (
    host: PluginHost,
    pluginId: string,
    payload: Unchecked<HostServedCalls[Type]["payload"]>,
  ) => HostServedCalls[Type]["answer"];
};

/** Requests of a plugin's process or panels that the host handles itself. */
export const hostCalls: HostCalls = {
  "context.subscribe": ({ processes }, id) => processes.followContext(id, true),
  "context.unsubscribe": ({ processes }, id) => processes.followContext(id, false),
  "message.subscribe": ({ routing }, id) => routing.setMessageStream(id, true),
  "message.unsubscribe": ({ routing }, id) => routing.setMessageStream(id, false),
  "storage.get": ({ storage }, id, { key }) => storage.get(id, String(key)),
  "storage.set": ({ storage }, id, { key, value }) => storage.set(id, String(key), value),
  "module.read": ({ paths }, id, { path }) => readText(resolveEntry(paths.pluginCode(id), path)),
  "fs.tempPath": ({ storage }, id) => storage.tempPath(id),
  "fs.dataPath": ({ paths }, id) => paths.pluginData(id),
  "download.url": ({ downloads }, id, request) => downloads.url(id, request),
  "download.serverFile": () => {
    throw new Error("download.serverFile requires server contract");
  },
  "download.cancel": ({ downloads }, id, task) => downloads.cancel(id, task.id),
};
