import { readFileSync } from "node:fs";
import { dirname } from "node:path";
import { fileURLToPath } from "node:url";

/** Where files are downloaded to, below the user's home folder, until the user chooses another place. */
export const HOME_DIR = "/Documents/Orvane/";

const programFolder = dirname(dirname(fileURLToPath(import.meta.url))).replaceAll("\\", "/");

/** The package record: the client's version is that of its build. */
export const jPackage: { version: string; buildNumber: number } = JSON.parse(
  readFileSync(`${programFolder}/../package.json`, "utf8"),
);

/**
 * Keys of an installation: the one that remembered passwords are stored with in the profile, and the one that the mobile
 * client reads login codes with. An installation with keys of its own changes the file.
 */
export const keys: { StoredPasswordKey: string; QrPayloadKey: string } = JSON.parse(
  readFileSync(`${programFolder}/keys.json`, "utf8"),
);

/** What the host knows of itself and of the server it talks to. Always this one object: members change, it stays. */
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
  /** The oldest chat server that the client talks to. */
  readonly MinimumVersion: string;
  /** Characters of local log text in one chunk, and the largest chunk that may be asked for. */
  readonly sendBufferSize: number;
  readonly maxUploadData: number;
  readonly Host: string;

  /** Facts of the current server: absent until the first connection, and kept until the next one writes them. */
  ipNode?: string;
  /** All hosts at which it can be reached, of which `ipNode` is the one in use. Links may hold any of them. */
  hosts?: string[];
  PortNode?: number | string;
  HTTPS?: boolean;
  PortFTP?: number | string;
  SID?: string;
  CID?: string | number;
  ServerID?: string;
}

/** Folders of the program and of the profile. */
export const OVPathes = {
  Index: programFolder,
  Modules: `${programFolder}/client/modules/`,
  Images: `${programFolder}/client/modules/images/`,
  ProfilNode: "./",
  Uploads: "./uploads/",
  History: "./",
};

/** Fills the profile's folders once the profile is known. */
export function InitOVPathes(profileFolder: string): void {
  OVPathes.ProfilNode = `${profileFolder}/node/`;
  OVPathes.Uploads = `${profileFolder}/node/uploads/`;
  OVPathes.History = `${profileFolder}/logs/`;
}
