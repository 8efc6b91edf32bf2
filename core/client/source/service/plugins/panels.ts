import type { PluginManifest, PluginSlotRecord } from "../../../modules/cmd/pluginRecords.ts";
import { name as brief } from "../../../modules/ovtools/other/fields.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { FloatingWindow } from "../../ui/floatingWindow.ts";
import type { ActivePlugin } from "./activePlugin.ts";
import type { PluginClient } from "./client.ts";
import { askPluginHost, debug } from "./hostChannel.ts";
import { errorOf } from "./moduleLoader.ts";
import { createContext } from "./uiContext.ts";

/** What the script of a screen exports. */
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
const leastSize = { width: 320, height: 120 };
const largestPart = 0.9;

/** The plugins' screens, each in a window of its own beside the page. */
export class PluginPanels {
  readonly #client: PluginClient;
  readonly #open = new Map<string, OpenPanel>();

  constructor(client: PluginClient) {
    this.#client = client;
  }

  /** Opens a screen that the plugin's manifest names, unless it is open. */
  async open(pluginId: string, name: string, byUser: boolean): Promise<void> {
    const plugin = this.#client.active.get(pluginId);
    if (!plugin) throw new Error(`plugin is not active: ${pluginId}`);
    const slot = slotOf(plugin.manifest, name);
    if (!slot) throw new Error("slot entry is not declared");
    const id = panelId(pluginId, name);
    if (this.#open.has(id)) return;
    const script = (await plugin.modules.load(slot.file)) as ScreenScript;
    // It may have been opened, or the plugin switched off, while the script was on its way.
    if (this.#open.has(id) || plugin.leaving.signal.aborted) return;
    if (typeof script.mount !== "function") {
      console.error(`[plugin:${pluginId}] UI entry must export mount(): ${slot.file}`);
      throw new Error("UI entry must export mount()");
    }
    const window = new FloatingWindow({
      id,
      title: titleOf(plugin, name),
      width: sizeWithin(slot.width ?? defaultSize.width, leastSize.width, innerWidth),
      height: sizeWithin(slot.height ?? defaultSize.height, leastSize.height, innerHeight),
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

  /** Closes a screen, if it is open. The window goes at once, however long the plugin clears up, and even when it fails. */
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

/** The screen of this name, as the manifest describes it. */
export function slotOf({ entry }: PluginManifest, name: string): PluginSlotRecord | undefined {
  const slot = name === "settings" ? entry.settings : Object.hasOwn(entry.panels ?? {}, name) && entry.panels?.[name];
  return typeof slot === "string" ? { file: slot } : slot || undefined;
}

function titleOf({ manifest }: ActivePlugin, name: string): string {
  const title = brief(manifest.name);
  return name === "settings" ? `${title}: ${ovService.Lang(15)}` : title;
}

/** Small pages have small windows, whatever the plugin asks for. */
function sizeWithin(wanted: number, least: number, page: number): number {
  const most = Math.round(page * largestPart);
  return Math.max(Math.min(least, most), Math.min(most, wanted));
}
