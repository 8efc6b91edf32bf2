/**
 * A plugin's script, wrapped like a CommonJS module: it fills `exports`, and can `require` other files of its plugin.
 */
type Evaluate = (module: { exports: object }, exports: object, require: (name: string) => unknown) => void;

/**
 * Loads the scripts of a plugin's screens. They are cached while the plugin is active; an update creates a new loader,
 * and so loads the new code.
 */
export class ModuleLoader {
  readonly #read: (path: string) => Promise<string>;
  readonly #name: string;
  /** Source texts by path. A missing file is only an error when it is actually required. */
  readonly #texts = new Map<string, string | Error>();
  readonly #modules = new Map<string, { exports: object }>();
  #last: Promise<unknown> = Promise.resolve();

  /** `read` returns the text of a file by its path in the plugin's folder. */
  constructor(name: string, read: (path: string) => Promise<string>) {
    this.#name = name;
    this.#read = read;
  }

  /** Runs the script once, and returns its exports. */
  load(path: string): Promise<object> {
    const file = inPlugin(path);
    const loaded = this.#last.then(async () => {
      await this.#fetch(file);
      return this.#run(file);
    });
    this.#last = loaded.catch(() => {});
    return loaded;
  }

  /**
   * Loads a file and everything that it requires: `require` is synchronous, so all texts must be there before the
   * script runs.
   */
  async #fetch(file: string): Promise<void> {
    if (this.#texts.has(file)) return;
    this.#texts.set(file, "");
    const text = await this.#read(file).catch((failure: Error) => failure);
    this.#texts.set(file, text);
    if (typeof text !== "string" || file.endsWith(".json")) return;
    const required = [...text.matchAll(/\brequire\(\s*(["'])(\.{1,2}\/[^"'\n]+)\1\s*\)/g)];
    await Promise.all(required.map(([, , name = ""]) => this.#fetch(inPlugin(name, file))));
  }

  #run(file: string): object {
    const present = this.#modules.get(file);
    if (present) return present.exports;
    const text = this.#texts.get(file) ?? new Error(`cannot find "${file}"`);
    if (text instanceof Error) throw text;
    if (file.endsWith(".json")) return JSON.parse(text);
    const module = { exports: {} };
    // Registered before it runs, so that two scripts can require each other.
    this.#modules.set(file, module);
    try {
      // The last line gives the script a name in the developer tools.
      const source = `${text}\n//# sourceURL=${this.#name}/${file}`;
      const evaluate = new Function("module", "exports", "require", source) as Evaluate;
      evaluate(module, module.exports, (name) => this.#require(name, file));
    } catch (failure) {
      this.#modules.delete(file);
      throw new Error(`${file}: ${errorOf(failure).message}`, { cause: failure });
    }
    return module.exports;
  }

  #require(name: string, from: string): object {
    if (!/^\.{1,2}\//.test(name)) throw new Error(`a screen can require files of its plugin only, not "${name}"`);
    return this.#run(inPlugin(name, from));
  }
}

/** Plugins may throw values that aren't errors, such as a string. */
export const errorOf = (thrown: unknown): Error => (thrown instanceof Error ? thrown : new Error(String(thrown)));

/**
 * Resolves a path within the plugin's folder, relative to the file `from`. Adds ".js" if there is no extension. Throws
 * if the path leaves the folder.
 */
function inPlugin(path: string, from = ""): string {
  const parts = from.split("/").slice(0, -1);
  for (const part of path.replaceAll("\\", "/").split("/")) {
    if (part === "..") {
      if (!parts.length) throw new Error("UI entry escapes plugin directory");
      parts.pop();
    } else if (part && part !== ".") {
      parts.push(part);
    }
  }
  const file = parts.join("/");
  return /\.\w+$/.test(file) ? file : `${file}.js`;
}
