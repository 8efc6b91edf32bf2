import { once } from "node:events";
import { type AddressInfo, createServer, type Server, type Socket } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { listenWithin, type PortRange } from "../net.ts";
import { log, logLevel, messageOf } from "../quorlConsole.ts";
import { causeText } from "../textTables.ts";
import type { OfferedFiles } from "./offeredFiles.ts";
import { ReceivedFiles } from "./receivedFiles.ts";
import { largeBuffer } from "./webRequest.ts";

/** A user whose files this user has accepted. */
export interface AcceptedPeer {
  uin: number;
  /** Where the files are saved. */
  folder: string;
  offered: OfferedFiles;
  /** Called when the peer has disconnected. `allOK` if all offered files have arrived. */
  closeConnection(allOK: boolean): void;
  /** Called when a file can't be saved on this computer. */
  failed(cause: string): void;
}

export interface SessionOwner {
  dataPorts: PortRange;
  isExpected(uin: number): boolean;
  /** Admits an expected peer, once. */
  enter(uin: number): AcceptedPeer | undefined;
  left(peer: AcceptedPeer, allOK: boolean): void;
}

const maxLineLength = 32_768;
/** How long to wait for the login, the next command or the next bytes of a file. */
const idleTimeoutMs = 60_000;
/** Some files, such as logs, grow between the offer and the transfer. */
const maxSizeFor = (offered: number): number => offered * 1.1 + 100_000;

/** The connection of one sender. Implements the part of FTP that is needed to store files. */
export class ReceiveSession {
  readonly #control: Socket;
  readonly #owner: SessionOwner;
  #peer: AcceptedPeer | undefined;
  #files: ReceivedFiles | undefined;
  #user = "";
  #text = "";
  #work: Promise<void> = Promise.resolve();
  #passive: Server | undefined;
  #data: Promise<Socket> | undefined;

  constructor(control: Socket, owner: SessionOwner) {
    this.#control = control;
    this.#owner = owner;
    control
      .setEncoding("utf8")
      .setNoDelay(true)
      .setTimeout(idleTimeoutMs, () => control.destroy());
    control.on("data", (text) => this.#read(String(text)));
    control.on("close", () => {
      this.#closeData();
      // A file that has arrived completely may still be being moved to its path.
      void this.#work.finally(() => this.#peer && this.#owner.left(this.#peer, this.#peer.offered.isComplete));
    });
  }

  close(): void {
    this.#control.destroy();
  }

  #read(text: string): void {
    const lines = (this.#text + text).split("\r\n");
    this.#text = lines.pop() ?? "";
    if (this.#text.length > maxLineLength) this.close();
    for (const line of lines) {
      if (/^abor$/i.test(line)) this.#closeData();
      this.#work = this.#work.then(() => this.#run(line)).catch((failure) => this.#refuse(failure));
    }
  }

  #refuse(failure: unknown): void {
    log(`Receiving files: ${messageOf(failure)}`);
    const cause = causeText(failure);
    // A failed read means that the connection broke, which `left` reports. Other system errors come from this disk.
    const { syscall = "read" } = failure as NodeJS.ErrnoException;
    if (syscall !== "read") this.#peer?.failed(cause);
    this.#reply(`451 ${cause.replaceAll(/\s+/g, " ")}`);
  }

  #reply(text: string): void {
    if (this.#control.writable) this.#control.write(`${text}\r\n`);
  }

  async #run(line: string): Promise<void> {
    if (this.#control.destroyed) return;
    const [, word = "", argument = ""] = /^(\S*) ?(.*)$/s.exec(line) ?? [];
    const command = word.toUpperCase();
    log(() => `Receiving files < ${command === "PASS" ? command : line}`, logLevel.L_Full);
    if (this.#peer && this.#files) return this.#serve(command, argument, this.#files, this.#peer.offered);
    if (command === "ORVANECHECK") this.#control.end(this.#owner.isExpected(Number(argument)) ? "OK\r\n" : "");
    else if (command === "USER") this.#greetUser(argument);
    else if (command === "PASS") this.#logIn(argument);
    else this.#reply("530 Log in first");
  }

  #greetUser(name: string): void {
    this.#user = name;
    this.#reply("331 Password, please");
  }

  /** Senders log in with their user number as name and password. Only users whose files were just accepted get in. */
  #logIn(password: string): void {
    this.#peer = password === this.#user ? this.#owner.enter(Number(password)) : undefined;
    if (!this.#peer) {
      this.#control.end("530 Nobody expects files from you\r\n");
      return;
    }
    this.#files = new ReceivedFiles(this.#peer.folder);
    this.#reply("230 Welcome");
  }

