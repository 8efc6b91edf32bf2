// node scripts/addPlugin.ts FOLDER...
// Installs plugins from their folders into the profile of the current user (HOME), and enables them.
import { rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { profileFolder } from "../core/service/Profile.ts";
import { PluginHost } from "../core/service/plugins/PluginHost.ts";
import { jPackage } from "../core/service/records.ts";
import { paths } from "../shell/paths.ts";
import { packPlugin } from "./packPlugin.ts";

const host = new PluginHost({
  profileRoot: profileFolder(paths.exe),
  hostVersion: `${jPackage.version}.${jPackage.buildNumber}`,
  toRender() {},
  showOpenDialog: async () => ({ filePaths: [] }),
  processFactory() {
    throw new Error("No plugin runs here");
  },
});
for (const folder of process.argv.slice(2)) {
  const file = packPlugin(folder, join(tmpdir(), `orvane-plugin-${process.pid}.zip`));
  const { id } = await host.packages.install(file);
  host.registry.upsert(id, { enabled: true });
  rmSync(file);
}
