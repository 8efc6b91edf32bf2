// Creates core/ovprofile.dat, the template of new profiles, with the first version of the database, the client's icon
// and its sounds. Called by `npm run build`. Does nothing if the file is newer than its sources.
import { mkdtempSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { fileURLToPath } from "node:url";
import AdmZip from "adm-zip";
import { sounds } from "./sounds.ts";

const core = fileURLToPath(new URL("../core/", import.meta.url));
const template = join(core, "ovprofile.dat");
const modifiedAt = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
const sources = [import.meta.filename, join(import.meta.dirname, "sounds.ts")];
if (sources.some((source) => modifiedAt(source) > modifiedAt(template))) {
  const archive = new AdmZip();
  archive.addFile("db/main.db", createDatabase());
  archive.addFile("images/256x256.png", readFileSync(join(core, "client/modules/images/256x256.png")));
  for (const [name, bytes] of sounds()) archive.addFile(`sounds/${name}`, bytes);
  const temporary = `${template}.${process.pid}.tmp`;
  writeFileSync(temporary, archive.toBuffer());
  renameSync(temporary, template);
  console.log("core/ovprofile.dat: the template of new profiles");
}

/** Creates version 1 of the database. The client migrates it at the first start (core/service/dbSteps.ts). */
function createDatabase(): Buffer {
  const folder = mkdtempSync(join(tmpdir(), "orvane-"));
  try {
    const database = new DatabaseSync(join(folder, "main.db"));
    database.exec(`
      CREATE TABLE system (verdb INTEGER NOT NULL, dtstart DATETIME, statcrc32 INTEGER DEFAULT 0, pwd VARCHAR,
        autoconnect BOOLEAN, srvpwd VARCHAR, uin VARCHAR, mydata VARCHAR);
      INSERT INTO system (verdb, pwd, autoconnect, srvpwd, mydata) VALUES (1, '', 0, '', '{}');
      CREATE TABLE ovservers (IP VARCHAR, port INTEGER, name VARCHAR, description VARCHAR, pwd VARCHAR,
        alternate_ip VARCHAR, alternate_port INTEGER)`);
    database.close();
    return readFileSync(join(folder, "main.db"));
  } finally {
    rmSync(folder, { recursive: true });
  }
}
