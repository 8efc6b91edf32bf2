/** A script of a plugin, as Node.js has them too: it fills `exports`, and can `require` others of its plugin. */
type Evaluate = (module: { exports: object }, exports: object, require: (name: string) => unknown) => void;

/**
 * Loads the scripts of one plugin's screens. They stay loaded as long as the plugin is active; an update comes with a new
 * loader, and so with the new code.
 */
export class ModuleLoader {
  readonly #read: (path: string) => Promise<string>;
  readonly #name: string;
  /** Texts by path. A script that is missing matters only when it is really required. */
  readonly #texts = new Map<string, string | Error>();
  readonly #modules = new Map<string, { exports: object }>();
  #last: Promise<unknown> = Promise.resolve();

  /** `read` gives the text of a file by its path in the plugin's folder. */
  constructor(name: string, read: (path: string) => Promise<string>) {
    this.#name = name;
    this.#read = read;
  }

  /** What the script exports. */
  load(path: string): Promise<object> {
    const file = inPlugin(path);
    const loaded = this.#last.then(async () => {
      await this.#fetch(file);
      return this.#run(file);
    });
    this.#last = loaded.catch(() => {});
    return loaded;
  }

  /** Scripts are run at once, without waiting, so all that they can ask for has to be there before. */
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
    // It is there before it has run: two scripts may require each other.
    this.#modules.set(file, module);
    try {
      // The last line names the script in the developer tools.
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

/** What a plugin's script has thrown, which may be a plain text. */
export const errorOf = (thrown: unknown): Error => (thrown instanceof Error ? thrown : new Error(String(thrown)));

/** The path in the plugin's folder, seen from another file there; a script can be named without its ending. */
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
