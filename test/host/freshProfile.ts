import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DbWork } from "../../core/service/DbWork.ts";
import { updateDB } from "../../core/service/dbUpdate.ts";
import { getProfilePath, testProfile } from "../../core/service/Profile.ts";
import { OVPathes } from "../../core/service/records.ts";
import "../../scripts/profileTemplate.ts";

export interface FreshProfile {
  home: string;
  /** The profile's database, as the template gives it until `start`. */
  database: string;
  /** Opens the database and upgrades it, as each start of the client does. */
  start(): void;
  remove(): void;
}

/** A profile as the first start makes it, in a home folder of its own. */
export function freshProfile(): FreshProfile {
  const home = mkdtempSync(join(tmpdir(), "orvane-profile-"));
  process.env.HOME = home;
  testProfile(OVPathes.Index, "/opt/orvane/client");
  const database = `${getProfilePath()}/db/main.db`;
  DbWork.Init(database);
  return {
    home,
    database,
    start() {
      DbWork.connect();
      updateDB();
    },
    remove() {
      DbWork.close();
      rmSync(home, { recursive: true });
    },
  };
}