  async #serve(command: string, argument: string, files: ReceivedFiles, offered: OfferedFiles): Promise<void> {
    switch (command) {
      case "STOR":
        return this.#store(argument, files, offered);
      case "MKD":
        if (!offered.allowsFolder(argument)) return this.#reply("553 This folder was not offered");
        await files.makeFolder(argument);
        return this.#reply(`257 "${argument.replaceAll('"', '""')}"`);
      case "EPSV":
        return this.#reply(`229 Waiting (|||${await this.#openData()}|)`);
      case "PASV": {
        const port = await this.#openData();
        const address = (this.#control.localAddress ?? "").replace("::ffff:", "").replaceAll(".", ",");
        return this.#reply(`227 Waiting (${address},${port >> 8},${port & 255})`);
      }
      case "PWD":
        return this.#reply('257 "/"');
      case "QUIT":
        this.#control.end("221 Goodbye\r\n");
        return;
      case "ABOR":
        return this.#reply("226 Nothing is on its way");
      case "CLNT":
      case "OPTS":
      case "TYPE":
      case "STRU":
      case "MODE":
      case "NOOP":
        return this.#reply("200 OK");
      default:
        return this.#reply("502 Files can only be stored here");
    }
  }

  async #store(path: string, files: ReceivedFiles, offered: OfferedFiles): Promise<void> {
    const size = offered.sizeOf(path);
    if (size === undefined) return this.#reply("553 This file was not offered");
    if (!this.#data) return this.#reply("425 Name a port first");
    const data = await this.#data;
    this.#reply("150 Go on");
    this.#control.setTimeout(0);
    try {
      const arrived = await files.store(path, data, maxSizeFor(size), (arrived) => this.#isWhole(arrived, size));
      offered.add(path, arrived);
      this.#reply("226 It is here");
    } catch (failure) {
      this.#refuse(failure);
      // Gives the sender time to read the reply before the data connection closes.
      await wait(100);
    } finally {
      this.#closeData();
      this.#control.setTimeout(idleTimeoutMs);
    }
  }

  /**
   * Whether a file has arrived completely. A sender that crashes closes its connections as if the file ended there. If
   * the size differs because the file has changed since the offer, the sender is still connected and waits for the
   * reply.
   */
  async #isWhole(size: number, offered: number): Promise<boolean> {
    if (size === offered) return true;
    await wait(500);
    return this.#control.readable;
  }

  /** Opens a port for one data connection from this sender and returns its number. */
  async #openData(): Promise<number> {
    this.#closeData();
    const server = createServer({ pauseOnConnect: true, highWaterMark: largeBuffer });
    this.#passive = server;
    for (let tries = 0; !(await listenWithin(server, this.#owner.dataPorts)); tries++) {
      // With a fixed port, senders have to take turns.
      if (tries > 100 || this.#control.destroyed) throw new Error("There is no free port for the file");
      await wait(50);
    }
    this.#data = this.#connected(server);
    // If the sender never sends a file, nothing awaits this promise, and its rejection would count as unhandled.
    this.#data.catch(() => {});
    return (server.address() as AddressInfo).port;
  }

  async #connected(server: Server): Promise<Socket> {
    const timeout = AbortSignal.timeout(idleTimeoutMs);
    for (;;) {
      const [socket] = (await once(server, "connection", { signal: timeout })) as [Socket];
      if (socket.remoteAddress !== this.#control.remoteAddress) {
        socket.destroy();
        continue;
      }
      server.close();
      socket.on("error", () => {});
      return socket.setTimeout(idleTimeoutMs, () => socket.destroy(new Error("The sender has gone silent")));
    }
  }

  #closeData(): void {
    this.#passive?.close();
    this.#passive = undefined;
    this.#data?.then((socket) => socket.destroy()).catch(() => {});
    this.#data = undefined;
  }
}
