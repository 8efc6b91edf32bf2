// npm run pack -- FOLDER [FILE]
// Packs a plugin for the client's plugin manager, as NAME-VERSION.zip in the current folder or as the given file. Fails
// if the client would refuse the manifest.
import { readdirSync } from "node:fs";
import { basename, resolve } from "node:path";
import AdmZip from "adm-zip";
import { readManifest } from "../core/service/plugins/manifest.ts";

export function packPlugin(folder: string, file?: string): string {
  const { id, version } = readManifest(folder);
  const path = resolve(file ?? `${id}-${version}.zip`);
  const archive = new AdmZip();
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const source = resolve(folder, entry.name);
    const isPackage = entry.name.startsWith(`${id}-`) && /^\d.*\.zip$/.test(entry.name.slice(id.length + 1));
    // Skips earlier packages and hidden files, such as those of version control.
    if (entry.name.startsWith(".") || isPackage || source === path) continue;
    if (entry.isDirectory()) archive.addLocalFolder(source, entry.name);
    else archive.addLocalFile(source);
  }
  archive.writeZip(path);
  return path;
}

if (process.argv[1] === import.meta.filename) {
  const [folder, file] = process.argv.slice(2);
  try {
    if (!folder) throw new Error("usage: npm run pack -- FOLDER [FILE]");
    // npm runs scripts in the project's folder. INIT_CWD is the folder from which it was called.
    process.chdir(process.env.INIT_CWD ?? ".");
    console.log(basename(packPlugin(folder, file)));
  } catch (failure) {
    console.error((failure as Error).message);
    process.exitCode = 1;
  }
}
