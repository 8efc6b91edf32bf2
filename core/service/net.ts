import { createSocket } from "node:dgram";
import { once } from "node:events";
import { isIPv6, type Server, type Socket } from "node:net";
import { type NetworkInterfaceInfo, networkInterfaces } from "node:os";
import { setTimeout as wait } from "node:timers/promises";
import { error, info, log, logLevel, messageOf, reason } from "./quorlConsole.ts";
import { StringToObj } from "./text.ts";

/** Servers listen for search requests on the first port and send their answers to the second. */
const discoveryPort = 2004;
const answerPort = 2005;
const searchTimeMs = 2000;

/**
 * Makes a server listen on a port or, if that is in use, on one of the next `more` ports. Resolves to false if all are
 * in use.
 */
export async function listenFrom(server: Server, port: number, more: number, host: string): Promise<boolean> {
  for (let candidate = port; candidate <= port + more; candidate++) {
    try {
      await once(server.listen(candidate, host), "listening");
      return true;
    } catch (failure) {
      info(`Port ${candidate} can't be used: ${messageOf(failure)}`);
    }
  }
  return false;
}

export interface PortRange {
  first: number;
  last: number;
}

/** Makes a server listen on a free port of a range, on all interfaces. Resolves to false if none was found. */
export async function listenWithin(server: Server, { first, last }: PortRange): Promise<boolean> {
  const more = Math.min(last - first, 100);
  const start = first + Math.floor(Math.random() * (last - first - more + 1));
  return listenFrom(server, start, more, "0.0.0.0");
}

/** A chat server's answer to a search. Untrusted: anyone on the network can send one. */
export type ServerAnswer = Record<string, unknown> & { Port: number };

/**
 * Searches the network of one interface for chat servers for two seconds. Calls `onAnswer` with each answer and the
 * address of its sender. Retries if the port for the answers is in use; other network errors are only logged.
 */
export async function findOrvaneServer(address: string, onAnswer: OnAnswer): Promise<void> {
  // On a shared computer, another user's client may be searching at the same time.
  for (let tries = 1; !(await search(address, onAnswer)) && tries < 20; tries++) await wait(searchTimeMs / 2);
}

type OnAnswer = (answer: ServerAnswer, sender: string) => void;

/** Resolves to false if the port for the answers is in use. */
function search(address: string, onAnswer: OnAnswer): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const socket = createSocket("udp4");
  let timer: NodeJS.Timeout | undefined;
  let finished = false;
  const finish = (hadPort = true): void => {
    if (finished) return;
    finished = true;
    clearTimeout(timer);
    socket.close(() => resolve(hadPort));
  };
  const fail = (failure: NodeJS.ErrnoException): void => {
    log(`findOrvaneServer: ${reason(failure)}`);
    finish(failure.code !== "EADDRINUSE");
  };
  socket.on("error", fail);
  socket.on("message", (datagram, sender) => {
    if (finished) return;
    const answer = readAnswer(datagram);
    if (answer) onAnswer(answer, sender.address);
    else log(`findOrvaneServer: ${sender.address} sent something that is no server's answer`, logLevel.L_Extended);
  });
  socket.bind(answerPort, address, () => {
    timer = setTimeout(finish, searchTimeMs);
    socket.setBroadcast(true);
    socket.send("FindOrvane", discoveryPort, address.replace(/\d+$/, "255"), (failure) => {
      if (failure) fail(failure);
    });
  });
  return promise;
}

function readAnswer(datagram: Buffer): ServerAnswer | undefined {
  const answer = StringToObj(datagram.toString());
  const Port = Number(answer?.Port);
  return Number.isInteger(Port) && Port > 0 && Port < 65_536 ? { ...answer, Port } : undefined;
}

export interface NetworkInterface {
  ip: string;
  mac: string;
}

/** Returns the machine's IPv4 addresses, without the loopback. */
export const getNetworkInterfacesList = (): NetworkInterface[] =>
  Object.values(listInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .filter(({ family, internal }) => family === "IPv4" && !internal)
    .map(({ address, mac }) => ({ ip: address, mac }));

/** Returns an empty record if a sandbox denies access to the network interfaces. The login works without them. */
export function listInterfaces(): NodeJS.Dict<NetworkInterfaceInfo[]> {
  try {
    return networkInterfaces();
  } catch (failure) {
    error(reason(failure));
    return {};
  }
}

/**
 * Whether this computer has lost the local address of the connection and would now use another one, for example after a
 * switch from cable to Wi-Fi. Such a connection is dead, but the socket reports no error.
 */
export async function hasLocalAddressChanged({ localAddress, remoteAddress, remotePort }: Socket): Promise<boolean> {
  const own = Object.values(listInterfaces()).flatMap((addresses) => addresses ?? []);
  const hasIt = own.some(({ address }) => address === localAddress);
  if (hasIt || !remoteAddress || !remotePort) return false;
  const probe = createSocket(isIPv6(remoteAddress) ? "udp6" : "udp4");
  try {
    probe.connect(remotePort, remoteAddress); // sends nothing
    await once(probe, "connect");
    return probe.address().address !== localAddress;
  } catch {
    return false; // no network at all: the address may come back
  } finally {
    probe.close();
  }
}
