import type { Socket } from "node:net";
import { type ClientCommandCode, CMD, type ServerCommandCode } from "../core/client/modules/cmd/cmd.ts";
import { broadcast } from "./broadcasts.ts";
import { dialogOf, type Message, post, privateDialog } from "./dialogs.ts";
import { type Delay, Faults } from "./faults.ts";
import { addToFileArea, publicOwner } from "./fileArea.ts";
import type { FileStore, StoredFile } from "./files.ts";
import { type Client, type Hub, Refusal } from "./hub.ts";
import { findPerson } from "./people.ts";
import type { Relay } from "./relay.ts";
import { rightsText } from "./session.ts";
import type { WebFault, WebFaults, WebPlace } from "./webFaults.ts";
import type { Payload } from "./wire.ts";

interface ServerParts {
  hub: Hub;
  relay: Relay;
  files: FileStore;
  sockets: Set<Socket>;
  webFaults: WebFaults;
}

/** A running server: its address, and all commands for tests and for the console. */
export class DemoServer {
  port = 0;
  /** The port of the file service. */
  webPort = 0;
  readonly faults = new Faults();
  /** If set, the server refuses every connection before the login. */
  connectionRefusal: Refusal | undefined;
  readonly hub: Hub;
  /** Forwards the calls of clients that can't reach each other. */
  readonly relay: Relay;
  private readonly files: FileStore;
  private readonly sockets: Set<Socket>;
  private readonly webFaults: WebFaults;
  private readonly stop: () => Promise<void>;
  private readonly closeHandlers: (() => void)[] = [];
  private closing: Promise<void> | undefined;

  constructor(parts: ServerParts, stop: () => Promise<void>) {
    const { hub, relay, files, sockets, webFaults } = parts;
    this.hub = hub;
    this.relay = relay;
    this.files = files;
    this.sockets = sockets;
    this.webFaults = webFaults;
    this.stop = stop;
  }

  /** Stops the server and closes all connections. With a database file, the next server continues from here. */
  close(): Promise<void> {
    for (const handler of this.closeHandlers.splice(0)) handler();
    this.closing ??= this.stop();
    return this.closing;
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.close();
  }

  /** Registers a callback that runs before the server stops. */
  atClose(handler: () => void): void {
    this.closeHandlers.push(handler);
  }

  /** Returns the user number of a login name. */
  uin(login: string): number {
    const person = findPerson(this.hub.store, { login });
    if (!person) throw new Error(`nobody is called ${login}`);
    return person.uin;
  }

  clients(login: string): Client[] {
    return this.hub.clients(this.uin(login));
  }

  /** Sends a command to every client of a person or, without a login, to all clients. */
  push(login: string | undefined, code: ServerCommandCode, payload?: Payload): void {
    for (const client of login === undefined ? this.hub.everyone() : this.clients(login)) client.send(code, payload);
  }

  /** Denies a person these rights (`CMD.RS`), and grants all others. */
  deny(login: string, ...rights: number[]): void {
    const { store } = this.hub;
    store.run("UPDATE people SET denied = ? WHERE uin = ?", rights.join(), this.uin(login));
    const person = findPerson(store, { login });
    if (person) this.push(login, CMD.sc_get_all_rights, { RightsSet: rightsText(person) });
  }

  /** Sends any text, even if it isn't a command line. */
  pushRaw(login: string, text: string): void {
    for (const client of this.clients(login)) client.write(text);
  }

  /** Posts a message. `to` is a login name for the private dialog, or the number of a conference. */
  say(from: string, to: string | number, text: string, type: number = CMD.msgType.TEXT): Message {
    const author = this.uin(from);
    const { store } = this.hub;
    const dialog = typeof to === "number" ? dialogOf(store, to) : privateDialog(store, author, this.uin(to));
    if (!dialog) throw new Error(`there is no conference ${to}`);
    return post(this.hub, dialog, author, type, text);
  }

  /** Sends a broadcast that everyone else has to answer. */
  announce(from: string, text: string): void {
    const uin = this.uin(from);
    const people = this.hub.store
      .rows<{ uin: number }>("SELECT uin FROM people WHERE uin <> ?", uin)
      .map((row) => row.uin);
    broadcast(this.hub, uin, { people, type: 2, text, notify: true });
  }

  /** Posts numbered messages at a constant rate, and resolves after the last. */
  async flood(from: string, to: string | number, perSecond: number, count: number): Promise<void> {
    const start = Date.now();
    for (let sent = 0; sent < count; ) {
      const due = Math.min(count, Math.floor(((Date.now() - start) * perSecond) / 1000) + 1);
      while (sent < due) this.say(from, to, `message ${++sent}`);
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
  }

  /** Breaks the connections of a person, or all of them. The server keeps running. */
  cut(login?: string): void {
    if (login === undefined) for (const socket of this.sockets) socket.destroy();
    else for (const client of this.clients(login)) client.socket.destroy();
  }

  /** Drops the next commands with this code. Resolves when the last of them has arrived. */
  lose(code: ClientCommandCode, times = 1): Promise<void> {
    return this.faults.order(code, { lost: true }, times);
  }

  /** Delays the next commands with this code. */
  delay(code: ClientCommandCode, late: Delay, times = 1): void {
    this.faults.order(code, { late }, times);
  }

  /** Refuses the next commands with this code. */
  refuse(code: ClientCommandCode, error: number, params: (string | number)[] = [], times = 1): void {
    this.faults.order(code, { refused: new Refusal(error, ...params) }, times);
  }

  /** Refuses all new connections with this error. Without an error, accepts them again. */
  refuseEverybody(error?: number, ...params: (string | number)[]): void {
    this.connectionRefusal = error === undefined ? undefined : new Refusal(error, ...params);
  }

  /** Refuses, delays or interrupts the next uploads or downloads. */
  disturb(place: WebPlace, fault: WebFault, times = 1): void {
    this.webFaults.order(place, fault, times);
  }

  hasFile(hash: string): boolean {
    return this.files.find(hash) !== undefined;
  }

  addFile(name: string, content: Uint8Array): Promise<StoredFile> {
    return this.files.add(name, content);
  }

  /** Adds a file to the file area: to a person's folder or, without a login, to the public one. */
  putIntoFileArea(login: string | undefined, path: string, content: Uint8Array): Promise<void> {
    return addToFileArea(
      this.hub.store,
      this.files,
      login === undefined ? publicOwner : this.uin(login),
      path,
      content,
    );
  }

  /** Forgets the chunks of unfinished uploads, as a restart does. */
  forgetUploads(): void {
    this.files.forgetUploads();
  }
}
