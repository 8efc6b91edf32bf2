import type { PluginManifest, PluginSlotRecord } from "../../../modules/cmd/pluginRecords.ts";
import { name as brief } from "../../../modules/ovtools/other/fields.ts";
import { FloatingWindow } from "../../ui/floatingWindow.ts";
import { text } from "../../ui/texts.ts";
import type { ActivePlugin } from "./activePlugin.ts";
import type { PluginClient } from "./client.ts";
import { askPluginHost, debug } from "./hostChannel.ts";
import { errorOf } from "./moduleLoader.ts";
import { createContext } from "./uiContext.ts";

/** The exports of a screen's script. */
interface ScreenScript {
  mount?(node: HTMLElement, context: ReturnType<typeof createContext>): unknown;
  unmount?(): unknown;
}

export interface OpenPanel {
  plugin: ActivePlugin;
  name: string;
  script: ScreenScript;
  window: FloatingWindow;
}

const defaultSize = { width: 520, height: 440 };
const minSize = { width: 320, height: 120 };
const maxPageShare = 0.9;

/** The screens of plugins, each in a floating window. */
export class PluginPanels {
  readonly #client: PluginClient;
  readonly #open = new Map<string, OpenPanel>();

  constructor(client: PluginClient) {
    this.#client = client;
  }

  /** Opens a screen that the plugin's manifest declares. Does nothing if it is already open. */
  async open(pluginId: string, name: string, byUser: boolean): Promise<void> {
    const plugin = this.#client.active.get(pluginId);
    if (!plugin) throw new Error(`plugin is not active: ${pluginId}`);
    const slot = slotOf(plugin.manifest, name);
    if (!slot) throw new Error("slot entry is not declared");
    const id = panelId(pluginId, name);
    if (this.#open.has(id)) return;
    const script = (await plugin.modules.load(slot.file)) as ScreenScript;
    // Meanwhile the screen may have been opened, or the plugin deactivated.
    if (this.#open.has(id) || plugin.leaving.signal.aborted) return;
    if (typeof script.mount !== "function") {
      console.error(`[plugin:${pluginId}] UI entry must export mount(): ${slot.file}`);
      throw new Error("UI entry must export mount()");
    }
    const window = new FloatingWindow({
      id,
      title: titleOf(plugin, name),
      width: sizeWithin(slot.width ?? defaultSize.width, minSize.width, innerWidth),
      height: sizeWithin(slot.height ?? defaultSize.height, minSize.height, innerHeight),
      leave: () => void this.close(pluginId, name).catch(() => {}),
    });
    const node = document.createElement("div");
    node.className = "ov-plugin-slot";
    window.body.classList.toggle("ov-plugin-scroll", slot.layout === "scroll");
    window.body.append(node);
    const panel: OpenPanel = { plugin, name, script, window };
    this.#open.set(id, panel);
    debug(`[plugin:${pluginId}] panel open ${name}`);
    window.show(byUser);
    try {
      await script.mount(node, createContext(this.#client, panel));
    } catch (failure) {
      throw errorOf(failure);
    }
  }

  /** Closes a screen if it is open. The window disappears at once, even if the plugin's cleanup takes long or fails. */
  async close(pluginId: string, name: string): Promise<void> {
    const id = panelId(pluginId, name);
    const panel = this.#open.get(id);
    if (!panel) return;
    this.#open.delete(id);
    debug(`[plugin:${pluginId}] panel close ${name}`);
    const cleared = (async () => panel.script.unmount?.())();
    panel.window.close();
    try {
      await cleared;
    } catch (thrown) {
      const failure = errorOf(thrown);
      const reason = failure.message;
      console.warn(`[plugin:${pluginId}] unmount failed: ${reason}`);
      askPluginHost("manager.reportHealth", { id: pluginId, state: "error", reason }).catch(() => {});
      throw failure;
    }
  }

  async closeAll(plugin: ActivePlugin): Promise<void> {
    const own = [...this.#open.values()].filter((panel) => panel.plugin === plugin);
    await Promise.allSettled(own.map(({ name }) => this.close(plugin.id, name)));
  }

  isOpen = ({ plugin, name }: OpenPanel): boolean => this.#open.has(panelId(plugin.id, name));
}

const panelId = (pluginId: string, name: string): string => `pluginSlot-${pluginId}-${name}`;

/** Returns the manifest's description of a screen. */
export function slotOf({ entry }: PluginManifest, name: string): PluginSlotRecord | undefined {
  const slot = name === "settings" ? entry.settings : Object.hasOwn(entry.panels ?? {}, name) && entry.panels?.[name];
  return typeof slot === "string" ? { file: slot } : slot || undefined;
}

function titleOf({ manifest }: ActivePlugin, name: string): string {
  const title = brief(manifest.name);
  return name === "settings" ? `${title}: ${text("settings.title")}` : title;
}

/** Limits a window to 90 % of the page, also if the plugin requests a larger one. */
function sizeWithin(wanted: number, min: number, page: number): number {
  const max = Math.round(page * maxPageShare);
  return Math.max(Math.min(min, max), Math.min(max, wanted));
}
