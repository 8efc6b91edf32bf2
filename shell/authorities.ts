import { hash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { record } from "./testHooks.ts";

/** Where the administrators of Linux computers put their own authorities. On other systems the browser knows them. */
const systemFolders = [
  "/usr/local/share/ca-certificates",
  "/etc/pki/ca-trust/source/anchors",
  "/etc/pki/trust/anchors",
  "/etc/ca-certificates/trust-source/anchors",
];

/** How the browser writes down that somebody is trusted as an authority. */
const trusted = Buffer.from([0x0a, 2, 8, 3]);

/**
 * Has a browser that is about to start trust the authorities that the client trusts: that of the profile's "ca.pem", and
 * the system's own. They go where the browser keeps those that its user has added, and it checks every server itself.
 */
export function trustAuthorities(dataFolder: string): void {
  const store = join(dataFolder, "Default/ServerCertificate");
  try {
    const certificates = readAuthorities(join(dataFolder, "../ca.pem"));
    if (!certificates.size && !existsSync(store)) return;
    mkdirSync(join(dataFolder, "Default"), { recursive: true });
    using database = new DatabaseSync(store);
    const columns = "sha256hash_hex TEXT PRIMARY KEY, der_cert BLOB NOT NULL, trust_settings BLOB NOT NULL";
    // Each step by itself would wait for the disk.
    database.exec(`BEGIN; CREATE TABLE IF NOT EXISTS certificates(${columns})`);
    const forget = database.prepare("DELETE FROM certificates WHERE sha256hash_hex = ?");
    for (const { hash } of database.prepare("SELECT sha256hash_hex AS hash FROM certificates").all())
      if (!certificates.delete(String(hash))) forget.run(String(hash));
    const add = database.prepare("INSERT INTO certificates VALUES (?, ?, ?)");
    for (const [hash, content] of certificates) add.run(hash, content, trusted);
    database.exec("COMMIT");
  } catch (fault) {
    // Without them the browser still shows all that doesn't come from a secured server.
    record("authorities refused", String(fault));
  }
}

/** The certificates by their hashes. */
function readAuthorities(ownFile: string): Map<string, Buffer> {
  const folders = process.platform === "linux" ? systemFolders.filter((folder) => existsSync(folder)) : [];
  const files = folders.flatMap((folder) =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => !entry.isDirectory())
      .map(({ parentPath, name }) => join(parentPath, name)),
  );
  if (existsSync(ownFile)) files.push(ownFile);
  return new Map(files.flatMap(certificatesIn));
}

/**
 * As text, which can hold several, or the plain one. The browser passes over what is no certificate, and checks the
 * others: to do that here would cost every start.
 */
function certificatesIn(path: string): [hash: string, content: Buffer][] {
  try {
    const file = readFileSync(path);
    const texts = file.toString("latin1").match(/(?<=-----BEGIN CERTIFICATE-----).+?(?=-----END)/gs);
    const contents = texts?.map((text) => Buffer.from(text, "base64")) ?? [file];
    return contents.map((content) => [hash("sha256", content), content]);
  } catch (fault) {
    record("authority refused", path, String(fault));
    return [];
  }
}
