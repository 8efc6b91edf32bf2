/**
 * The connection of one private call: it applies the descriptions and candidates of the other client, reports its own
 * through hooks, and reconnects when the connection is lost. It never talks to the server, and ends with `hangUp`.
 */

import { noConnection } from "../ovRenderer/messageBodies.ts";
import { CallMedia, type MediaRequest } from "./callMedia.ts";
import { candidateLine, logFailedPairs, logSelectedPair } from "./iceLog.ts";

interface CallHooks {
  /** Descriptions and candidates are sent as JSON. */
  sendOffer(sdp: string): void;
  sendAnswer(sdp: string): void;
  sendCandidate(candidate: string): void;
  /** Called once, when the call is connected for the first time. */
  showMedia(): void;
  /** Called when the connection is lost. Reconnecting has started. */
  onDisconnected(): void;
  onRestoreConnect(): void;
  /** Called when the call has failed and everything is closed. */
  onError(reason: string): void;
}

interface MediaCallOptions extends MediaRequest {
  /** Plays the partner's sound and video. */
  callee: HTMLMediaElement;
  iceServers: RTCIceServer[];
  /** "relay" allows only connections through the relay server. */
  policy: RTCIceTransportPolicy;
  hooks: CallHooks;
}

/**
 * In milliseconds: when an unconnected call ends, how often the connection is retried, and when an ICE check counts as
 * stuck.
 */
const timingMs = { connect: 30_000, retry: 2000, stuck: 3000 };

/** Far more than any real description. Parsing one of several megabytes would block the window for minutes. */
const maxDescriptionLength = 100_000;

function readDescription(sdp: string): RTCSessionDescriptionInit {
  if (sdp.length > maxDescriptionLength) throw new Error("the description is too long");
  return JSON.parse(sdp);
}

const isUp = (state: RTCIceConnectionState) => state === "connected" || state === "completed";

export class MediaCall {
  readonly media: CallMedia;
  /** The tracks that the partner sends. */
  readonly remote = new MediaStream();
  readonly #options: MediaCallOptions;
  #connection: RTCPeerConnection | undefined;
  /** The caller's side makes the offers. */
  #isCaller = false;
  #isOver = false;
  #wasConnected = false;
  #isLost = false;
  /** When the ICE check began (`performance.now()`), or 0 while none is running. */
  #checkingSince = 0;
  #pendingCandidates: RTCIceCandidateInit[] = [];
  #timeout: ReturnType<typeof setTimeout> | undefined;
  #restartTimer: ReturnType<typeof setTimeout> | undefined;
  /** Signals are handled one at a time. */
  #queue: Promise<void> = Promise.resolve();

  constructor(options: MediaCallOptions) {
    this.#options = options;
    this.media = new CallMedia(options, (kind) => this.#transceiverOf(kind)?.sender);
    // The other client may never send a signal.
    this.#startTimeout();
  }

  /** Called when the other client is ready for the offer. */
  recvReady(): void {
    console.log("RECEIVE READY");
    if (this.#isCaller) return;
    this.#isCaller = true;
    this.#enqueue(async () => {
      const connection = await this.#start();
      if (connection) await this.#offer(connection);
      this.#scheduleRestart(timingMs.retry);
    });
  }

  recvOffer(sdp: string): void {
    console.log("RECEIVE OFFER");
    this.#enqueue(async () => {
      const connection = await this.#start();
      // Both sides have sent an offer. The caller's is the valid one.
      if (!connection || (this.#isCaller && connection.signalingState === "have-local-offer")) return;
      try {
        await connection.setRemoteDescription(readDescription(sdp));
        await this.#addPendingCandidates(connection);
        // Also without a microphone: one may be plugged in later.
        const voice = this.#transceiverOf("audio");
        if (voice) voice.direction = "sendrecv";
        await connection.setLocalDescription(await connection.createAnswer());
        this.#options.hooks.sendAnswer(JSON.stringify(connection.localDescription));
      } catch (failure) {
        this.hangUp(`CreateAnswer: ${failure}`);
      }
    });
  }

