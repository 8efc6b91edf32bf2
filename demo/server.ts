import { once } from "node:events";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { CMD } from "../core/client/modules/cmd/cmd.ts";
import { newsCommands, sendBroadcasts } from "./broadcasts.ts";
import { callCommands, directFileCommands } from "./calls.ts";
import { conferenceCommands, sendConferences } from "./conferences.ts";
import { contactCommands, contactSums } from "./contacts.ts";
import { DemoServer } from "./control.ts";
import { directoryCommands } from "./directory.ts";
import { answerDiscovery } from "./discovery.ts";
import { FileStore, fileCommands } from "./files.ts";
import { startFtpService } from "./ftpService.ts";
import { type Call, Client, type Commands, type Handler, Hub, Refusal, report } from "./hub.ts";
import { mediaConferenceCommands } from "./mediaConferences.ts";
import { messageCommands } from "./messages.ts";
import { addPerson, type NewPerson } from "./people.ts";
import { positionCommands } from "./positions.ts";
import { privateCommands } from "./privateDialogs.ts";
import { Relay } from "./relay.ts";
import { searchCommands } from "./searchHistory.ts";
import { hello, type SessionOptions, sessionCommands } from "./session.ts";
import { Store } from "./store.ts";
import { greet } from "./transport.ts";
import { WebFaults } from "./webFaults.ts";
import { startWebService, type UpdatePackage } from "./webService.ts";
import { LineReader, type ReceivedLine } from "./wire.ts";

export interface ServerOptions extends Partial<Omit<SessionOptions, "ports">> {
  /** By default, a free port. */
  port?: number;
  /** Port of the file service. By default, a free one. */
  webPort?: number;
  /** Port of the file area. By default, a free one. */
  ftpPort?: number;
  /** The address to listen on. By default, only this computer can connect. */
  host?: string;
  /** The database file. By default, all data is in memory. */
  file?: string;
  /** People in a new database. By default ann, boris and olena, whose passwords are their logins. */
  people?: NewPerson[];
  /** Adds more data to a new database. */
  fill?: (hub: Hub, files: FileStore) => void | Promise<void>;
  /** Whether to answer clients that search for servers on the local network. */
  discovery?: boolean;
  /** Update packages for the client, by file name, such as "updatelinux.zip". */
  updates?: Record<string, UpdatePackage>;
  /** How often clients are notified of people who have come online or gone offline, in milliseconds. */
  presenceInterval?: number;
  log?: (line: string) => void;
}

export const TRIAL_PEOPLE: NewPerson[] = [
  { login: "ann", password: "ann", name: "Ann Miller", sex: 2 },
  { login: "boris", password: "boris", name: "Борис Левченко", sex: 1 },
  { login: "olena", password: "olena", name: "Олена Коваль", sex: 2 },
];

const DEFAULTS: Omit<SessionOptions, "ports"> = {
  version: "2026.6.1",
  name: "Orvane demo",
  organisation: "Orvane demo",
  serverPassword: "",
  domain: "DEMO",
  registration: true,
  robotName: "Verla",
  maxUploadMegabytes: 0,
  editMinutes: 60,
  updates: {},
  settings: {},
};

/** Clients ping every ten seconds. After this time without data, a connection is closed. */
const IDLE_TIMEOUT_MS = 120_000;

/** Commands that are accepted before the login. */
const BEFORE_LOGIN = new Set<string>([
  CMD.cs_hello,
  CMD.cs_login,
  CMD.cs_login_by_token,
  CMD.cs_register_new_user,
  CMD.cs_ping,
  CMD.cs_quit,
]);
const LOGINS = new Set<string>([CMD.cs_login, CMD.cs_login_by_token, CMD.cs_register_new_user]);

/**
 * Starts a chat server. A client gets messages, states and conferences once it has sent `cs_login_done`, and the
 * answers to its own requests at any time.
 */
