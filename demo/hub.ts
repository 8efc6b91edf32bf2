import { randomBytes } from "node:crypto";
import type { Socket } from "node:net";
import { type ClientCommandCode, CMD, type ServerCommandCode } from "../core/client/modules/cmd/cmd.ts";
import type { Dialog, Message } from "./dialogs.ts";
import { hasRight, type Person, personOf } from "./people.ts";
import type { Store } from "./store.ts";
import { commandLine, type Fields, type Payload } from "./wire.ts";

/** A question for the clock of another person's client. */
export interface ClockQuestion {
  uin: number;
  time?: string;
}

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

  /** What the program told of itself in its hello. */
  about: Record<string, unknown> = {};
  /** Open questions for other people's clocks, in their order. */
  readonly clocks: ClockQuestion[] = [];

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
  /** Hear of every record that is written, after the people it is for. */
  readonly listeners = new Set<(dialog: Dialog, message: Message) => void>();
  /** The kind and the starter of each media conference that runs inside a text conference. */
  readonly media = new Map<number, { kind: number; invoker: number }>();
  private readonly devices = new Map<number, Set<Client>>();
  private readonly moved = new Set<number>();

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

  /**
   * Sends a command to every client of these people that has said it is ready (`cs_login_done`). What the others miss
   * stands in the lists and histories that they ask for next; told now, it would hide the gap before it.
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
    if (clients.size === 1) this.moved.add(person.uin);
  }

  leave(client: Client): void {
    const clients = this.devices.get(client.uin);
    if (!clients?.delete(client) || clients.size) return;
    this.devices.delete(client.uin);
    this.moved.add(client.uin);
  }

  isOnline(uin: number): boolean {
    return this.devices.has(uin);
  }

  /** How others see a person. */
  stateOf(person: Pick<Person, "uin" | "state" | "presence">): number {
    return this.devices.has(person.uin) ? person.state : person.presence;
  }

  /** Everybody who is there, with their state. */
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

  /** Tells everybody who came and who left since the last time. */
  tellPresence(): void {
    if (!this.moved.size) return;
    const people = [...this.moved].map((uin) => personOf(this.store, uin)).filter((person) => person !== undefined);
    this.moved.clear();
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

/** A right that the caller lacks, or something that is not theirs. */
export const ACCESS_DENIED = 279;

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

/** Refuses a command whose caller lacks a right. */
export function need({ store, client }: Call, right: number): void {
  const person = personOf(store, client.uin);
  if (!person || !hasRight(person, right)) throw new Refusal(ACCESS_DENIED);
}

/** Tells the client of a refused command, and the log of a failed one. */
export function report(call: Call, error: unknown): void {
  if (error instanceof Refusal) {
    call.client.send(CMD.sc_error, { ErrNum: error.number, Params: error.params });
  } else {
    call.hub.log(error instanceof Error ? (error.stack ?? error.message) : String(error));
  }
}
