import { randomBytes } from "node:crypto";
import type { Socket } from "node:net";
import { type ClientCommandCode, CMD, type ServerCommandCode } from "../core/client/modules/cmd/cmd.ts";
import type { Dialog, Message } from "./dialogs.ts";
import { hasRight, type Person, personOf } from "./people.ts";
import type { Store } from "./store.ts";
import { commandLine, type Fields, type Payload } from "./wire.ts";

/** A request for the local time of another person's client. */
export interface ClockRequest {
  uin: number;
  time?: string;
}

/** A connected client. A person with several devices has several. */
export class Client {
  readonly socket: Socket;
  /** Identifies this connection in the file service, in calls and in media conferences. */
  readonly cid = randomBytes(8).toString("hex");
  /** Secret of this login, which the file service requires. */
  readonly sid = randomBytes(16).toString("hex");
  uin = 0;
  packed = false;
  /** Whether the client has reported that it is ready for conferences and everything after them. */
  ready = false;

  /** What the client has told about itself in its first command. */
  about: Record<string, unknown> = {};
  /** Pending requests for the local time of others, in order. */
  readonly clocks: ClockRequest[] = [];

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

/** An error that is sent to the client by its number. The parameters fill the placeholders of its text. */
export class Refusal extends Error {
  readonly number: number;
  readonly params: string[];

  constructor(number: number, ...params: (string | number)[]) {
    super(`error ${number}`);
    this.number = number;
    this.params = params.map(String);
  }
}

/** The database and the connected clients, which every command needs. */
export class Hub {
  readonly store: Store;
  readonly log: (line: string) => void;
  /** Called for each new record, after it has been sent to its recipients. */
  readonly listeners = new Set<(dialog: Dialog, message: Message) => void>();
  /** Type and initiator of the running media conferences, by the ID of their text conference. */
  readonly media = new Map<number, { kind: number; invoker: number }>();
  private readonly devices = new Map<number, Set<Client>>();
  private readonly presenceChanges = new Set<number>();

  constructor(store: Store, log: (line: string) => void) {
    this.store = store;
    this.log = log;
  }

  /** Returns the connected clients of a person. */
  clients(uin: number): Client[] {
    return [...(this.devices.get(uin) ?? [])];
  }

  everyone(): Client[] {
    return [...this.devices.values()].flatMap((clients) => [...clients]);
  }

  /**
   * Sends a command to all clients of these people that are ready (`cs_login_done`). The others get its content with
   * the lists and histories that they request next. If they got a message before that, they wouldn't notice the gap
   * before it.
   */
  tell(people: Iterable<number>, code: ServerCommandCode, payload?: Payload): void {
    for (const uin of new Set(people)) {
      for (const client of this.clients(uin)) if (client.ready) client.send(code, payload);
    }
  }

  enter(client: Client, person: Person): void {
    client.uin = person.uin;
    const clients = this.devices.get(person.uin) ?? new Set();
    this.devices.set(person.uin, clients.add(client));
    if (clients.size === 1) this.presenceChanges.add(person.uin);
  }

  leave(client: Client): void {
    const clients = this.devices.get(client.uin);
    if (!clients?.delete(client) || clients.size) return;
    this.devices.delete(client.uin);
    this.presenceChanges.add(client.uin);
  }

  isOnline(uin: number): boolean {
    return this.devices.has(uin);
  }

  /** Returns a person's state as others see it. */
  stateOf(person: Pick<Person, "uin" | "state" | "presence">): number {
    return this.devices.has(person.uin) ? person.state : person.presence;
  }

  /** Returns everyone who is online, with their state. */
  states(): Map<number, number> {
    const sql = "SELECT uin, presence FROM people WHERE presence >= 0";
    const states = new Map(this.store.rows<Person>(sql).map(({ uin, presence }) => [uin, presence]));
    for (const uin of this.devices.keys()) {
      const person = personOf(this.store, uin);
      if (person && person.state >= 0) states.set(uin, person.state);
      else states.delete(uin);
    }
    return states;
  }

  /** Notifies clients of everyone who has come online or gone offline since the last call. */
  tellPresence(): void {
    if (!this.presenceChanges.size) return;
    const people = [...this.presenceChanges]
      .map((uin) => personOf(this.store, uin))
      .filter((person) => person !== undefined);
    this.presenceChanges.clear();
    const states = people.map((person) => [person.uin, this.stateOf(person)] as const);
    const online = states.filter(([, state]) => state >= 0);
    const payload = {
      Online: online.map(([uin]) => uin).join(","),
      Offline: states
        .filter(([, state]) => state < 0)
        .map(([uin]) => uin)
        .join(","),
      States: online.map(([, state]) => state).join(","),
    };
    this.tell(this.devices.keys(), CMD.sc_just_connect_disconnect_users, payload);
  }
}

/** The caller lacks a right, or has no access to this item. */
export const ACCESS_DENIED = 279;

/** A command that is being handled. */
export interface Call {
  hub: Hub;
  store: Store;
  client: Client;
  data: Fields;
}

export type Handler = (call: Call) => void;

/** Command handlers by code. */
export type Commands = Partial<Record<ClientCommandCode, Handler>>;

/**
 * Creates a handler for a request that needs an answer. Clients match answers to requests by their order alone, so
 * exactly one is sent: an empty one if the request fails.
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

/** Refuses the command if the caller lacks a right. */
export function need({ store, client }: Call, right: number): void {
  const person = personOf(store, client.uin);
  if (!person || !hasRight(person, right)) throw new Refusal(ACCESS_DENIED);
}

/** Sends a refusal to the client, and writes any other error to the log. */
export function report(call: Call, error: unknown): void {
  if (error instanceof Refusal) {
    call.client.send(CMD.sc_error, { ErrNum: error.number, Params: error.params });
  } else {
    call.hub.log(error instanceof Error ? (error.stack ?? error.message) : String(error));
  }
}
