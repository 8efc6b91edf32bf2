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
  /** The path of the profile's database, which is that of the template until `start`. */
  database: string;
  /** Opens and migrates the database, like each start of the client. */
  start(): void;
  remove(): void;
}

/** Creates a profile like the first start does, in a home folder of its own. */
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
