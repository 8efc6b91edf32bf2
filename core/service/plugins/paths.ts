import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** Where the plugin system keeps its files in the profile. */
export class PluginPaths {
  /** A folder for each installed plugin, with its manifest at the top. */
  readonly codeRoot: string;
  /** A folder for each plugin's own data. */
  readonly dataRoot: string;
  /** Installations under way. */
  readonly installRoot: string;
  readonly registry: string;

  constructor(profileRoot: string) {
    this.codeRoot = join(profileRoot, "plugins");
    this.dataRoot = join(profileRoot, "pluginData");
    this.installRoot = join(profileRoot, ".plugin-install");
    this.registry = join(profileRoot, "plugins.json");
  }

  ensureDirs(): void {
    for (const folder of [this.codeRoot, this.dataRoot, this.installRoot]) mkdirSync(folder, { recursive: true });
    // Somebody may keep a package of modules further up, and Node.js would take the plugins' scripts for some of them.
    writeFileSync(join(this.codeRoot, "package.json"), '{ "type": "commonjs" }');
  }

  pluginCode = (id: string): string => join(this.codeRoot, id);
  pluginData = (id: string): string => join(this.dataRoot, id);
}
