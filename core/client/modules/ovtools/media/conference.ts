/**
 * The stay of this client in one media conference: it joins, holds the one connection to the media service, plays whom it
 * hears, and joins anew when the line has been gone for a while. A stay begins with `enter` and ends once, with `end`.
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
  /** The stay has ended, for whatever reason but that the user wanted it. */
  ended(reason?: string): void;
}

/** Whose picture it is, and the line on which he sends it. */
export interface PictureSource {
  owner: number;
  mid: string | undefined;
}

/** Milliseconds: until a new line is up, and until one that broke is given up. */
const patience = { newLine: 20_000, line: 10_000 };

const isUp = (state: RTCIceConnectionState) => state === "connected" || state === "completed";

export abstract class OvConference {
  readonly uid: number;
  readonly kind: MediaKind;
  protected readonly root: RootScope;
  /** Aborted when the stay ends. */
  readonly over: AbortSignal;
  /** Until it is restored nobody hears the user. */
  lineBroke: (isBroken: boolean) => void = () => {};
  protected connection: RTCPeerConnection | undefined;
  readonly #options: ConferenceOptions;
  readonly #closing = new AbortController();
  readonly #speakers = new Map<MediaStreamTrack, HTMLAudioElement>();
  readonly #speaker = { isMuted: false, device: chosenDevices().speaker };
  #token = 0;
  #isInside = false;
  #wantsOffer = false;
  #earlyCandidates: RTCIceCandidateInit[] = [];
  #lineTimer: ReturnType<typeof setTimeout> | undefined;
  /** Descriptions are made and applied one after the other. */
  #turn: Promise<void> = Promise.resolve();

  constructor(kind: MediaKind, options: ConferenceOptions) {
    this.kind = kind;
    this.uid = options.uid;
    this.root = options.root;
    this.over = this.#closing.signal;
    this.#options = options;
  }

  /** Puts what this side sends on a new connection. */
  protected abstract prepare(connection: RTCPeerConnection): void;
  /** An offer of this side is on its way. */
  protected offered(): void {}
  /** The service has answered it. */
  protected answered(): void {}
  /** Somebody's picture comes; the signal is aborted when it ends. */
  protected videoCame(_track: MediaStreamTrack, _from: PictureSource, _ended: AbortSignal): void {}
  /** Closes what this side has opened. */
  protected release(): void {}

