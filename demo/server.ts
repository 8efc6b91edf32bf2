import { once } from "node:events";
import { type AddressInfo, createServer, type Socket } from "node:net";
import type { SecureContextOptions } from "node:tls";
import { CMD } from "../core/client/modules/cmd/cmd.ts";
import { type Call, Client, type Commands, type Handler, Hub, Refusal, report } from "./hub.ts";
import { addPerson, type NewPerson } from "./people.ts";
import { privateCommands } from "./privates.ts";
import { hello, type SessionOptions, sessionCommands } from "./session.ts";
import { Store } from "./store.ts";
import { greet } from "./transport.ts";
import { LineReader, type ReceivedLine } from "./wire.ts";

export interface ServerOptions extends Partial<Omit<SessionOptions, "ports">> {
  /** 0 or none: a free one. */
  port?: number;
  /** The address to listen on; none: this machine alone. */
  host?: string;
  /** Keeps everything over a restart; none: memory. */
  file?: string;
  /** Who is there when the database is new; none: ann, boris and olena, each with the login as password. */
  people?: NewPerson[];
  /** Certificate and key for the clients that ask for TLS. */
  tls?: SecureContextOptions;
  log?: (line: string) => void;
}

export interface DemoServer {
  readonly port: number;
  /** The user number of a login name. */
  uin(login: string): number;
  close(): Promise<void>;
}

export const TRIAL_PEOPLE: NewPerson[] = [
  { login: "ann", password: "ann", name: "Ann Miller", sex: 2 },
  { login: "boris", password: "boris", name: "Борис Левченко", sex: 1 },
  { login: "olena", password: "olena", name: "Олена Коваль", sex: 2 },
];

/** Clients ping every ten seconds; one that is silent this long is gone. */
const SILENCE = 120_000;

/** Commands that make sense before the login. */
const BEFORE_LOGIN = new Set<string>([
  CMD.cs_hello,
  CMD.cs_login,
  CMD.cs_login_by_token,
  CMD.cs_register_new_user,
  CMD.cs_ping,
  CMD.cs_quit,
]);
const LOGINS = new Set<string>([CMD.cs_login, CMD.cs_login_by_token, CMD.cs_register_new_user]);

export async function startServer(options: ServerOptions = {}): Promise<DemoServer> {
  const store = new Store(options.file);
  const hub = new Hub(store, options.log ?? (() => {}));
  store.together(() => {
    if (store.row("SELECT 1 FROM people LIMIT 1")) return;
    for (const person of options.people ?? TRIAL_PEOPLE) addPerson(store, person);
  });

  const session: SessionOptions = {
    version: "2026.6.1",
    name: "Orvane demo",
    organisation: "Orvane demo",
    serverPassword: "",
    domain: "DEMO",
    registration: true,
    robotName: "Verla",
    maxUploadMegabytes: 100,
    editMinutes: 60,
    ...options,
    ports: () => ({ web: 0, ftp: 0 }),
  };
  const commands: Commands = { ...sessionCommands(session, () => {}), ...privateCommands };
  const handlers = new Map<string, Handler>(Object.entries(commands));

  const sockets = new Set<Socket>();
  const server = createServer((socket) => {
    sockets.add(socket);
    socket.setNoDelay(true);
    socket.on("error", (error) => hub.log(`connection: ${error.message}`));
    socket.on("close", () => sockets.delete(socket));
    greet(socket, () => ({ version: session.version, tls: options.tls }), serve);
  });
  server.listen(options.port ?? 0, options.host ?? "127.0.0.1");
  await once(server, "listening");

  function serve(socket: Socket): void {
    const client = new Client(socket);
    const reader = new LineReader();
    socket.setTimeout(SILENCE, () => socket.destroy());
    socket.on("close", () => hub.leave(client));
    socket.on("data", (chunk) => {
      try {
        for (const line of reader.take(chunk)) handle(client, line);
      } catch (error) {
        hub.log(`connection of ${client.uin || "nobody"} closed: ${error}`);
        socket.destroy();
      }
    });
    socket.resume();
    hello(session, hub, client);
  }

  function handle(client: Client, { code, fields }: ReceivedLine): void {
    const call: Call = { hub, store, client, data: fields };
    const handler = handlers.get(code);
    if (!handler || (!client.uin && !BEFORE_LOGIN.has(code))) {
      hub.log(`command ${code} is not served`);
      return;
    }
    try {
      handler(call);
    } catch (error) {
      report(call, error);
      if (LOGINS.has(code) && error instanceof Refusal) client.socket.end();
    }
  }

  return {
    port: (server.address() as AddressInfo).port,
    uin: (login) => store.row<{ uin: number }>("SELECT uin FROM people WHERE login = ?", login)?.uin ?? 0,
    async close() {
      const closed = once(server, "close");
      server.close();
      for (const socket of sockets) socket.destroy();
      await closed;
      store.close();
    },
  };
}
