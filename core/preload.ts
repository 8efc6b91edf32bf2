import { contextBridge, ipcRenderer, webFrame, webUtils } from "electron";
import type { HostBridge, HostToPage } from "./client/modules/cmd/bridge.ts";

const bridge: HostBridge = {
  send: (channel, message) => ipcRenderer.send(channel, message),
  on: (channel, listener) => {
    ipcRenderer.on(channel, (_event, message: HostToPage[typeof channel]) => listener(message));
  },
  invoke: (question, ...args) => ipcRenderer.invoke(question, ...args),
  pathForFile: async (file) => webUtils.getPathForFile(file as File),
  fixZoom: () => {
    webFrame.setZoomFactor(1);
    webFrame.setVisualZoomLevelLimits(1, 1);
  },
};

contextBridge.exposeInMainWorld("orvaneHost", bridge);
