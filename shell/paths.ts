import { homedir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

/**
 * The paths that `app.getPath` returns. The profile is named after the folder of "exe"; the client sets "userData" to a
 * folder in it.
 */
export const paths = {
  exe: fileURLToPath(new URL("../Orvane/orvane", import.meta.url)),
  userData: join(homedir(), ".config/Orvane"),
};