export async function startServer(options: ServerOptions = {}): Promise<DemoServer> {
  const store = new Store(options.file);
  const hub = new Hub(store, options.log ?? (() => {}));
  const files = await FileStore.open(store, options.file);
  const isNew = !store.row("SELECT 1 FROM people LIMIT 1");
  if (isNew) {
    store.together(() => {
      for (const person of options.people ?? TRIAL_PEOPLE) addPerson(store, person);
    });
    await options.fill?.(hub, files);
  }

  const host = options.host ?? "127.0.0.1";
  const settings = { ...DEFAULTS, ...options };
  const webFaults = new WebFaults();
  const web = await startWebService(hub, files, {
    port: options.webPort ?? 0,
    host,
    tls: options.tls,
    maxUploadMegabytes: settings.maxUploadMegabytes,
    updates: settings.updates,
    faults: webFaults,
  });
  const ftp = await startFtpService(hub, files, options.ftpPort ?? 0, host);
  const session: SessionOptions = { ...settings, ports: () => ({ web: web.port, ftp: ftp.port }) };

  const relay = await Relay.start(host);
  const calls = callCommands(hub, relay.access);
  const media = mediaConferenceCommands(hub, relay.access);
  const commands: Commands = {
    ...sessionCommands(session, welcome),
    ...directoryCommands,
    ...contactCommands,
    ...privateCommands,
    ...conferenceCommands,
    ...messageCommands(session.editMinutes),
    ...newsCommands,
    ...searchCommands,
    ...positionCommands,
    ...calls.commands,
    ...directFileCommands,
    ...media.commands,
    ...fileCommands(files, session.maxUploadMegabytes),
  };
  const handlers = new Map<string, Handler>(Object.entries(commands));

  const sockets = new Set<Socket>();
  const server = createServer((socket) => {
    sockets.add(socket);
    socket.setNoDelay(true);
    socket.on("error", (error) => hub.log(`connection: ${error.message}`));
    socket.on("close", () => sockets.delete(socket));
    greet(socket, () => ({ version: session.version, tls: options.tls, refusal: control.connectionRefusal }), serve);
  });
  const control = new DemoServer({ hub, relay, files, sockets, webFaults }, async () => {
    clearInterval(presence);
    discoverySocket?.close();
    const closed = once(server, "close");
    server.close();
    // This ends the calls and conferences of the clients, which are recorded in the database.
    const ended = [...sockets].map((socket) => once(socket.destroy(), "close"));
    relay.close();
    await Promise.all([closed, ...ended, web.close(), ftp.close()]);
    await files.close();
    store.close();
  });
  server.listen(options.port ?? 0, host);
  await once(server, "listening");
  control.port = (server.address() as AddressInfo).port;
  control.webPort = web.port;
  const presence = setInterval(() => hub.tellPresence(), options.presenceInterval ?? 3000);
  const describe = () => ({
    Port: control.port,
    ServName: session.name,
    ServPass: session.serverPassword !== "",
    ...(options.tls ? { Secured: true } : {}),
  });
  const discoverySocket = options.discovery ? await answerDiscovery(host, describe, hub.log) : undefined;
  return control;

  /** Sends a client what it gets as soon as it is ready. */
  function welcome(client: Client): void {
    sendConferences(hub, client);
    client.send(CMD.sc_common_options, {
      MaxSelfMsgEditTime: session.editMinutes,
      MaxUploadFileSize: session.maxUploadMegabytes,
    });
    client.send(CMD.sc_caches, contactSums(hub, client.uin));
    sendBroadcasts(hub, client.uin);
  }

  function serve(socket: Socket): void {
    const client = new Client(socket);
    const reader = new LineReader();
    socket.setTimeout(IDLE_TIMEOUT_MS, () => socket.destroy());
    socket.on("close", () => {
      calls.left(client);
      media.left(client);
      hub.leave(client);
    });
    socket.on("data", (chunk) => {
      try {
        for (const line of reader.take(chunk)) {
          control.faults.meet(client, line, (met, refused) => handle(client, met, refused));
        }
      } catch (error) {
        hub.log(`connection of ${client.uin || "nobody"} closed: ${error}`);
        socket.destroy();
      }
    });
    socket.resume();
    hello(session, hub, client);
  }

  function handle(client: Client, { code, fields }: ReceivedLine, refused?: Refusal): void {
    const call: Call = { hub, store, client, data: fields };
    const handler = handlers.get(code);
    if (!handler || (!client.uin && !BEFORE_LOGIN.has(code))) {
      hub.log(`command ${code} is not served`);
      return;
    }
    try {
      if (refused) throw refused;
      handler(call);
    } catch (error) {
      report(call, error);
      if (LOGINS.has(code) && error instanceof Refusal) client.socket.end();
    }
  }
}
