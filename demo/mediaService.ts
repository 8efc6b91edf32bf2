import type { RTCPeerConnection, RTCRtpTransceiver } from "werift";

type Werift = typeof import("werift");

/** Commands for the signalling between clients and this service. */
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
type SendSignal = (cmd: string, data: object) => void;

/** A member of a conference, with the tracks that they send and receive. */
class Member {
  readonly uin: number;
  readonly send: SendSignal;
  readonly connection: RTCPeerConnection;
  /** ID of the transceiver with the member's small video, which everyone gets. */
  small = "";
  /** Members who get this member's large video. */
  readonly viewers = new Set<number>();
  /** Forwarded tracks of other members: the sender's transceiver, and the one to this member. */
  readonly forwarded = new Map<RTCRtpTransceiver, { transceiver: RTCRtpTransceiver; end(): void }>();
  #queue: Promise<void> = Promise.resolve();

  constructor(uin: number, send: SendSignal, connection: RTCPeerConnection) {
    this.uin = uin;
    this.send = send;
    this.connection = connection;
  }

  /** Creates and applies descriptions one after the other. */
  enqueue(work: () => Promise<void>, failed: (error: unknown) => void): void {
    this.#queue = this.#queue.then(work).catch(failed);
  }

  close(): void {
    for (const { end } of this.forwarded.values()) end();
    void this.connection.close();
  }
}

/** Forwards the sound and video of a conference. The WebRTC library is loaded with the first member. */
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

  /** Adds a member. If a device enters again, it gets a new connection. */
  enter(device: object, uin: number, send: SendSignal): void {
    this.leave(device);
    void this.#werift().then((werift) => {
      if (!this.#isClosed) this.#members.set(device, new Member(uin, send, connect(werift)));
    });
  }

  onSignal(device: object, signal: Signal): void {
    void this.#werift().then((werift) => {
      const member = this.#members.get(device);
      member?.enqueue(async () => {
        const hasChanged = await this.#apply(member, signal);
        if (hasChanged) this.#updateAll(werift);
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

  /** Applies a signal. Returns whether the forwarded tracks may have changed. */
  async #apply(member: Member, { cmd, data }: Signal): Promise<boolean> {
    const { connection, send } = member;
    switch (cmd) {
      case signals.offer:
        // Both sides have sent an offer. The client answers the service's offer, and then sends its own again.
        if (connection.signalingState !== "stable") return false;
        await connection.setRemoteDescription(data.offer as never);
        await connection.setLocalDescription(await connection.createAnswer());
        send(signals.serviceAnswer, { answer: connection.localDescription });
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
    for (const member of this.#members.values()) member.enqueue(() => this.#update(werift, member), this.#failed);
  }

  /** Adds and removes the forwarded tracks of a member. */
  async #update(werift: Werift, member: Member): Promise<void> {
    const { connection, forwarded, send } = member;
    if (this.#isClosed || !connection.remoteDescription || connection.signalingState !== "stable") return;
    const others = [...this.#members.values()].filter((other) => other !== member);
    const wanted = new Map(
      others.flatMap((other) => this.#shown(other, member).map((transceiver) => [transceiver, other.uin] as const)),
    );
    const removed = [...forwarded].filter(([source]) => !wanted.has(source));
    const added = [...wanted].filter(([source]) => !forwarded.has(source));
    for (const [source, { transceiver, end }] of removed) {
      end();
      forwarded.delete(source);
      // The client may send a track of its own on this transceiver.
      if (transceiver.currentDirection === "sendrecv") transceiver.direction = "recvonly";
      else transceiver.stop();
    }
    for (const [source, uin] of added) forwarded.set(source, forward(werift, connection, uin, source));
    if (!removed.length && !added.length) return;
    await connection.setLocalDescription(await connection.createOffer());
    send(signals.serviceOffer, { offer: connection.localDescription });
  }

  /** Returns the tracks that another member gets: all of a webinar, else the sound, the small and the requested video. */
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

/** Forwards a track of another member, labelled with their number. */
function forward(
  { MediaStream, MediaStreamTrack }: Werift,
  connection: RTCPeerConnection,
  uin: number,
  { kind, mid, receiver }: RTCRtpTransceiver,
) {
  const copy = new MediaStreamTrack({ kind });
  // In both directions, as the browser may use this transceiver for its own next track.
  const transceiver = connection.addTransceiver(copy, {
    direction: "sendrecv",
    streams: [new MediaStream({ id: `stream-${uin}` })],
  });
  Object.assign(transceiver.sender, { trackId: `${kind}-${uin}-${mid}` });
  const { track } = receiver;
  const { unSubscribe: end } = track.onReceiveRtp.subscribe((packet) => copy.writeRtp(packet.clone()));
  const askKeyFrame = () => kind === "video" && track.ssrc && void receiver.sendRtcpPLI(track.ssrc);
  transceiver.sender.onReady.subscribe(askKeyFrame);
  transceiver.sender.onKeyFrameRequest.subscribe(askKeyFrame);
  return { transceiver, end };
}
