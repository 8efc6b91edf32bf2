import { html } from "lit";
import type { ContributionState, PluginCalls, WindowServedCalls } from "../../../modules/cmd/pluginMsg.ts";
import { ovConst } from "../ovConst.ts";
import type { PluginClient } from "./client.ts";
import { askPluginHost, tellPluginHost } from "./hostChannel.ts";
import type { OpenPanel } from "./panels.ts";
import { windowCalls } from "./windowCalls.ts";

interface FooterAction {
  label: string;
  primary?: boolean;
  disabled?: boolean;
  onClick?: () => void;
}

interface Footer {
  actions?: FooterAction[];
  status?: string;
}

/** Creates the API object that a plugin's screen receives. */
export function createContext(client: PluginClient, panel: OpenPanel) {
  const { plugin, name, window } = panel;
  const { id } = plugin;
  const ask = <T extends keyof PluginCalls>(type: T, payload: PluginCalls[T]["payload"]) =>
    askPluginHost(type, payload, id);
  /** Calls that the window handles itself, without the host. */
  const call = <T extends keyof WindowServedCalls>(type: T, payload: WindowServedCalls[T]["payload"]) =>
    windowCalls[type](client, id, payload, true);

  let actions: FooterAction[] = [];
  let status = "";
  function setFooter(footer: Footer = {}): void {
    if (!client.panels.isOpen(panel)) return;
    actions = footer.actions ?? actions;
    status = footer.status ?? status;
    window.setFooter(
      html`<span class="ov-cut ov-space" role="status">${status}</span>${actions.map(
        ({ label, primary, disabled, onClick }) =>
          html`<vaadin-button theme=${primary ? "primary" : ""} ?disabled=${disabled} @click=${() => onClick?.()}>
          ${label}
        </vaadin-button>`,
      )}`,
    );
  }

  return {
    pluginId: id,
    /** The language of the window: "en", "ru" or "uk". */
    lang: ovConst.Lang,
    config: null,
    host: {
      composer: {
        /** Inserts a text into the message that the user is writing. */
        insert: async (text: string, opts: { dialogId?: string } = {}) => call("composer.insert", { text, opts }),
      },
      notify: (level: string, text: string) => void call("notify", { level, text }),
      alert: async (text: string, options: { ok?: string } = {}) => call("alert", { text, ...options }),
      storage: {
        get: (key: string) => ask("storage.get", { key }),
        set: (key: string, value: unknown) => ask("storage.set", { key, value }),
      },
      context: {
        get: () => client.context(),
        ensureFile: async (fileRef: unknown) => call("context.ensureFile", { fileRef }),
      },
      download: {
        url: (url: string, options: { dest: string; onProgress?: (progress: unknown) => void }) =>
          client.downloads.start(id, "download.url", { url, dest: options.dest }, options.onProgress),
        serverFile: (fileRef: unknown) => client.downloads.start(id, "download.serverFile", { fileRef }).result,
      },
      client: { reload: async () => call("client.reload", {}) },
      panel: {
        open: (slot: string) => client.panels.open(id, slot, true),
        close: (slot: string) => client.panels.close(id, slot),
      },
      contribution: {
        setState: (item: string, state: ContributionState = {}) => client.contributions.setState(id, item, state),
      },
      fs: {
        tempPath: () => ask("fs.tempPath", {}),
        dataPath: () => ask("fs.dataPath", {}),
      },
    },
    /** Messages to and from the plugin's background process. */
    bus: {
      send: (type: string, payload?: unknown) => tellPluginHost({ pluginId: id, src: "ui", dst: "bg", type, payload }),
      on: (type: string, listener: (payload: unknown) => void) => plugin.on(type, listener),
    },
    slot: { name, setFooter, close: () => client.panels.close(id, name) },
  };
}
