import type { Socket } from "node:net";
import { type ClientCommandCode, CMD, type ServerCommandCode } from "../core/client/modules/cmd/cmd.ts";
import { broadcast } from "./broadcasts.ts";
import { dialogOf, type Message, post, privateDialog } from "./dialogs.ts";
import { type Delay, Faults } from "./faults.ts";
import { addToFileArea, everybody } from "./fileArea.ts";
import type { FileStore, KeptFile } from "./files.ts";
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

/** A running server in the hands of whoever started it: its address, and everything that it can be told to do. */
export class DemoServer {
  port = 0;
  /** The port of the file service. */
  webPort = 0;
  readonly faults = new Faults();
  /** Given, the server turns every client away before the login. */
  doorRefusal: Refusal | undefined;
  readonly hub: Hub;
  /** Carries the calls of those who can't reach each other. */
  readonly relay: Relay;
  private readonly files: FileStore;
  private readonly sockets: Set<Socket>;
  private readonly webFaults: WebFaults;
  private readonly stop: () => Promise<void>;
  private readonly farewells: (() => void)[] = [];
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

  /** Ends the server and all its connections. With a file, the next one goes on from here. */
  close(): Promise<void> {
    for (const farewell of this.farewells.splice(0)) farewell();
    this.closing ??= this.stop();
    return this.closing;
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.close();
  }

  /** Something to end before the server does. */
  atClose(farewell: () => void): void {
    this.farewells.push(farewell);
  }

  /** The user number of a login name. */
  uin(login: string): number {
    const person = findPerson(this.hub.store, { login });
    if (!person) throw new Error(`nobody is called ${login}`);
    return person.uin;
  }

  clients(login: string): Client[] {
    return this.hub.clients(this.uin(login));
  }

  /** Sends a command of the server's own to every client of a person; without a login, to everybody. */
  push(login: string | undefined, code: ServerCommandCode, payload?: Payload): void {
    for (const client of login === undefined ? this.hub.everyone() : this.clients(login)) client.send(code, payload);
  }

  /** Takes these rights (`CMD.RS`) from a person, and gives all others back. */
  deny(login: string, ...rights: number[]): void {
    const { store } = this.hub;
    store.run("UPDATE people SET denied = ? WHERE uin = ?", rights.join(), this.uin(login));
    const person = findPerson(store, { login });
    if (person) this.push(login, CMD.sc_get_all_rights, { RightsSet: rightsText(person) });
  }

  /** Sends any bytes, a command line or not. */
  pushRaw(login: string, text: string): void {
    for (const client of this.clients(login)) client.write(text);
  }

  /** Says something in a private dialog, to a login name, or in a conference, to its number. */
  say(from: string, to: string | number, text: string, type: number = CMD.msgType.TEXT): Message {
    const author = this.uin(from);
    const { store } = this.hub;
    const dialog = typeof to === "number" ? dialogOf(store, to) : privateDialog(store, author, this.uin(to));
    if (!dialog) throw new Error(`there is no conference ${to}`);
    return post(this.hub, dialog, author, type, text);
  }

  /** Sends a broadcast that everybody else has to answer. */
  announce(from: string, text: string): void {
    const uin = this.uin(from);
    const people = this.hub.store
      .rows<{ uin: number }>("SELECT uin FROM people WHERE uin <> ?", uin)
      .map((row) => row.uin);
    broadcast(this.hub, uin, { people, type: 2, text, notify: true });
  }

  /** Says numbered messages at an even pace, and resolves after the last. */
  async flood(from: string, to: string | number, perSecond: number, count: number): Promise<void> {
    const start = Date.now();
    for (let sent = 0; sent < count; ) {
      const due = Math.min(count, Math.floor(((Date.now() - start) * perSecond) / 1000) + 1);
      while (sent < due) this.say(from, to, `message ${++sent}`);
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
  }

  /** Breaks the connections of a person, or all; the server goes on. */
  cut(login?: string): void {
    if (login === undefined) for (const socket of this.sockets) socket.destroy();
    else for (const client of this.clients(login)) client.socket.destroy();
  }

  /** Loses the next commands of a code. Settles with the last of them. */
  lose(code: ClientCommandCode, times = 1): Promise<void> {
    return this.faults.order(code, { lost: true }, times);
  }

  /** Handles the next commands of a code this many milliseconds late, or after what begins when they come in. */
  delay(code: ClientCommandCode, late: Delay, times = 1): void {
    this.faults.order(code, { late }, times);
  }

  /** Refuses the next commands of a code. */
  refuse(code: ClientCommandCode, error: number, params: (string | number)[] = [], times = 1): void {
    this.faults.order(code, { refused: new Refusal(error, ...params) }, times);
  }

  /** Turns clients away at the door; without an error, lets them in again. */
  refuseEverybody(error?: number, ...params: (string | number)[]): void {
    this.doorRefusal = error === undefined ? undefined : new Refusal(error, ...params);
  }

  /** Lets the next uploads or downloads go wrong. */
  disturb(place: WebPlace, mishap: WebFault, times = 1): void {
    this.webFaults.order(place, mishap, times);
  }

  hasFile(hash: string): boolean {
    return this.files.find(hash) !== undefined;
  }

  addFile(name: string, content: Uint8Array): Promise<KeptFile> {
    return this.files.add(name, content);
  }

  /** Puts a file into the file area: into the folder of a person, or without a login into the public one. */
  shelve(login: string | undefined, path: string, content: Uint8Array): Promise<void> {
    return addToFileArea(this.hub.store, this.files, login === undefined ? everybody : this.uin(login), path, content);
  }

  /** Forgets the chunks of unfinished uploads. */
  forgetUploads(): void {
    this.files.forgetUploads();
  }
}
