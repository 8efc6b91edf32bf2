import { homedir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

/** What `app.getPath` names. The profile is called after the folder of "exe"; the client puts "userData" into it. */
export const paths = {
  exe: fileURLToPath(new URL("../Orvane/orvane", import.meta.url)),
  userData: join(homedir(), ".config/Orvane"),
};
