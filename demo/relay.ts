import { randomBytes } from "node:crypto";
import { createSocket, type RemoteInfo, type Socket } from "node:dgram";
import { once } from "node:events";
import { type AddressInfo, isIPv4 } from "node:net";
import { networkInterfaces } from "node:os";

type Codec = typeof import("werift");
type Frame = InstanceType<Codec["Message"]>;
type Address = [host: string, port: number];

const realm = "orvane";
const lifetime = 600;

/** What a client needs to use the relay, as the server tells it with a call. */
export interface RelayAccess {
  TURNPort: number;
  UserName: string;
  Credential: string;
}

/**
 * The relay for calls whose clients can't reach each other: STUN and TURN over UDP. Its library is loaded when the first
 * client asks something.
 */
export class Relay {
  readonly access: RelayAccess;
  /** Nothing goes through, as when a cable is pulled out. */
  isCut = false;
  readonly #socket: Socket;
  readonly #host: string;
  readonly #guests = new Map<string, Guest>();
  #turn: Promise<void> = Promise.resolve();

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
      if (codec) return this.#guest(codec, from).take(bytes);
      this.#turn = this.#turn.then(async () => {
        codec ??= await import("werift");
        this.#guest(codec, from).take(bytes);
      });
    });
  }

  close(): void {
    this.#socket.close();
    for (const guest of this.#guests.values()) guest.close();
  }

  #guest(codec: Codec, { address, port }: RemoteInfo): Guest {
    const name = `${address}:${port}`;
    const known = this.#guests.get(name);
    if (known) return known;
    const reply = (bytes: Buffer) => this.#socket.send(bytes, port, address);
    const guest = new Guest(codec, { access: this.access, host: this.#host, from: [address, port], reply });
    this.#guests.set(name, guest);
    return guest;
  }
}

interface GuestOptions {
  access: RelayAccess;
  host: string;
  from: Address;
  reply(bytes: Buffer): void;
}

/** One client, and the port at which others reach it. */
class Guest {
  readonly #codec: Codec;
  readonly #options: GuestOptions;
  readonly #key: Buffer;
  #relay: Socket | undefined;
  /** Partners by the number that the client gave them. */
  readonly #channels = new Map<number, Address>();

  constructor(codec: Codec, options: GuestOptions) {
    this.#codec = codec;
    this.#options = options;
    this.#key = codec.makeIntegrityKey(options.access.UserName, realm, options.access.Credential);
  }

  take(bytes: Buffer): void {
    const { parseMessage, methods, classes } = this.#codec;
    // What begins so is no message but data for a partner that has a number.
    if ((bytes[0] ?? 0) > 63) {
      this.#pass(bytes.subarray(4, 4 + bytes.readUInt16BE(2)), this.#channels.get(bytes.readUInt16BE(0)));
      return;
    }
    const request = parseMessage(bytes);
    if (request?.messageMethod === methods.SEND) {
      this.#pass(request.getAttributeValue("DATA"), request.getAttributeValue("XOR-PEER-ADDRESS"));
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
    const wanted = request.getAttributeValue("LIFETIME") ?? lifetime;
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

  /** From a partner to the client. */
  #deliver(data: Buffer, from: Address): void {
    const { Message, methods, classes } = this.#codec;
    const [channel] = [...this.#channels].find(([, partner]) => `${partner}` === `${from}`) ?? [];
    if (channel === undefined) {
      const news = new Message(methods.DATA, classes.INDICATION);
      this.#options.reply(news.setAttribute("XOR-PEER-ADDRESS", from).setAttribute("DATA", data).bytes);
      return;
    }
    const head = Buffer.alloc(4);
    head.writeUInt16BE(channel, 0);
    head.writeUInt16BE(data.length, 2);
    this.#options.reply(Buffer.concat([head, data]));
  }

  #pass(data: Buffer, to: Address | undefined): void {
    if (to) this.#relay?.send(data, to[1], to[0]);
  }
}

/** How other computers reach this one. */
function ownAddress(): string {
  const addresses = Object.values(networkInterfaces()).flatMap((list) => list ?? []);
  return addresses.find(({ family, internal }) => family === "IPv4" && !internal)?.address ?? "127.0.0.1";
}
