import { createSocket } from "node:dgram";
import { once } from "node:events";
import { isIPv6, type Server, type Socket } from "node:net";
import { type NetworkInterfaceInfo, networkInterfaces } from "node:os";
import { setTimeout as wait } from "node:timers/promises";
import { error, info, log, logLevel, messageOf, reason } from "./quorlConsole.ts";
import { StringToObj } from "./text.ts";

/** Servers listen for requests on the first port and answer to the second. */
const discoveryPort = 2004;
const answerPort = 2005;
const searchTime = 2000;

/** Lets a server listen on a port or, while that is taken, on one of so many after it. False when all of them are. */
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

/** Lets a server listen on any port of a range, to all networks. False when no free one was found. */
export async function listenWithin(server: Server, { first, last }: PortRange): Promise<boolean> {
  const more = Math.min(last - first, 100);
  const start = first + Math.floor(Math.random() * (last - first - more + 1));
  return listenFrom(server, start, more, "0.0.0.0");
}

/** What a chat server tells of itself when it is looked for. It comes from anyone on the network. */
export type ServerAnswer = Record<string, unknown> & { Port: number };

/**
 * Asks the network of one interface for chat servers and reports each answer with the address it came from. The search
 * takes two seconds, and begins once the port for the answers is free. That the network refuses it, only the log tells.
 */
export async function findOrvaneServer(address: string, onAnswer: OnAnswer): Promise<void> {
  // On a computer of many people the client of another one may be searching just now.
  for (let tries = 1; !(await search(address, onAnswer)) && tries < 20; tries++) await wait(searchTime / 2);
}

type OnAnswer = (answer: ServerAnswer, sender: string) => void;

/** False when the port for the answers is taken. */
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
    timer = setTimeout(finish, searchTime);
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

/** The machine's IPv4 addresses, without those that only the machine itself reaches. */
export const getNetworkInterfacesList = (): NetworkInterface[] =>
  Object.values(listInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .filter(({ family, internal }) => family === "IPv4" && !internal)
    .map(({ address, mac }) => ({ ip: address, mac }));

/** Some sandboxes keep the network's interfaces from a program, which can log in all the same. */
export function listInterfaces(): NodeJS.Dict<NetworkInterfaceInfo[]> {
  try {
    return networkInterfaces();
  } catch (failure) {
    error(reason(failure));
    return {};
  }
}

/**
 * Whether this computer no longer has the address from which it talks here, and would take another one now, as a laptop does
 * that is taken from its cable to the Wi-Fi. Nothing arrives on such a line any more, and nothing tells so.
 */
export async function hasMoved({ localAddress, remoteAddress, remotePort }: Socket): Promise<boolean> {
  const own = Object.values(listInterfaces()).flatMap((addresses) => addresses ?? []);
  const hasIt = own.some(({ address }) => address === localAddress);
  if (hasIt || !remoteAddress || !remotePort) return false;
  const way = createSocket(isIPv6(remoteAddress) ? "udp6" : "udp4");
  try {
    way.connect(remotePort, remoteAddress); // sends nothing
    await once(way, "connect");
    return way.address().address !== localAddress;
  } catch {
    return false; // no network at all: the address may come back
  } finally {
    way.close();
  }
}