  recvAnswer(sdp: string): void {
    console.log("RECEIVE ANSWER");
    this.#enqueue(async () => {
      const connection = this.#connection;
      if (!connection) return this.hangUp('error in "RECEIVE ANSWER"');
      try {
        await connection.setRemoteDescription(readDescription(sdp));
        // Both sides now know each other's description, so the check counts as running from here on.
        if (!isUp(connection.iceConnectionState)) this.#checkingSince ||= performance.now();
        await this.#addPendingCandidates(connection);
      } catch (failure) {
        console.warn(`The answer can't be applied: ${failure}`);
      }
    });
  }

  recvCandidate(text: string): void {
    console.log("RECEIVE CANDIDATE");
    this.#enqueue(async () => {
      const candidate: RTCIceCandidateInit = JSON.parse(text);
      if (this.#connection?.remoteDescription) await this.#addCandidate(this.#connection, candidate);
      else this.#pendingCandidates.push(candidate);
    });
  }

  muteSpeaker(isMuted: boolean): void {
    this.#options.callee.muted = isMuted;
  }

  changeSpeakerDevice(id: string): Promise<boolean> {
    return this.media.chooseSpeaker(this.#options.callee, id);
  }

  /** Closes everything. Idempotent. With a reason, the call counts as failed. */
  hangUp(reason?: string): void {
    if (this.#isOver) return;
    this.#isOver = true;
    clearTimeout(this.#timeout);
    clearTimeout(this.#restartTimer);
    this.media.close();
    for (const track of this.remote.getTracks()) track.stop();
    const { callee, hooks } = this.#options;
    callee.pause();
    callee.srcObject = null;
    this.#connection?.close();
    if (reason) hooks.onError(reason);
    // Last, because `analyzecall` ignores what follows it: `onError` logs how the call ended.
    console.log("Hang Up Call");
  }

  /**
   * Ends the call unless it is connected in time. The partner can't hear the user meanwhile, and the user may have
   * walked away: the microphone must not stay open.
   */
  #startTimeout(): void {
    this.#timeout = setTimeout(() => this.hangUp(noConnection), timingMs.connect);
  }

  #enqueue(work: () => Promise<void>): void {
    this.#queue = this.#queue
      .then(() => (this.#isOver ? undefined : work()))
      .catch((failure) => console.error(`A signal of the call failed: ${failure}`));
  }

  #transceiverOf(kind: "audio" | "video"): RTCRtpTransceiver | undefined {
    const transceivers = this.#connection?.getTransceivers() ?? [];
    return transceivers.find(({ sender, receiver }) => (sender.track ?? receiver.track).kind === kind);
  }

  /** Returns the call's only connection, with all tracks that this side sends. */
  async #start(): Promise<RTCPeerConnection | undefined> {
    await this.media.open();
    if (this.#isOver) return undefined;
    const { iceServers, policy } = this.#options;
    // Without `iceCandidatePoolSize`: a pool that is still being filled when the call needs it, as on a busy computer,
    // yields no candidates.
    const config: RTCConfiguration = { iceTransportPolicy: policy, iceServers };
    // Logged without the credentials of the servers.
    console.log(
      `Start call config: ${JSON.stringify({ ...config, iceServers: iceServers.map(({ urls }) => ({ urls })) })}`,
    );
    const connection = this.#connection ?? this.#connect(config);
    this.#checkingSince = 0;
    console.log(`ICE ConnectionState: ${connection.iceConnectionState}`);
    return connection;
  }

  #connect(config: RTCConfiguration): RTCPeerConnection {
    const connection = new RTCPeerConnection(config);
    this.#connection = connection;
    for (const track of this.media.stream.getTracks()) connection.addTrack(track, this.media.stream);
    connection.addEventListener("icecandidate", ({ candidate }) => {
      if (!candidate?.candidate) return console.log("OUTGOING ICE: end-of-candidates");
      console.log(`OUTGOING ICE ${candidateLine(candidate)}`);
      this.#options.hooks.sendCandidate(JSON.stringify(candidate));
    });
    connection.addEventListener("icecandidateerror", (event) => {
      const { errorCode, errorText, address, port, url } = event as RTCPeerConnectionIceErrorEvent;
      console.log(`OnIceCandidateError (code:${errorCode}) ${errorText}`);
      console.log(`hostCandidate: ${address ? `${address}:${port}` : "?"}`);
      console.log(`url ${url}`);
    });
    connection.addEventListener("track", ({ track }) => {
      this.remote.addTrack(track);
      console.log("Get Remote Stream complete!");
    });
    connection.addEventListener("icegatheringstatechange", () =>
      console.log(`ICE gathering state: ${connection.iceGatheringState}`),
    );
    connection.addEventListener("signalingstatechange", () =>
      console.log(`Signaling state: ${connection.signalingState}`),
    );
    connection.addEventListener("connectionstatechange", () =>
      console.log(`Peer connection state: ${connection.connectionState}`),
    );
    connection.addEventListener("iceconnectionstatechange", () => this.#onIceStateChange(connection));
    return connection;
  }

  #onIceStateChange(connection: RTCPeerConnection): void {
    const state = connection.iceConnectionState;
    console.log(`ICE connection state change: ${state}`);
    if (this.#isOver) return;
    if (state === "checking") this.#checkingSince ||= performance.now();
    else if (state !== "disconnected") this.#checkingSince = 0;
    if (isUp(state)) {
      this.#onConnected(connection);
    } else if (state === "disconnected" || state === "failed") {
      if (state === "failed") void logFailedPairs(connection);
      if (!this.#isLost && this.#wasConnected) {
        this.#options.hooks.onDisconnected();
        this.#startTimeout();
      }
      this.#isLost = true;
      this.#scheduleRestart(0);
    }
  }

  #onConnected(connection: RTCPeerConnection): void {
    const { callee, hooks } = this.#options;
    clearTimeout(this.#timeout);
    clearTimeout(this.#restartTimer);
    void logSelectedPair(connection);
    if (this.#isLost && this.#wasConnected) hooks.onRestoreConnect();
    this.#isLost = false;
    if (this.#wasConnected) return;
    this.#wasConnected = true;
    callee.srcObject = this.remote;
    callee.play().catch((failure: Error) => {
      if (failure.name !== "AbortError") console.error(`[mediaCall] play error: ${failure.message}`);
    });
    void this.media.applySpeaker(callee);
    console.log(`AssignStream iceConnectionState: ${connection.iceConnectionState}`);
    hooks.showMedia();
    this.media.startBlur();
    const camera = this.#options.useVideo ? this.#transceiverOf("video")?.sender : undefined;
    // With little bandwidth, reduces both resolution and frame rate a little, instead of one of them a lot.
    camera?.setParameters({ ...camera.getParameters(), degradationPreference: "balanced" }).catch(() => {});
  }

  async #offer(connection: RTCPeerConnection, iceRestart = false): Promise<void> {
    try {
      // The partner may have a camera where this side has none, and a microphone may be plugged in later.
      if (!this.#transceiverOf("audio")) connection.addTransceiver("audio");
      if (!this.#transceiverOf("video")) connection.addTransceiver("video", { direction: "recvonly" });
      await connection.setLocalDescription(await connection.createOffer({ iceRestart }));
      this.#options.hooks.sendOffer(JSON.stringify(connection.localDescription));
    } catch (failure) {
      this.hangUp(`CreateOffer: ${failure}`);
    }
  }

  #scheduleRestart(delay: number): void {
    clearTimeout(this.#restartTimer);
    this.#restartTimer = setTimeout(() => this.#enqueue(() => this.#restartIce()), delay);
  }

  /** Restarts ICE until the connection is up. The called side only does so after ICE has failed. */
  async #restartIce(): Promise<void> {
    const connection = this.#connection;
    const state = connection?.iceConnectionState ?? "closed";
    if (!connection || isUp(state) || state === "closed") return;
    if (state === "failed") {
      console.log(`Recall on IceConnectionState:${state}`);
      return this.#offer(connection, true);
    }
    if (!this.#isCaller) return;
    const isStuck = this.#checkingSince > 0 && performance.now() - this.#checkingSince >= timingMs.stuck;
    if (isStuck || state === "disconnected") {
      console.log(`Recall on stuck IceConnectionState:${state}`);
      this.#checkingSince = performance.now();
      await this.#offer(connection, true);
    } else {
      console.log("Start recall");
    }
    this.#scheduleRestart(timingMs.retry);
  }

  /** Adds the candidates that arrived before the description, except those that belong to an earlier one. */
  async #addPendingCandidates(connection: RTCPeerConnection): Promise<void> {
    const waiting = this.#pendingCandidates;
    this.#pendingCandidates = [];
    const [, expected] = /a=ice-ufrag:(\S+)/.exec(connection.remoteDescription?.sdp ?? "") ?? [];
    for (const candidate of waiting) {
      const own = / ufrag (\S+)/.exec(candidate.candidate ?? "")?.[1] ?? candidate.usernameFragment;
      if (own && expected && own !== expected) console.log(`DROP stale queued ICE (ufrag ${own} != ${expected})`);
      else await this.#addCandidate(connection, candidate);
    }
  }

  async #addCandidate(connection: RTCPeerConnection, candidate: RTCIceCandidateInit): Promise<void> {
    if (this.#options.policy === "relay" && !candidate.candidate?.includes("typ relay")) {
      console.log(`IGNORING LOCAL ICE:${JSON.stringify(candidate)}`);
      return;
    }
    console.log(`INCOMING ICE ${candidateLine(candidate)}`);
    await connection.addIceCandidate(candidate);
  }
}
