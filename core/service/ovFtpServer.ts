import { type AddressInfo, createServer, type Server, type Socket } from "node:net";
import { getNetworkInterfacesList, listenWithin, type PortRange } from "./net.ts";
import { log, logLevel, messageOf, warn } from "./quorlConsole.ts";
import { type AcceptedPeer, ReceiveSession } from "./tools/receiveSession.ts";

/** The ports on which other users' clients can connect, for commands and for file data. */
export interface ReceivePorts {
  control: PortRange;
  data: PortRange;
}

/** Other clients check this greeting before they send anything. */
const greeting = "220 Welcome to OV FTP Server\r\n";
/** An accepted peer normally connects within seconds. */
const connectTimeoutMs = 120_000;
const maxConnections = 64;

/**
 * Receives files that other users send directly to this one. Listens only while an accepted peer is expected. Each
 * accepted peer can connect once.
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

  /** Accepts a peer, and returns the port to which it can connect. */
  async addUser(peer: AcceptedPeer): Promise<number> {
    this.#forget(peer.uin);
    const timer = setTimeout(() => this.#finish(peer, false), connectTimeoutMs);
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

  /**
   * Removes a peer and aborts its transfer, without calling its `closeConnection`. With `unlessConnected`, a peer that
   * has already connected stays. Returns whether the peer was removed.
   */
  delUser(uin: number, unlessConnected = false): boolean {
    const entry = this.#peers.get(uin);
    if (!entry || (unlessConnected && entry.session)) return false;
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

  /** Returns the addresses of this computer that a peer can try, separated by commas. */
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
    server.maxConnections = maxConnections;
    server.on("error", (failure) => warn(`Receiving files: ${messageOf(failure)}`));
    this.#server = server;
    this.#listening = listenWithin(server, this.#ports().control);
  }

  /**
   * Handles a new connection. Its peer isn't known before it logs in; some only check that this is the right client.
   */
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
      left: (peer, allOK) => this.#finish(peer, allOK),
    });
    socket.write(greeting);
  }

  #finish(peer: AcceptedPeer, allOK: boolean): void {
    // The peer may have been accepted again since.
    if (this.#peers.get(peer.uin)?.peer !== peer) return;
    this.delUser(peer.uin);
    peer.closeConnection(allOK);
  }
}
