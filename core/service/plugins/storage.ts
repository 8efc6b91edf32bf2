import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { isObject } from "../text.ts";
import { readJson, replaceJson } from "./jsonFile.ts";
import type { PluginPaths } from "./paths.ts";

/** The values that each plugin keeps, and its folders. */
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

  /** A folder for files that the plugin needs for a while. */
  tempPath(id: string): string {
    const folder = join(this.#paths.pluginData(id), "tmp");
    mkdirSync(folder, { recursive: true });
    return folder;
  }

  /** Fails when the file is damaged, so that nothing replaces it. */
  #read(id: string): Record<string, unknown> {
    const values = readJson(this.#configPath(id)) ?? {};
    if (!isObject(values)) throw new Error("the plugin's stored values are damaged");
    return values;
  }

  #configPath = (id: string): string => join(this.#paths.pluginData(id), "config.json");
}
