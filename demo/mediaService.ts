import type { RTCPeerConnection, RTCRtpTransceiver } from "werift";

type Werift = typeof import("werift");

/** What clients and service tell each other about the connection. */
const signals = {
  offer: "0001",
  answer: "0002",
  candidate: "0003",
  serviceOffer: "0004",
  serviceAnswer: "0005",
  serviceCandidate: "0006",
  largeVideo: "0022",
} as const;

interface Signal {
  cmd: string;
  data: Record<string, unknown>;
}
type Say = (cmd: string, data: object) => void;

/** One member of a conference: what comes from him, and what is passed on to him. */
class Member {
  readonly uin: number;
  readonly say: Say;
  readonly connection: RTCPeerConnection;
  /** The line of his small video, which everybody gets. */
  small = "";
  /** Who gets his large video. */
  readonly viewers = new Set<number>();
  /** His lines by the lines of others that they pass on. */
  readonly passed = new Map<RTCRtpTransceiver, { line: RTCRtpTransceiver; end(): void }>();
  #turn: Promise<void> = Promise.resolve();

  constructor(uin: number, say: Say, connection: RTCPeerConnection) {
    this.uin = uin;
    this.say = say;
    this.connection = connection;
  }

  /** Descriptions are made and applied one after the other. */
  next(work: () => Promise<void>, failed: (error: unknown) => void): void {
    this.#turn = this.#turn.then(work).catch(failed);
  }

  close(): void {
    for (const { end } of this.passed.values()) end();
    void this.connection.close();
  }
}

/** Forwards the sound and the pictures of one conference. Its library is loaded with the first member. */
export class MediaRoom {
  readonly #isWebinar: boolean;
  readonly #log: (line: string) => void;
  readonly #members = new Map<object, Member>();
  #loaded: Promise<Werift> | undefined;
  #isClosed = false;

  constructor(isWebinar: boolean, log: (line: string) => void) {
    this.#isWebinar = isWebinar;
    this.#log = log;
  }

  /** Whoever enters again begins anew. */
  enter(device: object, uin: number, say: Say): void {
    this.leave(device);
    void this.#werift().then((werift) => {
      if (!this.#isClosed) this.#members.set(device, new Member(uin, say, connect(werift)));
    });
  }

  hear(device: object, signal: Signal): void {
    void this.#werift().then((werift) => {
      const member = this.#members.get(device);
      member?.next(async () => {
        const isNews = await this.#apply(member, signal);
        if (isNews) this.#updateAll(werift);
      }, this.#failed);
    });
  }

  leave(device: object): void {
    void this.#loaded?.then((werift) => {
      this.#members.get(device)?.close();
      if (this.#members.delete(device)) this.#updateAll(werift);
    });
  }

  close(): void {
    this.#isClosed = true;
    for (const member of this.#members.values()) member.close();
    this.#members.clear();
  }

  #werift(): Promise<Werift> {
    this.#loaded ??= import("werift");
    return this.#loaded;
  }

  readonly #failed = (error: unknown) => this.#log(`media service: ${error}`);

  /** Answers whether something else is to be passed on now. */
  async #apply(member: Member, { cmd, data }: Signal): Promise<boolean> {
    const { connection, say } = member;
    switch (cmd) {
      case signals.offer:
        // Offers have crossed: the client answers that of the service, and then offers again.
        if (connection.signalingState !== "stable") return false;
        await connection.setRemoteDescription(data.offer as never);
        await connection.setLocalDescription(await connection.createAnswer());
        say(signals.serviceAnswer, { answer: connection.localDescription });
        return true;
      case signals.answer:
        await connection.setRemoteDescription(data.answer as never);
        return true;
      case signals.candidate:
      case signals.serviceCandidate:
        await connection.addIceCandidate(data.ice as never);
        return false;
      case signals.largeVideo:
        this.#setLargeVideo(member, data);
        return true;
      default:
        return false;
    }
  }

  #setLargeVideo(member: Member, { op, mid, source_uin }: Signal["data"]): void {
    const source = [...this.#members.values()].find(({ uin }) => uin === Number(source_uin));
    if (op === "small") member.small = String(mid);
    else if (op === "off") member.viewers.clear();
    else if (op === "sub") source?.viewers.add(member.uin);
    else if (op === "unsub") source?.viewers.delete(member.uin);
  }

  #updateAll(werift: Werift): void {
    for (const member of this.#members.values()) member.next(() => this.#update(werift, member), this.#failed);
  }

  /** Offers a member what there is for him now. */
  async #update(werift: Werift, member: Member): Promise<void> {
    const { connection, passed, say } = member;
    if (this.#isClosed || !connection.remoteDescription || connection.signalingState !== "stable") return;
    const others = [...this.#members.values()].filter((other) => other !== member);
    const wanted = new Map(
      others.flatMap((other) => this.#shown(other, member).map((line) => [line, other.uin] as const)),
    );
    const gone = [...passed].filter(([source]) => !wanted.has(source));
    const fresh = [...wanted].filter(([source]) => !passed.has(source));
    for (const [source, { line, end }] of gone) {
      end();
      passed.delete(source);
      // The client may send something of its own on the line.
      if (line.currentDirection === "sendrecv") line.direction = "recvonly";
      else line.stop();
    }
    for (const [source, uin] of fresh) passed.set(source, forward(werift, connection, uin, source));
    if (!gone.length && !fresh.length) return;
    await connection.setLocalDescription(await connection.createOffer());
    say(signals.serviceOffer, { offer: connection.localDescription });
  }

  /** The lines of a member that another one gets: of the videos only those that he asked for. */
  #shown({ connection, small, viewers }: Member, viewer: Member): RTCRtpTransceiver[] {
    return connection.getTransceivers().filter(({ currentDirection, kind, mid }) => {
      const isWanted = kind === "audio" || this.#isWebinar || mid === small || viewers.has(viewer.uin);
      return currentDirection?.includes("recv") && isWanted;
    });
  }
}

function connect({ RTCPeerConnection, useOPUS, useVP8 }: Werift): RTCPeerConnection {
  return new RTCPeerConnection({
    codecs: { audio: [useOPUS()], video: [useVP8()] },
    iceServers: [],
    iceUseDefaultStunServer: false,
    iceAdditionalHostAddresses: ["127.0.0.1"],
    bundlePolicy: "max-bundle",
    compatibility: "standard",
  });
}

/** Passes on what comes on a line of somebody else, under his name. */
function forward(
  { MediaStream, MediaStreamTrack }: Werift,
  connection: RTCPeerConnection,
  uin: number,
  { kind, mid, receiver }: RTCRtpTransceiver,
) {
  const copy = new MediaStreamTrack({ kind });
  // Both ways: the browser may put its own next track on this line.
  const line = connection.addTransceiver(copy, {
    direction: "sendrecv",
    streams: [new MediaStream({ id: `stream-${uin}` })],
  });
  Object.assign(line.sender, { trackId: `${kind}-${uin}-${mid}` });
  const { track } = receiver;
  const { unSubscribe: end } = track.onReceiveRtp.subscribe((packet) => copy.writeRtp(packet.clone()));
  const askKeyFrame = () => kind === "video" && track.ssrc && void receiver.sendRtcpPLI(track.ssrc);
  line.sender.onReady.subscribe(askKeyFrame);
  line.sender.onKeyFrameRequest.subscribe(askKeyFrame);
  return { line, end };
}
