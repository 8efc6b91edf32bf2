import { atomic, run } from "./DbWork.ts";
import { type StepPart, updateVersion } from "./dbSteps.ts";
import { extractFile } from "./Profile.ts";
import { log } from "./quorlConsole.ts";

/** The version of the profile's database that this client needs. */
export const versionNeeded = Math.max(...Object.keys(updateVersion).map(Number));

/**
 * Migrates the profile's database to this client's version. Throws if a migration fails. The database then stays at the
 * version before it, and the next start continues there.
 */
export function updateDB(): void {
  const version = run<{ verdb: number }>("SELECT verdb FROM system")[0]?.verdb;
  log(`Current DB version: ${version}`);
  if (!version || version < 1) throw new Error("The profile database does not tell its version");
  if (version > versionNeeded) {
    throw new Error(`DB version can't be higher when client need. VerDB: "${version}" and client: "${versionNeeded}"`);
  }
  for (let next = version + 1; next <= versionNeeded; next++) {
    atomic(() => {
      updateVersion[next]!.forEach(runPart);
      run("UPDATE system SET verdb = ?", [next]);
    });
    log(`Update DB to ver ${next}`);
    if (next === 3) extractFile("images/256x256.png");
  }
  additions.forEach(runPart);
  acceptKnownServers();
}

/**
 * Runs once for each profile: allows updates from the servers on which the user has logged in with an earlier client.
 * Later logins don't count as proof, because any computer on the network can accept a login. SQLite's `user_version`
 * records that this is done: earlier clients refuse a profile with a higher `verdb`.
 */
function acceptKnownServers(): void {
  if (run<{ user_version: number }>("PRAGMA user_version")[0]?.user_version) return;
  atomic(() => {
    run(`INSERT INTO user_storage (srv, uin, name, value)
      SELECT DISTINCT srv, -1, 'acceptsUpdates', 'true' FROM user_storage WHERE srv > 0 AND uin > 0`);
    run("PRAGMA user_version = 1");
  });
}

/** Earlier clients recorded a migration as done even if a part had failed, so each start adds what is missing. */
const additions = Object.values(updateVersion)
  .flat()
  .filter((part) => (typeof part === "string" ? part.includes("IF NOT EXISTS") : "table" in part));

function runPart(part: StepPart): void {
  if (typeof part === "string") run(part);
  else if (Array.isArray(part)) run(part[0], part.slice(1));
  else {
    const name = part.column.split(" ")[0]!;
    const present = run("SELECT 1 FROM pragma_table_info(?) WHERE name = ?", [part.table, name]);
    if (!present.length) run(`ALTER TABLE ${part.table} ADD COLUMN ${part.column}`);
  }
}
