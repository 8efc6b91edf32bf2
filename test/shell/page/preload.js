const { contextBridge, ipcRenderer, webUtils } = require("electron");
contextBridge.exposeInMainWorld("host", { ...ipcRenderer, pathOf: (file) => webUtils.getPathForFile(file) });
