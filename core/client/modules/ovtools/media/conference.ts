/**
 * This client's participation in one media conference: it joins, has the one connection to the media service, plays the
 * other members, and rejoins when the connection is lost for a while. It begins with `enter` and ends once, with `end`.
 */
import { ovConst } from "../../../source/service/ovConst.ts";
import type { ServerMessages } from "../../../source/service/serverMessages/index.ts";
import { CMD } from "../../cmd/cmd.ts";
import { askServer } from "../other/askServer.ts";
import type { EventArgs, RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";
import { chosenDevices, setSpeaker } from "./callMedia.ts";
import { isSameConnection, MediaConfCmd, type MediaConfCmdCode } from "./confSignals.ts";
import { type MediaKind, ovMediaSession } from "./mediaSession.ts";

export type ConferenceReply = ServerMessages[typeof CMD.sc_media_conf_join];

export interface ConferenceOptions {
  root: RootScope;
  uid: number;
  /** Called when the participation ends without the user having left. */
  ended(reason?: string): void;
}

/** The member who sends a video, and the `mid` of the transceiver that carries it. */
export interface PictureSource {
  owner: number;
  mid: string | undefined;
}

/** How long a new connection may take, and how long a lost one may take to recover, before the client rejoins. */
const timeoutsMs = { connect: 20_000, recover: 10_000 };

const isUp = (state: RTCIceConnectionState) => state === "connected" || state === "completed";

export abstract class OvConference {
  readonly uid: number;
  readonly kind: MediaKind;
  protected readonly root: RootScope;
  /** Aborted when the participation ends. */
  readonly over: AbortSignal;
  /**
   * Called with true when the connection is lost, and with false when it is restored. In between, the others can't hear
   * the user.
   */
  onConnectionChange: (isBroken: boolean) => void = () => {};
  protected connection: RTCPeerConnection | undefined;
  readonly #options: ConferenceOptions;
  readonly #closing = new AbortController();
  readonly #speakers = new Map<MediaStreamTrack, HTMLAudioElement>();
  readonly #speaker = { isMuted: false, device: chosenDevices().speaker };
  #token = 0;
  #isInside = false;
  #needsOffer = false;
  #pendingCandidates: RTCIceCandidateInit[] = [];
  #rejoinTimer: ReturnType<typeof setTimeout> | undefined;
  /** Descriptions are created and applied one at a time. */
  #queue: Promise<void> = Promise.resolve();

  constructor(kind: MediaKind, options: ConferenceOptions) {
    this.kind = kind;
    this.uid = options.uid;
    this.root = options.root;
    this.over = this.#closing.signal;
    this.#options = options;
  }

  /** Adds what this side sends to a new connection. */
  protected abstract prepare(connection: RTCPeerConnection): void;
  /** Called when this side has sent an offer. */
  protected onOfferSent(): void {}
  /** Called when the service has answered an offer. */
  protected onAnswer(): void {}
  /** Called when another member's video arrives. The signal is aborted when the video ends. */
  protected onVideoTrack(_track: MediaStreamTrack, _from: PictureSource, _ended: AbortSignal): void {}
  /** Closes the devices that this side has opened. */
  protected release(): void {}

  /**
   * Returns the server's response, or undefined if another call uses the devices or the participation has ended
   * meanwhile.
   */
  async enter(): Promise<ConferenceReply | undefined> {
    this.#token = ovMediaSession.acquire(this.kind, this.uid);
    if (!this.#token) {
      this.end();
      return undefined;
    }
    const { signal } = this.#closing;
    this.root.$on("sc_media_conf", (_event, [message]) => this.#onSignal(message), { signal });
    this.root.$on("media_conf_leave", (_event, [who]) => this.#onLeave(who), { signal });
    navigator.mediaDevices.addEventListener("devicechange", () => this.#applySinks(), { signal });
    // A reload of the page loses this conference, so the server has to know that the user has left.
    addEventListener("pagehide", () => this.leave(), { signal });
    return this.#join();
  }

  get isInside(): boolean {
    return this.#isInside;
  }

  /** Ends the participation at the user's request, and notifies the server. */
  leave(): void {
    if (this.over.aborted) return;
    this.root.SendCMDToServer([CMD.cs_media_conf_leave, ovConst.SessionID, this.uid]);
    this.end();
  }

  /** Closes everything without notifying the server. Idempotent. */
  end(): void {
    if (this.over.aborted) return;
    this.#closing.abort();
    this.#hangUp();
    this.release();
    ovMediaSession.release(this.#token);
    this.log("end call");
  }

  get isSpeakerMuted(): boolean {
    return this.#speaker.isMuted;
  }

  muteSpeaker(isMuted: boolean): void {
    this.#speaker.isMuted = isMuted;
    for (const element of this.#speakers.values()) element.muted = isMuted;
  }

  setSpeakerSink(device: string): void {
    this.#speaker.device = device;
    this.#applySinks();
  }

  protected sendToService(cmd: MediaConfCmdCode, data: object): void {
    const message = JSON.stringify({ UID: String(this.uid), cmd, Data: { ...data, uin: ovConst.UserInfo.UIN } });
    this.root.SendCMDToServer([CMD.cs_media_conf, ovConst.SessionID, message]);
  }

  protected log(line: string): void {
    console.log(`[${this.kind}] ${line}`);
  }

  /** Sends a new offer, because what this side sends has changed. */
  protected negotiate(): void {
    this.#needsOffer = true;
    this.#enqueue((connection) => this.#offer(connection));
  }

  async #join(): Promise<ConferenceReply | undefined> {
    const token = this.#token;
    const reply = await this.#requestJoin();
    if (this.over.aborted || token !== this.#token) return undefined;
    if (!reply) {
      this.log("join response timeout, releasing joinPending");
      this.leave();
      this.#options.ended("timeout");
      return undefined;
    }
    this.#isInside = true;
    ovMediaSession.activate(token);
    this.#connect(reply);
    return reply;
  }

  #requestJoin(): Promise<ConferenceReply | undefined> {
    const asked = new AbortController();
    const end = () => asked.abort();
    this.root.$on("serverRefused", end, asked);
    const signal = AbortSignal.any([asked.signal, this.over]);
    return askServer(this.root, [CMD.cs_media_conf_join, this.uid], { confUID: this.uid, signal }).finally(end);
  }

  #connect(reply: ConferenceReply): void {
    const iceTransportPolicy = ovConst.ClientSettings.IceTransportPolicy === "relay" ? "relay" : "all";
    const iceServers = ovService.makeIceServers(reply);
    // Logged without the credentials of the servers.
    this.log(
      `Start call config: ${JSON.stringify({ iceTransportPolicy, urls: iceServers.flatMap(({ urls }) => urls) })}`,
    );
    const connection = new RTCPeerConnection({ iceServers, iceTransportPolicy, bundlePolicy: "max-bundle" });
    this.connection = connection;
    connection.addEventListener("icecandidate", ({ candidate }) => {
      if (candidate) this.sendToService(MediaConfCmd.sendICE, { ice: candidate });
    });
    connection.addEventListener("track", ({ track, streams: [stream] }) => this.#onTrack(track, stream));
    connection.addEventListener("iceconnectionstatechange", () => this.#onIceStateChange(connection));
    this.#rejoinTimer = setTimeout(() => this.#rejoin("no ICE connection"), timeoutsMs.connect);
    this.prepare(connection);
    this.negotiate();
  }

  #hangUp(): void {
    clearTimeout(this.#rejoinTimer);
    this.#rejoinTimer = undefined;
    const { connection } = this;
    this.connection = undefined;
    this.#pendingCandidates = [];
    this.#queue = Promise.resolve();
    for (const [track] of this.#speakers) this.#stopPlaying(track);
    connection?.close();
  }

  #onIceStateChange({ iceConnectionState }: RTCPeerConnection): void {
    this.log(`ice: ${iceConnectionState}`);
    if (isUp(iceConnectionState)) {
      clearTimeout(this.#rejoinTimer);
      this.#rejoinTimer = undefined;
      this.onConnectionChange(false);
    } else if (iceConnectionState === "disconnected" || iceConnectionState === "failed") {
      this.#rejoinTimer ??= setTimeout(() => this.#rejoin("ICE disconnected >= 10s"), timeoutsMs.recover);
      this.onConnectionChange(true);
    }
  }

  /** Joins again with a new connection. The user's devices and choices are kept. */
  #rejoin(reason: string): void {
    this.log(`${reason}, full rejoin`);
    this.#hangUp();
    this.#token = ovMediaSession.renew(this.#token);
    void this.#join();
  }

  #onSignal({ UID, cmd, Data }: EventArgs<"sc_media_conf">[0]): void {
    if (UID !== this.uid) return;
    if (cmd === MediaConfCmd.receiveOffer) {
      this.#enqueue((connection) => this.#answer(connection, Data.offer as RTCSessionDescriptionInit));
    } else if (cmd === MediaConfCmd.receiveAnswer) {
      this.#enqueue(async (connection) => {
        await connection.setRemoteDescription(Data.answer as RTCSessionDescriptionInit);
        await this.#addPendingCandidates(connection);
        this.onAnswer();
        await this.#offer(connection);
      });
    } else if (cmd === MediaConfCmd.receiveICE) {
      this.#enqueue(async (connection) => {
        this.#pendingCandidates.push(Data.ice as RTCIceCandidateInit);
        if (connection.remoteDescription) await this.#addPendingCandidates(connection);
      });
    } else if (cmd === MediaConfCmd.disconnect) {
      this.log(`Client disconnected: ${JSON.stringify(Data)}`);
    }
  }

  /** Until the server has admitted this client, such a notification belongs to an earlier participation. */
  #onLeave({ UIN, UID, CID }: EventArgs<"media_conf_leave">[0]): void {
    const isHere = ovService.IM(UIN) && isSameConnection(CID, ovConst.UserInfo.CID);
    if (!this.#isInside || !isHere || UID !== this.uid) return;
    this.end();
    this.#options.ended();
  }

  /** Queues work on the connection. It is skipped if the connection has been replaced by then. */
  #enqueue(work: (connection: RTCPeerConnection) => Promise<void>): void {
    const { connection } = this;
    if (!connection) return;
    this.#queue = this.#queue
      .then(() => (this.connection === connection ? work(connection) : undefined))
      .catch((failure) => {
        if (this.connection === connection) console.error(`[${this.kind}] signaling op error: ${failure}`);
      });
  }

  async #offer(connection: RTCPeerConnection): Promise<void> {
    if (!this.#needsOffer || connection.signalingState !== "stable") return;
    this.#needsOffer = false;
    await connection.setLocalDescription(await connection.createOffer());
    this.sendToService(MediaConfCmd.sendOffer, { offer: connection.localDescription });
    this.onOfferSent();
  }

  async #answer(connection: RTCPeerConnection, offer: RTCSessionDescriptionInit): Promise<void> {
    // Both sides have sent an offer. The service has dropped this side's, so it is sent again after the answer.
    if (connection.signalingState === "have-local-offer") this.#needsOffer = true;
    await connection.setRemoteDescription(offer);
    await this.#addPendingCandidates(connection);
    await connection.setLocalDescription(await connection.createAnswer());
    this.sendToService(MediaConfCmd.sendAnswer, { answer: connection.localDescription });
    await this.#offer(connection);
  }

  async #addPendingCandidates(connection: RTCPeerConnection): Promise<void> {
    for (const candidate of this.#pendingCandidates.splice(0)) {
      await connection.addIceCandidate(candidate).catch((failure) => this.log(`candidate refused: ${failure}`));
    }
  }

  /**
   * The video ends with its track, or when the track is removed from its stream: the service may reuse the transceiver.
   */
  #onTrack(track: MediaStreamTrack, stream: MediaStream | undefined): void {
    const ended = new AbortController();
    const { signal } = ended;
    const end = () => ended.abort();
    track.addEventListener("ended", end, { signal });
    stream?.addEventListener("removetrack", (removed) => removed.track === track && end(), { signal });
    this.over.addEventListener("abort", end, { signal });
    if (track.kind === "video") {
      const source = sourceOf(track, stream);
      if (source) this.onVideoTrack(track, source, signal);
      else this.log("video track without owner id, ignored");
      return;
    }
    this.#play(track);
    signal.addEventListener("abort", () => this.#stopPlaying(track));
  }

  #play(track: MediaStreamTrack): void {
    this.#stopPlaying(track);
    const element = new Audio();
    element.srcObject = new MediaStream([track]);
    element.muted = this.#speaker.isMuted;
    this.#speakers.set(track, element);
    this.#applySink(element);
    element.play().catch((failure: Error) => {
      if (failure.name !== "AbortError") this.log(`remote audio: ${failure}`);
    });
  }

  #stopPlaying(track: MediaStreamTrack): void {
    const element = this.#speakers.get(track);
    if (!element) return;
    this.#speakers.delete(track);
    element.pause();
    element.srcObject = null;
  }

  #applySinks(): void {
    for (const element of this.#speakers.values()) this.#applySink(element);
  }

  #applySink(element: HTMLAudioElement): void {
    setSpeaker(element, this.#speaker.device).catch((failure) => this.log(`the speaker can't be used: ${failure}`));
  }
}

/** Reads the owner from the names that the service gives to forwarded media, such as "stream-15" and "video-15-2". */
function sourceOf(track: MediaStreamTrack, stream: MediaStream | undefined): PictureSource | undefined {
  const [, named, mid] = /^video-(\d+)-(.+)$/.exec(track.id) ?? [];
  const owner = Number(/^stream-(\d+)$/.exec(stream?.id ?? "")?.[1] ?? named);
  return owner ? { owner, mid } : undefined;
}
