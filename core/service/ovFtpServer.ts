import { type AddressInfo, createServer, type Server, type Socket } from "node:net";
import { getNetworkInterfacesList, listenWithin, type PortRange } from "./net.ts";
import { log, logLevel, messageOf, warn } from "./quorlConsole.ts";
import { type AcceptedPeer, ReceiveSession } from "./tools/receiveSession.ts";

/** Where other people's clients may connect to: for their commands, and for the files. */
export interface ReceivePorts {
  control: PortRange;
  data: PortRange;
}

/** Other clients look for this before they send anything. */
const greeting = "220 Welcome to OV FTP Server\r\n";
/** Whoever was accepted comes within seconds. */
const comingTime = 120_000;
const mostConnections = 64;

/**
 * Takes the files that other people send straight to this user. It listens only while somebody is expected whose files
 * the user has accepted, and each accepted peer can come once.
 */
export class OvFtpServer {
  readonly #ports: () => ReceivePorts;
  readonly #peers = new Map<number, { peer: AcceptedPeer; session?: ReceiveSession; timer?: NodeJS.Timeout }>();
  readonly #sockets = new Set<Socket>();
  #server: Server | undefined;
  #listening: Promise<boolean> = Promise.resolve(false);

  constructor(ports: () => ReceivePorts) {
    this.#ports = ports;
  }

  /** Expects a peer, and tells the port to name to it. */
  async addUser(peer: AcceptedPeer): Promise<number> {
    this.#forget(peer.uin);
    const timer = setTimeout(() => this.#end(peer, false), comingTime);
    this.#peers.set(peer.uin, { peer, timer });
    if (!this.#server) this.#listen();
    const server = this.#server;
    const isListening = await this.#listening;
    // The user may have changed their mind meanwhile.
    if (this.#server !== server) server?.close();
    else if (isListening && server) return (server.address() as AddressInfo).port;
    this.delUser(peer.uin);
    throw new Error("There is no free port to receive files at");
  }

  /** Forgets a peer and breaks off what it is sending, if that is meant, too. Nobody else is told. */
  delUser(uin: number, unlessHere = false): boolean {
    const entry = this.#peers.get(uin);
    if (!entry || (unlessHere && entry.session)) return false;
    this.#forget(uin);
    if (this.#peers.size) return true;
    this.#server?.close();
    this.#server = undefined;
    for (const socket of this.#sockets) socket.destroy();
    return true;
  }

  stop(): void {
    for (const uin of [...this.#peers.keys()]) this.delUser(uin);
  }

  /** The addresses of this computer that a peer can try, separated by commas. */
  getInterfaces(): string {
    return getNetworkInterfacesList()
      .map(({ ip }) => ip)
      .join(",");
  }

  #forget(uin: number): void {
    const entry = this.#peers.get(uin);
    clearTimeout(entry?.timer);
    this.#peers.delete(uin);
    entry?.session?.close();
  }

  #listen(): void {
    const server = createServer((socket) => this.#greet(socket));
    server.maxConnections = mostConnections;
    server.on("error", (failure) => warn(`Receiving files: ${messageOf(failure)}`));
    this.#server = server;
    this.#listening = listenWithin(server, this.#ports().control);
  }

  /** What peers send before their login: the question whether this is the right place, or the login itself. */
  #greet(socket: Socket): void {
    this.#sockets.add(socket.on("close", () => this.#sockets.delete(socket)));
    socket.on("error", (failure) => log(`Receiving files: ${messageOf(failure)}`, logLevel.L_Extended));
    const session = new ReceiveSession(socket, {
      dataPorts: this.#ports().data,
      isExpected: (uin) => this.#peers.has(uin),
      enter: (uin) => {
        const entry = this.#peers.get(uin);
        if (!entry || entry.session) return undefined;
        clearTimeout(entry.timer);
        entry.session = session;
        return entry.peer;
      },
      left: (peer, allOK) => this.#end(peer, allOK),
    });
    socket.write(greeting);
  }

  #end(peer: AcceptedPeer, allOK: boolean): void {
    // An earlier acceptance of the same peer has nothing to say any more.
    if (this.#peers.get(peer.uin)?.peer !== peer) return;
    this.delUser(peer.uin);
    peer.closeConnection(allOK);
  }
}
