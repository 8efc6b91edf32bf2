import { readFileSync } from "node:fs";
import { dirname } from "node:path";
import { fileURLToPath } from "node:url";

/** The default folder for downloads, below the user's home folder. */
export const HOME_DIR = "/Documents/Orvane/";

const programFolder = dirname(dirname(fileURLToPath(import.meta.url))).replaceAll("\\", "/");

export const jPackage: { version: string; buildNumber: number } = JSON.parse(
  readFileSync(`${programFolder}/../package.json`, "utf8"),
);

/**
 * Keys of an installation: one encrypts the remembered passwords in the profile, the other the login codes for the
 * mobile client. An installation can replace the file.
 */
export const keys: { StoredPasswordKey: string; QrPayloadKey: string } = JSON.parse(
  readFileSync(`${programFolder}/keys.json`, "utf8"),
);

/**
 * Facts about the client and the current server. Other modules hold this object, so change its fields and never replace
 * it.
 */
export const OVServer: OVServerRecord = {
  ProtocolVersion: "2.82",
  ClientVersion: jPackage.version,
  MinimumVersion: "2026.3.0",
  sendBufferSize: 10240,
  maxUploadData: 600_000_000,
  Host: "127.0.0.1",
};

export interface OVServerRecord {
  readonly ProtocolVersion: string;
  readonly ClientVersion: string;
  /** The oldest chat server that the client supports. */
  readonly MinimumVersion: string;
  /** The default length of a chunk of local log text, in characters. */
  readonly sendBufferSize: number;
  /** The longest chunk that the page may request. */
  readonly maxUploadData: number;
  readonly Host: string;

  /** Facts about the current server. Undefined until the first connection; each new connection overwrites them. */
  ipNode?: string;
  /**
   * All hosts under which the server can be reached, including `ipNode`, which is in use. Links may contain any of
   * them.
   */
  hosts?: string[];
  PortNode?: number | string;
  HTTPS?: boolean;
  PortFTP?: number | string;
  SID?: string;
  CID?: string | number;
  ServerID?: string;
}

export const OVPathes = {
  Index: programFolder,
  Modules: `${programFolder}/client/modules/`,
  Images: `${programFolder}/client/modules/images/`,
  ProfilNode: "./",
  Uploads: "./uploads/",
  History: "./",
};

/** Sets the paths inside the profile, once the profile is known. */
export function InitOVPathes(profileFolder: string): void {
  OVPathes.ProfilNode = `${profileFolder}/node/`;
  OVPathes.Uploads = `${profileFolder}/node/uploads/`;
  OVPathes.History = `${profileFolder}/logs/`;
}
