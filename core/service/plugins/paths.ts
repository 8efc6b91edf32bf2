import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** The plugin system's files in the profile. */
export class PluginPaths {
  /** Contains a folder for each installed plugin, with its manifest at the top. */
  readonly codeRoot: string;
  /** Contains a folder for each plugin's own data. */
  readonly dataRoot: string;
  /** For installations in progress. */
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
    // Without it, a package.json in a parent folder could make Node.js load the plugins' scripts as ES modules.
    writeFileSync(join(this.codeRoot, "package.json"), '{ "type": "commonjs" }');
  }

  pluginCode = (id: string): string => join(this.codeRoot, id);
  pluginData = (id: string): string => join(this.dataRoot, id);
}
