import { existsSync, linkSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { homedir } from "node:os";
import { dirname } from "node:path";
import type AdmZip from "adm-zip";
import { moveSync } from "./move.ts";
import { error, immediately, messageOf } from "./quorlConsole.ts";
import { causeText } from "./textTables.ts";

const database = "db/main.db";

let template = "";
let profile = "";

/**
 * Locates the profile of this user and installation. A new profile is filled from the template in the program's folder;
 * if the template is missing, the program exits.
 */
export function testProfile(programFolder: string, executable: string): void {
  template = `${programFolder}/ovprofile.dat`;
  profile = profileFolder(executable);
  if (!existsSync(template)) {
    error(`Not found: ${template}`);
    process.exit(900);
  }
  if (existsSync(`${profile}/${database}`)) return;
  try {
    const entries = openTemplate()
      .getEntries()
      .filter((entry) => !entry.isDirectory);
    // Written last: a profile that has a database is complete.
    for (const entry of entries.filter(({ entryName }) => entryName !== database)) extract(entry);
    extract(entries.find(({ entryName }) => entryName === database));
  } catch (failure) {
    throw new Error(`The profile "${profile}" can't be made: ${causeText(failure)}`, { cause: failure });
  }
}

/** Returns the profile's folder, with "/" as separator and without one at the end. */
export const getProfilePath = (): string => profile;

/** Restores one file of the profile from the template. */
export function extractFile(pathInProfile: string): void {
  try {
    extract(openTemplate().getEntry(pathInProfile) ?? undefined);
  } catch (failure) {
    immediately(`"${pathInProfile}" can't be taken from the profile's template: ${messageOf(failure)}`);
  }
}

/** Loads the library lazily, because nearly every start finds an existing profile. */
function openTemplate(): AdmZip {
  const Archive: typeof AdmZip = createRequire(import.meta.url)("adm-zip");
  return new Archive(template);
}

function extract(entry: AdmZip.IZipEntry | undefined): void {
  if (!entry) throw new Error("The template lacks this file");
  const path = `${profile}/${entry.entryName}`;
  // Another start may be creating the same profile.
  const part = `${path}.${process.pid}.tmp`;
  mkdirSync(dirname(path), { recursive: true });
  try {
    writeFileSync(part, entry.getData());
    if (entry.entryName === database) addDatabase(part, path);
    else moveSync(part, path);
  } finally {
    rmSync(part, { force: true });
  }
}

/** Never replaces a database that another start has just created: it is already in use. */
function addDatabase(part: string, path: string): void {
  try {
    linkSync(part, path);
  } catch {
    // Some file systems don't support hard links.
    if (!existsSync(path)) moveSync(part, path);
  }
}

/**
 * Returns the profile's folder. It is named after the installation's folder, so that each installation has its own
 * profile.
 */
export function profileFolder(
  executable: string,
  platform: string = process.platform,
  env: NodeJS.ProcessEnv = process.env,
): string {
  const parts = executable.replaceAll("\\", "/").split("/");
  const bundle = platform === "darwin" ? parts.find((part) => part.includes(".app")) : undefined;
  const base = platform === "win32" ? (env.LOCALAPPDATA ?? `${homedir()}/AppData/Local`) : (env.HOME ?? homedir());
  return `${base}/${bundle?.replace(".app", "") ?? parts.at(-2) ?? ""}`.replaceAll("\\", "/").replace(/\/$/, "");
}
