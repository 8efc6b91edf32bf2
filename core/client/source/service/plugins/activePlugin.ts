import type { PluginActivation, PluginManifest } from "../../../modules/cmd/pluginRecords.ts";
import { askPluginHost } from "./hostChannel.ts";
import { ModuleLoader } from "./moduleLoader.ts";

type Listener = (payload: unknown) => void;

/** A plugin that is active in the window. */
export class ActivePlugin {
  readonly id: string;
  readonly manifest: PluginManifest;
  readonly modules: ModuleLoader;
  /** Aborted when the plugin is deactivated. Everything that it has added to the window is removed then. */
  readonly leaving = new AbortController();
  readonly #listeners = new Map<string, Listener[]>();

  constructor({ id, manifest }: PluginActivation) {
    this.id = id;
    this.manifest = manifest;
    this.modules = new ModuleLoader(id, (path) => askPluginHost("module.read", { path }, id));
  }

  /** Listens for a type of message, and returns a function that stops it. Closing a screen doesn't stop it. */
  on(type: string, listener: Listener): () => void {
    this.#listeners.set(type, [...(this.#listeners.get(type) ?? []), listener]);
    return () => {
      const others = this.#listeners.get(type) ?? [];
      this.#listeners.set(
        type,
        others.filter((other) => other !== listener),
      );
    };
  }

  /** Calls the listeners of the plugin's screens. */
  tell(type: string, payload: unknown): void {
    for (const listener of this.#listeners.get(type) ?? []) {
      try {
        listener(payload);
      } catch (failure) {
        console.error(`[plugin:${this.id}] ${type}: ${(failure as Error).stack}`);
      }
    }
  }
}
