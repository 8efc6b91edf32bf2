import { homedir, tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

const root = dirname(fileURLToPath(import.meta.url)).replace(/[\\/]shell$/, "");
const home = homedir();
const configuration = {
  win32: process.env.APPDATA ?? join(home, "AppData/Roaming"),
  darwin: join(home, "Library/Application Support"),
}[process.platform as string];

/** The folders that `app.getPath` names. The profile folder is called after the folder of "exe". */
export const paths: Record<string, string> = {
  home,
  appData: configuration ?? (process.env.XDG_CONFIG_HOME || join(home, ".config")),
  temp: tmpdir(),
  exe: join(root, "Orvane", "orvane"),
  desktop: join(home, "Desktop"),
  documents: join(home, "Documents"),
  downloads: join(home, "Downloads"),
  music: join(home, "Music"),
  pictures: join(home, "Pictures"),
  videos: join(home, "Videos"),
};
paths.userData = join(paths.appData ?? home, "Orvane");

export const applicationFolder = root;
