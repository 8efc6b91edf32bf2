import { execFile } from "node:child_process";
import { writeFile } from "node:fs/promises";
import { promisify } from "node:util";
import { log, messageOf } from "../quorlConsole.ts";

/**
 * Marks a file as downloaded, so that the system warns before running it and office programs open it without macros.
 * Linux has no such mark, and some disks can't store it.
 */
export async function markAsDownloaded(path: string, platform: string = process.platform): Promise<void> {
  try {
    if (platform === "win32") await writeFile(`${path}:Zone.Identifier`, "[ZoneTransfer]\r\nZoneId=3\r\n");
    if (platform !== "darwin") return;
    const time = Math.floor(Date.now() / 1000).toString(16);
    await promisify(execFile)("xattr", ["-w", "com.apple.quarantine", `0081;${time};Orvane;`, path]);
  } catch (failure) {
    log(`No mark of origin for ${path}: ${messageOf(failure)}`);
  }
}
