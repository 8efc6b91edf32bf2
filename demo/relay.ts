import { randomBytes } from "node:crypto";
import { createSocket, type RemoteInfo, type Socket } from "node:dgram";
import { once } from "node:events";
import { type AddressInfo, isIPv4 } from "node:net";
import { networkInterfaces } from "node:os";

type Codec = typeof import("werift");
type Frame = InstanceType<Codec["Message"]>;
type Address = [host: string, port: number];

const realm = "orvane";
const lifetimeSeconds = 600;

/** What a client needs to use the relay. The server sends it with each call. */
export interface RelayAccess {
  TURNPort: number;
  UserName: string;
  Credential: string;
}

/**
 * The relay for calls between clients that can't reach each other: STUN and TURN over UDP. Its library is loaded with
 * the first request.
 */
export class Relay {
  readonly access: RelayAccess;
  /** Whether all packets are dropped, as if a cable were unplugged. */
  isCut = false;
  readonly #socket: Socket;
  readonly #host: string;
  readonly #clients = new Map<string, RelayClient>();
  #queue: Promise<void> = Promise.resolve();

  static async start(host: string): Promise<Relay> {
    const socket = createSocket("udp4").bind(0, isIPv4(host) ? host : undefined);
    await once(socket, "listening");
    return new Relay(socket, isIPv4(host) && host !== "0.0.0.0" ? host : ownAddress());
  }

  private constructor(socket: Socket, host: string) {
    this.#socket = socket;
    this.#host = host;
    const { port } = socket.address() as AddressInfo;
    this.access = { TURNPort: port, UserName: "demo", Credential: randomBytes(12).toString("hex") };
    let codec: Codec | undefined;
    socket.on("message", (bytes, from) => {
      if (this.isCut) return;
      if (codec) return this.#client(codec, from).receive(bytes);
      this.#queue = this.#queue.then(async () => {
        codec ??= await import("werift");
        this.#client(codec, from).receive(bytes);
      });
    });
  }

  close(): void {
    this.#socket.close();
    for (const client of this.#clients.values()) client.close();
  }

  #client(codec: Codec, { address, port }: RemoteInfo): RelayClient {
    const name = `${address}:${port}`;
    const known = this.#clients.get(name);
    if (known) return known;
    const reply = (bytes: Buffer) => this.#socket.send(bytes, port, address);
    const client = new RelayClient(codec, { access: this.access, host: this.#host, from: [address, port], reply });
    this.#clients.set(name, client);
    return client;
  }
}

interface RelayClientOptions {
  access: RelayAccess;
  host: string;
  from: Address;
  reply(bytes: Buffer): void;
}

/** A client of the relay, with the port at which others reach it. */
class RelayClient {
  readonly #codec: Codec;
  readonly #options: RelayClientOptions;
  readonly #key: Buffer;
  #relay: Socket | undefined;
  /** Addresses of other clients, by channel number. */
  readonly #channels = new Map<number, Address>();

  constructor(codec: Codec, options: RelayClientOptions) {
    this.#codec = codec;
    this.#options = options;
    this.#key = codec.makeIntegrityKey(options.access.UserName, realm, options.access.Credential);
  }

  receive(bytes: Buffer): void {
    const { parseMessage, methods, classes } = this.#codec;
    // Not a STUN message, but data for a channel.
    if ((bytes[0] ?? 0) > 63) {
      this.#sendToPeer(bytes.subarray(4, 4 + bytes.readUInt16BE(2)), this.#channels.get(bytes.readUInt16BE(0)));
      return;
    }
    const request = parseMessage(bytes);
    if (request?.messageMethod === methods.SEND) {
      this.#sendToPeer(request.getAttributeValue("DATA"), request.getAttributeValue("XOR-PEER-ADDRESS"));
    } else if (request?.messageClass === classes.REQUEST) {
      const isOpen = request.messageMethod === methods.BINDING || this.#isSigned(request, bytes);
      void (isOpen ? this.#answer(request) : this.#refuse(request));
    }
  }

  close(): void {
    this.#relay?.close();
    this.#relay = undefined;
  }

  #isSigned(request: Frame, bytes: Buffer): boolean {
    return Boolean(request.getAttributeValue("MESSAGE-INTEGRITY") && this.#codec.parseMessage(bytes, this.#key));
  }

  #refuse({ messageMethod, transactionId }: Frame): void {
    const refusal = new this.#codec.Message(messageMethod, this.#codec.classes.ERROR, transactionId)
      .setAttribute("ERROR-CODE", [401, "Unauthorized"])
      .setAttribute("REALM", realm)
      .setAttribute("NONCE", Buffer.from("1"));
    this.#options.reply(refusal.bytes);
  }

  async #answer(request: Frame): Promise<void> {
    const { Message, methods, classes } = this.#codec;
    const { from, host, reply } = this.#options;
    const { messageMethod: method, transactionId } = request;
    const answer = new Message(method, classes.RESPONSE, transactionId).setAttribute("XOR-MAPPED-ADDRESS", from);
    if (method === methods.BINDING) return reply(answer.bytes);
    if (method === methods.ALLOCATE) answer.setAttribute("XOR-RELAYED-ADDRESS", [host, await this.#allocate()]);
    if (method === methods.CHANNEL_BIND) {
      this.#channels.set(request.getAttributeValue("CHANNEL-NUMBER"), request.getAttributeValue("XOR-PEER-ADDRESS"));
    }
    const wanted = request.getAttributeValue("LIFETIME") ?? lifetimeSeconds;
    if (method === methods.REFRESH && !wanted) this.close();
    reply(answer.setAttribute("LIFETIME", wanted).addMessageIntegrity(this.#key).bytes);
  }

  async #allocate(): Promise<number> {
    if (!this.#relay) {
      this.#relay = createSocket("udp4").bind(0);
      this.#relay.on("message", (data, { address, port }) => this.#deliver(data, [address, port]));
      await once(this.#relay, "listening");
    }
    return this.#relay.address().port;
  }

  /** Sends data from another client to this one. */
  #deliver(data: Buffer, from: Address): void {
    const { Message, methods, classes } = this.#codec;
    const [channel] = [...this.#channels].find(([, partner]) => `${partner}` === `${from}`) ?? [];
    if (channel === undefined) {
      const indication = new Message(methods.DATA, classes.INDICATION);
      this.#options.reply(indication.setAttribute("XOR-PEER-ADDRESS", from).setAttribute("DATA", data).bytes);
      return;
    }
    const head = Buffer.alloc(4);
    head.writeUInt16BE(channel, 0);
    head.writeUInt16BE(data.length, 2);
    this.#options.reply(Buffer.concat([head, data]));
  }

  #sendToPeer(data: Buffer, to: Address | undefined): void {
    if (to) this.#relay?.send(data, to[1], to[0]);
  }
}

/** Returns the address at which other computers reach this one. */
function ownAddress(): string {
  const addresses = Object.values(networkInterfaces()).flatMap((list) => list ?? []);
  return addresses.find(({ family, internal }) => family === "IPv4" && !internal)?.address ?? "127.0.0.1";
}
