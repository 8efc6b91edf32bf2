import { execFile } from "node:child_process";
import { writeFile } from "node:fs/promises";
import { promisify } from "node:util";
import { log, messageOf } from "../quorlConsole.ts";

/**
 * Tells the system that a file has come from others: it asks before such a program runs, and office programs open such a
 * document without its macros. Linux knows no mark of this kind, and some disks keep none.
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
