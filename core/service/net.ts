import { execFile } from "node:child_process";
import { createHash, randomUUID } from "node:crypto";
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { createServer } from "node:net";
import { networkInterfaces } from "node:os";
import { setTimeout as wait } from "node:timers/promises";
import { promisify } from "node:util";
import { WriteFile } from "./files.ts";
import { info, log, logLevel, reason } from "./quorlConsole.ts";
import { isObject } from "./text.ts";

/** Servers listen for requests on the first port and answer to the second. */
const discoveryPort = 2004;
const answerPort = 2005;
const searchTime = 2000;

/**
 * Finds a port to listen on: the given one, or one of as many after it as there are further tries. Gives nothing when
 * all of them are busy. The listener for each busy port may end the search by returning true.
 */
export async function isPortBusy(
  port: number,
  onBusy?: (port: number, failure: unknown) => boolean | undefined,
  tries = 0,
  host = "0.0.0.0",
): Promise<number | undefined> {
  for (let candidate = port; candidate <= port + tries; candidate++) {
    info(`Testing port: ${candidate}`);
    const listener = createServer();
    try {
      await once(listener.listen(candidate, host), "listening");
    } catch (failure) {
      if (onBusy?.(candidate, failure)) return undefined;
      continue;
    }
    listener.close();
    await once(listener, "close");
    await wait(100);
    return candidate;
  }
  return undefined;
}

/** What a chat server tells of itself when it is looked for. It comes from anyone on the network. */
export type ServerAnswer = Record<string, unknown> & { Port: number };

/**
 * Asks the network of one interface for chat servers and reports each answer with the address it came from. The search
 * ends after two seconds, or at once when the network refuses it, which only the log tells.
 */
export function findOrvaneServer(
  address: string,
  onAnswer: (answer: ServerAnswer, sender: string) => void,
): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const socket = createSocket("udp4");
  let timer: NodeJS.Timeout | undefined;
  let finished = false;
  const finish = (): void => {
    if (finished) return;
    finished = true;
    clearTimeout(timer);
    socket.close(() => resolve());
  };
  const fail = (failure: Error): void => {
    log(`findOrvaneServer: ${reason(failure)}`);
    finish();
  };
  socket.on("error", fail);
  socket.on("message", (datagram, sender) => {
    if (finished) return;
    const answer = readAnswer(datagram);
    if (answer) onAnswer(answer, sender.address);
    else log(`findOrvaneServer: ${sender.address} sent something that is no server's answer`, logLevel.L_Extended);
  });
  socket.bind(answerPort, address, () => {
    timer = setTimeout(finish, searchTime);
    socket.setBroadcast(true);
    socket.send("FindOrvane", discoveryPort, address.replace(/\d+$/, "255"), (failure) => {
      if (failure) fail(failure);
    });
  });
  return promise;
}

function readAnswer(datagram: Buffer): ServerAnswer | undefined {
  try {
    const answer: unknown = JSON.parse(datagram.toString());
    if (!isObject(answer)) return undefined;
    const Port = Number(answer.Port);
    return Number.isInteger(Port) && Port > 0 && Port < 65_536 ? { ...answer, Port } : undefined;
  } catch {
    return undefined;
  }
}

export interface NetworkInterface {
  ip: string;
  mac: string;
}

/** The machine's IPv4 addresses, without those that only the machine itself reaches. */
export const getNetworkInterfacesList = (): NetworkInterface[] =>
  Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .filter(({ family, internal }) => family === "IPv4" && !internal)
    .map(({ address, mac }) => ({ ip: address, mac }));

/**
 * A text that stays the same on this machine. The system's own id is not to be shown on a network, so a digest of it is
 * used. A machine without one gets a random id, kept in the given folder.
 */
export async function getHardwareID(folder: string): Promise<string> {
  const own = await systemId().catch(() => "");
  return own ? createHash("sha256").update(`orvane ${own}`).digest("hex").slice(0, 32) : keptId(`${folder}machine-id`);
}

async function systemId(platform: string = process.platform): Promise<string> {
  const run = promisify(execFile);
  if (platform === "win32") {
    const key = ["query", "HKLM\\SOFTWARE\\Microsoft\\Cryptography", "/v", "MachineGuid", "/reg:64"];
    const { stdout } = await run(`${process.env.SystemRoot}\\System32\\reg.exe`, key, { windowsHide: true });
    return /REG_SZ\s+(\S+)/.exec(stdout)?.[1] ?? "";
  }
  if (platform === "darwin") {
    const { stdout } = await run("/usr/sbin/ioreg", ["-rd1", "-c", "IOPlatformExpertDevice"]);
    return /"IOPlatformUUID" = "([^"]+)"/.exec(stdout)?.[1] ?? "";
  }
  return (await readFile("/etc/machine-id", "utf8")).trim();
}

async function keptId(path: string): Promise<string> {
  const kept = await readFile(path, "utf8").catch(() => "");
  if (kept) return kept;
  const id = randomUUID().replaceAll("-", "");
  await WriteFile(path, id);
  return id;
}
