import { execFile } from "node:child_process";
import { createHash, randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { type NetworkInterfaceInfo, release, type } from "node:os";
import { RandomHash } from "./crypto.ts";
import { DbWork } from "./DbWork.ts";
import { WriteFile } from "./files.ts";
import { listInterfaces } from "./net.ts";
import { log, messageOf } from "./quorlConsole.ts";

/** Returns the name of the operating system, which the server shows beside the user. */
export function systemName(): string {
  const general = `${type()} ${release()}`;
  if (process.platform !== "linux") return general;
  try {
    const name = /^PRETTY_NAME=(.+)$/im.exec(readFileSync("/etc/os-release", "utf8"))?.[1] ?? general;
    return name.replaceAll(/["']/g, "").trim();
  } catch (failure) {
    log(`Load linux version name error: ${messageOf(failure)}`);
    return general;
  }
}

const usualName: Partial<Record<string, string>> = { win32: "Ethernet", darwin: "en0" };

/**
 * Returns the machine's MAC address, by which a server can block the machine. Avoids the loopback interface, whose
 * address is the same everywhere.
 */
export function macAddress(
  interfaces: NodeJS.Dict<NetworkInterfaceInfo[]> = listInterfaces(),
  platform: string = process.platform,
): string {
  const usual = interfaces[usualName[platform] ?? "eth0"];
  const addresses = [usual, ...Object.values(interfaces)].flatMap((list) => list?.[0] ?? []);
  const real = addresses.find(({ internal, mac }) => !internal && mac !== "00:00:00:00:00:00") ?? addresses[0];
  return (real?.mac ?? "").toUpperCase().replaceAll(":", "-");
}

/**
 * Returns the ID of this installation, which is created once for each profile. The random part after the dot
 * distinguishes the clients on one machine.
 */
export async function installationId(cacheFolder: string): Promise<string> {
  const { hardwareID } = DbWork.do.system;
  const stored = hardwareID.get();
  if (stored?.includes(".")) return stored;
  const id = `${await getHardwareID(cacheFolder)}.${RandomHash(7)}`;
  hardwareID.set(id);
  return id;
}

/**
 * Returns an ID that stays the same on this machine. The system's own ID shouldn't be sent over the network, so it is
 * hashed. If the system has none, a random ID is stored in `folder`.
 */
async function getHardwareID(folder: string): Promise<string> {
  const own = await systemId().catch(() => "");
  return own
    ? createHash("sha256").update(`orvane ${own}`).digest("hex").slice(0, 32)
    : loadOrCreateId(`${folder}machine-id`);
}

async function systemId(): Promise<string> {
  // An import would keep the whole module in memory from the start.
  const run = process.getBuiltinModule("node:util").promisify(execFile);
  if (process.platform === "win32") {
    const key = ["query", "HKLM\\SOFTWARE\\Microsoft\\Cryptography", "/v", "MachineGuid", "/reg:64"];
    const { stdout } = await run(`${process.env.SystemRoot}\\System32\\reg.exe`, key, { windowsHide: true });
    return /REG_SZ\s+(\S+)/.exec(stdout)?.[1] ?? "";
  }
  if (process.platform === "darwin") {
    const { stdout } = await run("/usr/sbin/ioreg", ["-rd1", "-c", "IOPlatformExpertDevice"]);
    return /"IOPlatformUUID" = "([^"]+)"/.exec(stdout)?.[1] ?? "";
  }
  return (await readFile("/etc/machine-id", "utf8")).trim();
}

async function loadOrCreateId(path: string): Promise<string> {
  const stored = await readFile(path, "utf8").catch(() => "");
  if (stored) return stored;
  const id = randomUUID().replaceAll("-", "");
  await WriteFile(path, id);
  return id;
}
