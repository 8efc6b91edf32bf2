import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { isObject } from "../text.ts";
import { readJson, replaceJson } from "./jsonFile.ts";
import type { PluginPaths } from "./paths.ts";

/** Persists values for each plugin and provides its folders. */
export class PluginStorage {
  readonly #paths: PluginPaths;

  constructor(paths: PluginPaths) {
    this.#paths = paths;
  }

  get(id: string, key: string): unknown {
    const values = this.#read(id);
    return Object.hasOwn(values, key) ? values[key] : undefined;
  }

  set(id: string, key: string, value: unknown): unknown {
    const values = { ...this.#read(id), [key]: value };
    mkdirSync(this.#paths.pluginData(id), { recursive: true });
    replaceJson(this.#configPath(id), values);
    return value;
  }

  /** Returns a folder for the plugin's temporary files. */
  tempPath(id: string): string {
    const folder = join(this.#paths.pluginData(id), "tmp");
    mkdirSync(folder, { recursive: true });
    return folder;
  }

  /** Throws if the file is damaged, so that it isn't overwritten. */
  #read(id: string): Record<string, unknown> {
    const values = readJson(this.#configPath(id)) ?? {};
    if (!isObject(values)) throw new Error("the plugin's stored values are damaged");
    return values;
  }

  #configPath = (id: string): string => join(this.#paths.pluginData(id), "config.json");
}