  /** The server's answer; none when something else holds the media, or the stay ended meanwhile. */
  async enter(): Promise<ConferenceReply | undefined> {
    this.#token = ovMediaSession.acquire(this.kind, this.uid);
    if (!this.#token) {
      this.end();
      return undefined;
    }
    const { signal } = this.#closing;
    this.root.$on("sc_media_conf", (_event, [message]) => this.#hear(message), { signal });
    this.root.$on("media_conf_leave", (_event, [who]) => this.#hearLeave(who), { signal });
    navigator.mediaDevices.addEventListener("devicechange", () => this.#applySinks(), { signal });
    // The page is loaded anew, with nothing of this.
    addEventListener("pagehide", () => this.leave(), { signal });
    return this.#join();
  }

  get isInside(): boolean {
    return this.#isInside;
  }

  /** The user goes. */
  leave(): void {
    if (this.over.aborted) return;
    this.root.SendCMDToServer([CMD.cs_media_conf_leave, ovConst.SessionID, this.uid]);
    this.end();
  }

  /** Closes everything, and tells nobody. */
  end(): void {
    if (this.over.aborted) return;
    this.#closing.abort();
    this.#hangUp();
    this.release();
    ovMediaSession.release(this.#token);
    this.log("end call");
  }

  muteSpeaker(isMuted: boolean): void {
    this.#speaker.isMuted = isMuted;
    for (const element of this.#speakers.values()) element.muted = isMuted;
  }

  setSpeakerSink(device: string): void {
    this.#speaker.device = device;
    this.#applySinks();
  }

  protected say(cmd: MediaConfCmdCode, data: object): void {
    const message = JSON.stringify({ UID: String(this.uid), cmd, Data: { ...data, uin: ovConst.UserInfo.UIN } });
    this.root.SendCMDToServer([CMD.cs_media_conf, ovConst.SessionID, message]);
  }

  protected log(line: string): void {
    console.log(`[${this.kind}] ${line}`);
  }

  /** What this side sends has changed, so that the service must hear of it. */
  protected negotiate(): void {
    this.#wantsOffer = true;
    this.#next((connection) => this.#offer(connection));
  }

  async #join(): Promise<ConferenceReply | undefined> {
    const token = this.#token;
    const reply = await this.#ask();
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

  #ask(): Promise<ConferenceReply | undefined> {
    const asked = new AbortController();
    const end = () => asked.abort();
    this.root.$on("serverRefused", end, asked);
    const signal = AbortSignal.any([asked.signal, this.over]);
    return askServer(this.root, [CMD.cs_media_conf_join, this.uid], { confUID: this.uid, signal }).finally(end);
  }

  #connect(reply: ConferenceReply): void {
    const iceTransportPolicy = ovConst.ClientSettings.IceTransportPolicy === "relay" ? "relay" : "all";
    const iceServers = ovService.makeIceServers(reply);
    // The credential belongs in no log.
    this.log(
      `Start call config: ${JSON.stringify({ iceTransportPolicy, urls: iceServers.flatMap(({ urls }) => urls) })}`,
    );
    const connection = new RTCPeerConnection({ iceServers, iceTransportPolicy, bundlePolicy: "max-bundle" });
    this.connection = connection;
    connection.addEventListener("icecandidate", ({ candidate }) => {
      if (candidate) this.say(MediaConfCmd.sendICE, { ice: candidate });
    });
    connection.addEventListener("track", ({ track, streams: [stream] }) => this.#trackCame(track, stream));
    connection.addEventListener("iceconnectionstatechange", () => this.#watchLine(connection));
    this.#lineTimer = setTimeout(() => this.#rejoin("no ICE connection"), patience.newLine);
    this.prepare(connection);
    this.negotiate();
  }

  #hangUp(): void {
    clearTimeout(this.#lineTimer);
    this.#lineTimer = undefined;
    const { connection } = this;
    this.connection = undefined;
    this.#earlyCandidates = [];
    this.#turn = Promise.resolve();
    for (const [track] of this.#speakers) this.#silence(track);
    connection?.close();
  }

  #watchLine({ iceConnectionState }: RTCPeerConnection): void {
    this.log(`ice: ${iceConnectionState}`);
    if (isUp(iceConnectionState)) {
      clearTimeout(this.#lineTimer);
      this.#lineTimer = undefined;
      this.lineBroke(false);
    } else if (iceConnectionState === "disconnected" || iceConnectionState === "failed") {
      this.#lineTimer ??= setTimeout(() => this.#rejoin("ICE disconnected >= 10s"), patience.line);
      this.lineBroke(true);
    }
  }

  /** The user's devices and choices stay as they are. */
  #rejoin(why: string): void {
    this.log(`${why}, full rejoin`);
    this.#hangUp();
    this.#token = ovMediaSession.renew(this.#token);
    void this.#join();
  }

  #hear({ UID, cmd, Data }: EventArgs<"sc_media_conf">[0]): void {
    if (UID !== this.uid) return;
    if (cmd === MediaConfCmd.receiveOffer) {
      this.#next((connection) => this.#answer(connection, Data.offer as RTCSessionDescriptionInit));
    } else if (cmd === MediaConfCmd.receiveAnswer) {
      this.#next(async (connection) => {
        await connection.setRemoteDescription(Data.answer as RTCSessionDescriptionInit);
        await this.#feedCandidates(connection);
        this.answered();
        await this.#offer(connection);
      });
    } else if (cmd === MediaConfCmd.receiveICE) {
      this.#next(async (connection) => {
        this.#earlyCandidates.push(Data.ice as RTCIceCandidateInit);
        if (connection.remoteDescription) await this.#feedCandidates(connection);
      });
    } else if (cmd === MediaConfCmd.disconnect) {
      this.log(`Client disconnected: ${JSON.stringify(Data)}`);
    }
  }

