import { randomBytes } from "node:crypto";
import type { Socket } from "node:net";
import { type ClientCommandCode, CMD, type ServerCommandCode } from "../core/client/modules/cmd/cmd.ts";
import type { Person } from "./people.ts";
import type { Store } from "./store.ts";
import { commandLine, type Fields, type Payload } from "./wire.ts";

/** One connected program of one person; several of them are several devices. */
export class Client {
  readonly socket: Socket;
  /** Names this connection to the file service, to calls and to media conferences. */
  readonly cid = randomBytes(8).toString("hex");
  /** The secret of this login that the file service asks for. */
  readonly sid = randomBytes(16).toString("hex");
  uin = 0;
  packed = false;
  /** Whether the client said that it is ready for conferences and everything after them. */
  ready = false;

  constructor(socket: Socket) {
    this.socket = socket;
  }

  send(code: ServerCommandCode, payload?: Payload): void {
    this.write(commandLine(code, payload, this.packed));
  }

  write(text: string): void {
    if (this.socket.writable) this.socket.write(text);
  }
}

/** An error that the client is to hear of by its number; its text has a place for each parameter. */
export class Refusal extends Error {
  readonly number: number;
  readonly params: string[];

  constructor(number: number, ...params: (string | number)[]) {
    super(`error ${number}`);
    this.number = number;
    this.params = params.map(String);
  }
}

/** What every command needs: the database, and who is connected. */
export class Hub {
  readonly store: Store;
  readonly log: (line: string) => void;
  private readonly devices = new Map<number, Set<Client>>();

  constructor(store: Store, log: (line: string) => void) {
    this.store = store;
    this.log = log;
  }

  /** The connected clients of a person. */
  clients(uin: number): Client[] {
    return [...(this.devices.get(uin) ?? [])];
  }

  everyone(): Client[] {
    return [...this.devices.values()].flatMap((clients) => [...clients]);
  }

  /** Sends a command to every client of these people. */
  tell(people: Iterable<number>, code: ServerCommandCode, payload?: Payload): void {
    for (const uin of new Set(people)) for (const client of this.clients(uin)) client.send(code, payload);
  }

  enter(client: Client, person: Person): void {
    client.uin = person.uin;
    const clients = this.devices.get(person.uin) ?? new Set();
    this.devices.set(person.uin, clients.add(client));
  }

  leave(client: Client): void {
    const clients = this.devices.get(client.uin);
    if (!clients?.delete(client)) return;
    if (!clients.size) this.devices.delete(client.uin);
  }

  /** How others see a person. */
  stateOf(person: Pick<Person, "uin" | "state" | "presence">): number {
    return this.devices.has(person.uin) ? person.state : person.presence;
  }
}

/** One command of a client at work. */
export interface Call {
  hub: Hub;
  store: Store;
  client: Client;
  data: Fields;
}

export type Handler = (call: Call) => void;

/** What a theme answers, by command code. */
export type Commands = Partial<Record<ClientCommandCode, Handler>>;

/**
 * A request whose sender waits. Answers carry no mark of their request, the client pairs them by order alone: so
 * exactly one goes back, an empty one when the work fails.
 */
export function answer(code: ServerCommandCode, work: (call: Call) => object): Handler {
  return (call) => {
    let payload: object = {};
    try {
      payload = work(call);
    } catch (error) {
      report(call, error);
    }
    call.client.send(code, payload);
  };
}

/** Tells the client of a refused command, and the log of a failed one. */
export function report(call: Call, error: unknown): void {
  if (error instanceof Refusal) {
    call.client.send(CMD.sc_error, { ErrNum: error.number, Params: error.params });
  } else {
    call.hub.log(error instanceof Error ? (error.stack ?? error.message) : String(error));
  }
}
