import { info, logLevel, messageOf, warn } from "../quorlConsole.ts";
import { isObject } from "../text.ts";
import { readJson, replaceJson } from "./jsonFile.ts";

export interface PluginRegistryEntry {
  enabled: boolean;
  /** Keeps the plugin's process running while it is idle. */
  keepAlive: boolean;
  /** Whether the plugin receives the displayed messages. */
  messageStream?: boolean;
  version?: string;
  /** "sha256:" and the hash of the installed package. */
  checksum?: string;
  installedAt?: number;
}

interface RegistryFile {
  plugins: Record<string, PluginRegistryEntry>;
  [other: string]: unknown;
}

/** The installed plugins and their settings. Every change is written to disk before it takes effect. */
export class PluginRegistry {
  readonly #path: string;
  #file: RegistryFile;

  /** Throws if the file is damaged, and leaves it unchanged: it may be the only record of the installed plugins. */
  constructor(path: string) {
    this.#path = path;
    try {
      this.#file = checked(readJson(path));
    } catch (failure) {
      warn(`[plugins] registry parse failed: ${messageOf(failure)}`);
      throw new Error(`invalid plugin registry: ${messageOf(failure)}`, { cause: failure });
    }
    info(`[plugins] registry loaded: ${this.list().length} plugin(s)`, logLevel.L_Extended);
  }

  get(id: string): PluginRegistryEntry | undefined {
    return Object.hasOwn(this.#file.plugins, id) ? this.#file.plugins[id] : undefined;
  }

  list(): ({ id: string } & PluginRegistryEntry)[] {
    return Object.entries(this.#file.plugins).map(([id, entry]) => ({ id, ...entry }));
  }

  /** Adds a plugin as disabled, or changes the given members of an existing one. */
  upsert(id: string, patch: Partial<PluginRegistryEntry>): void {
    const entry = { enabled: false, keepAlive: false, ...this.get(id), ...patch };
    this.#save({ ...this.#file.plugins, [id]: entry });
  }

  remove(id: string): void {
    const { [id]: _, ...others } = this.#file.plugins;
    this.#save(others);
  }

  #save(plugins: RegistryFile["plugins"]): void {
    const file = { ...this.#file, plugins };
    replaceJson(this.#path, file);
    this.#file = file;
  }
}

function checked(file: unknown): RegistryFile {
  if (file === undefined) return { plugins: {} };
  const { plugins = {}, ...others } = isObject(file) ? file : { plugins: null };
  if (!isObject(plugins) || !Object.values(plugins).every(isObject)) throw new Error("it holds no list of plugins");
  return { ...others, plugins: plugins as object as RegistryFile["plugins"] };
}