  /** One that comes while the server has not let this client in belongs to an earlier stay. */
  #hearLeave({ UIN, UID, CID }: EventArgs<"media_conf_leave">[0]): void {
    const isHere = ovService.IM(UIN) && isSameConnection(CID, ovConst.UserInfo.CID);
    if (!this.#isInside || !isHere || UID !== this.uid) return;
    this.end();
    this.#options.ended();
  }

  /** Work for a connection that was replaced meanwhile is dropped. */
  #next(work: (connection: RTCPeerConnection) => Promise<void>): void {
    const { connection } = this;
    if (!connection) return;
    this.#turn = this.#turn
      .then(() => (this.connection === connection ? work(connection) : undefined))
      .catch((failure) => {
        if (this.connection === connection) console.error(`[${this.kind}] signaling op error: ${failure}`);
      });
  }

  async #offer(connection: RTCPeerConnection): Promise<void> {
    if (!this.#wantsOffer || connection.signalingState !== "stable") return;
    this.#wantsOffer = false;
    await connection.setLocalDescription(await connection.createOffer());
    this.say(MediaConfCmd.sendOffer, { offer: connection.localDescription });
    this.offered();
  }

  async #answer(connection: RTCPeerConnection, offer: RTCSessionDescriptionInit): Promise<void> {
    // Both have offered: the service has dropped the offer of this side, which comes again after the answer.
    if (connection.signalingState === "have-local-offer") this.#wantsOffer = true;
    await connection.setRemoteDescription(offer);
    await this.#feedCandidates(connection);
    await connection.setLocalDescription(await connection.createAnswer());
    this.say(MediaConfCmd.sendAnswer, { answer: connection.localDescription });
    await this.#offer(connection);
  }

  async #feedCandidates(connection: RTCPeerConnection): Promise<void> {
    for (const candidate of this.#earlyCandidates.splice(0)) {
      await connection.addIceCandidate(candidate).catch((failure) => this.log(`candidate refused: ${failure}`));
    }
  }

  /** The service ends a track, or only takes it from its stream: the line may carry another one later. */
  #trackCame(track: MediaStreamTrack, stream: MediaStream | undefined): void {
    const ended = new AbortController();
    const { signal } = ended;
    const end = () => ended.abort();
    track.addEventListener("ended", end, { signal });
    stream?.addEventListener("removetrack", (removed) => removed.track === track && end(), { signal });
    this.over.addEventListener("abort", end, { signal });
    if (track.kind === "video") {
      const source = sourceOf(track, stream);
      if (source) this.videoCame(track, source, signal);
      else this.log("video track without owner id, ignored");
      return;
    }
    this.#play(track);
    signal.addEventListener("abort", () => this.#silence(track));
  }

  #play(track: MediaStreamTrack): void {
    this.#silence(track);
    const element = new Audio();
    element.srcObject = new MediaStream([track]);
    element.muted = this.#speaker.isMuted;
    this.#speakers.set(track, element);
    this.#applySink(element);
    element.play().catch((failure: Error) => {
      if (failure.name !== "AbortError") this.log(`remote audio: ${failure}`);
    });
  }

  #silence(track: MediaStreamTrack): void {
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

/** The service names what it forwards after whose it is: "stream-15" and "video-15-2". */
function sourceOf(track: MediaStreamTrack, stream: MediaStream | undefined): PictureSource | undefined {
  const [, named, mid] = /^video-(\d+)-(.+)$/.exec(track.id) ?? [];
  const owner = Number(/^stream-(\d+)$/.exec(stream?.id ?? "")?.[1] ?? named);
  return owner ? { owner, mid } : undefined;
}
