// Makes core/ovprofile.dat, from which the client fills a new profile: the first version of the profile database, the
// client's picture and its sounds. `npm run build` calls it, and it does nothing while the file is newer than what makes it.
import { mkdtempSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { fileURLToPath } from "node:url";
import AdmZip from "adm-zip";
import { sounds } from "./sounds.ts";

const core = fileURLToPath(new URL("../core/", import.meta.url));
const template = join(core, "ovprofile.dat");
const changed = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
const makers = [import.meta.filename, join(import.meta.dirname, "sounds.ts")];
if (makers.some((maker) => changed(maker) > changed(template))) {
  const archive = new AdmZip();
  archive.addFile("db/main.db", firstDatabase());
  archive.addFile("images/256x256.png", readFileSync(join(core, "client/modules/images/256x256.png")));
  for (const [name, bytes] of sounds()) archive.addFile(`sounds/${name}`, bytes);
  const part = `${template}.${process.pid}.tmp`;
  writeFileSync(part, archive.toBuffer());
  renameSync(part, template);
  console.log("core/ovprofile.dat: the template of new profiles");
}

/** Version 1. The client brings it to its own version at the first start (core/service/dbSteps.ts). */
function firstDatabase(): Buffer {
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
