import { existsSync, mkdirSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { record } from "./testHooks.ts";

/**
 * Where administrators of Linux computers install certificate authorities. On other systems, the browser finds them
 * itself.
 */
const systemFolders = [
  "/usr/local/share/ca-certificates",
  "/etc/pki/ca-trust/source/anchors",
  "/etc/pki/trust/anchors",
  "/etc/ca-certificates/trust-source/anchors",
];

/** The browser's encoding of "trusted as an authority". */
const trusted = Buffer.from([0x0a, 2, 8, 3]);

/**
 * Makes the browser trust the same authorities as the client: those in the profile's "ca.pem" and in the system's
 * folders. They are written to the browser's store for authorities that a user has added. Must be called before the
 * browser starts.
 */
export function trustAuthorities(dataFolder: string): void {
  const store = join(dataFolder, "Default/ServerCertificate");
  try {
    const certificates = readAuthorities(join(dataFolder, "../ca.pem"));
    if (!certificates.size && !existsSync(store)) return;
    mkdirSync(join(dataFolder, "Default"), { recursive: true });
    using database = new DatabaseSync(store);
    const columns = "sha256hash_hex TEXT PRIMARY KEY, der_cert BLOB NOT NULL, trust_settings BLOB NOT NULL";
    // In one transaction, because otherwise each statement would wait for the disk.
    database.exec(`BEGIN; CREATE TABLE IF NOT EXISTS certificates(${columns})`);
    const forget = database.prepare("DELETE FROM certificates WHERE sha256hash_hex = ?");
    const stored = database.prepare("SELECT sha256hash_hex AS hash, lower(hex(der_cert)) AS content FROM certificates");
    for (const { hash, content } of stored.all()) if (!certificates.delete(String(content))) forget.run(String(hash));
    const add = database.prepare("INSERT INTO certificates VALUES (?, ?, ?)");
    for (const content of certificates) {
      const bytes = Buffer.from(content, "hex");
      // Loaded for new certificates only, because an import would delay every start.
      add.run(process.getBuiltinModule("node:crypto").hash("sha256", bytes), bytes, trusted);
    }
    database.exec("COMMIT");
  } catch (fault) {
    // Without them, the browser still shows everything except pages from servers with such certificates.
    record("authorities refused", String(fault));
  }
}

/** Returns the certificates as hexadecimal text. */
function readAuthorities(ownFile: string): Set<string> {
  const folders = process.platform === "linux" ? systemFolders.filter((folder) => existsSync(folder)) : [];
  const files = folders.flatMap((folder) =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => !entry.isDirectory())
      .map(({ parentPath, name }) => join(parentPath, name)),
  );
  if (existsSync(ownFile)) files.push(ownFile);
  return new Set(files.flatMap(certificatesIn));
}

/**
 * Returns the certificates in a file, which is either binary or text with one or more of them. They aren't checked
 * here, which would slow down every start: the browser does it and ignores invalid ones.
 */
function certificatesIn(path: string): string[] {
  try {
    const file = readFileSync(path);
    const texts = file.toString("latin1").match(/(?<=-----BEGIN CERTIFICATE-----).+?(?=-----END)/gs);
    const contents = texts?.map((text) => Buffer.from(text, "base64")) ?? [file];
    return contents.map((content) => content.toString("hex"));
  } catch (fault) {
    record("authority refused", path, String(fault));
    return [];
  }
}
