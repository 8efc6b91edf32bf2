/**
 * The connection of one private call: it turns the signals of the other client into descriptions and candidates, reports
 * its own through hooks, and recovers when the line breaks. It never talks to the server, and ends with `hangUp`.
 */
import { CallMedia, type MediaRequest } from "./callMedia.ts";
import { noConnection } from "./callStates.ts";
import { candidateLine, logFailedPairs, logSelectedPair } from "./iceLog.ts";

interface CallHooks {
  /** Descriptions and candidates are JSON texts. */
  sendOffer(sdp: string): void;
  sendAnswer(sdp: string): void;
  sendCandidate(candidate: string): void;
  /** The two hear each other, for the first time in this call. */
  showMedia(): void;
  /** The line broke, and is being restored. */
  onDisconnected(): void;
  onRestoreConnect(): void;
  /** The call has failed, and everything of it is closed. */
  onError(reason: string): void;
}

interface MediaCallOptions extends MediaRequest {
  /** Plays the partner. */
  callee: HTMLMediaElement;
  iceServers: RTCIceServer[];
  /** "relay": only over the server. */
  policy: RTCIceTransportPolicy;
  hooks: CallHooks;
}

/** Milliseconds. */
const timing = { connection: 30_000, recall: 2000, stuck: 3000 };

/** No real description is nearly as long: one of some megabytes would stop the window for minutes. */
const longestDescription = 100_000;

function readDescription(sdp: string): RTCSessionDescriptionInit {
  if (sdp.length > longestDescription) throw new Error("the description is too long");
  return JSON.parse(sdp);
}

const isUp = (state: RTCIceConnectionState) => state === "connected" || state === "completed";

export class MediaCall {
  readonly media: CallMedia;
  /** What the partner sends. */
  readonly remote = new MediaStream();
  readonly #options: MediaCallOptions;
  #connection: RTCPeerConnection | undefined;
  /** The caller's side makes the offers. */
  #isCaller = false;
  #isOver = false;
  #isShown = false;
  #isLost = false;
  /** Since when the two look for a way to each other; 0 while they don't. */
  #checkingSince = 0;
  #earlyCandidates: RTCIceCandidateInit[] = [];
  #deadline: ReturnType<typeof setTimeout> | undefined;
  #recall: ReturnType<typeof setTimeout> | undefined;
  /** Descriptions are applied one after the other. */
  #turn: Promise<void> = Promise.resolve();

  constructor(options: MediaCallOptions) {
    this.#options = options;
    this.media = new CallMedia(options, (kind) => this.#lineOf(kind)?.sender);
    // The other client may also never send a signal.
    this.#expectLine();
  }

  /** The called one is ready for the offer. */
  recvReady(): void {
    console.log("RECEIVE READY");
    if (this.#isCaller) return;
    this.#isCaller = true;
    this.#next(async () => {
      const connection = await this.#start();
      if (connection) await this.#offer(connection);
      this.#recallIn(timing.recall);
    });
  }

  recvOffer(sdp: string): void {
    console.log("RECEIVE OFFER");
    this.#next(async () => {
      const connection = await this.#start();
      // Both have offered: that of the caller holds.
      if (!connection || (this.#isCaller && connection.signalingState === "have-local-offer")) return;
      try {
        await connection.setRemoteDescription(readDescription(sdp));
        await this.#feedCandidates(connection);
        // Without a microphone, too: one may be plugged in later.
        const voice = this.#lineOf("audio");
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
    this.#next(async () => {
      const connection = this.#connection;
      if (!connection) return this.hangUp('error in "RECEIVE ANSWER"');
      try {
        await connection.setRemoteDescription(readDescription(sdp));
        // From here on there should be a way.
        if (!isUp(connection.iceConnectionState)) this.#checkingSince ||= performance.now();
        await this.#feedCandidates(connection);
      } catch (failure) {
        console.warn(`The answer can't be applied: ${failure}`);
      }
    });
  }

  recvCandidate(text: string): void {
    console.log("RECEIVE CANDIDATE");
    this.#next(async () => {
      const candidate: RTCIceCandidateInit = JSON.parse(text);
      if (this.#connection?.remoteDescription) await this.#addCandidate(this.#connection, candidate);
      else this.#earlyCandidates.push(candidate);
    });
  }

  muteSpeaker(isMuted: boolean): void {
    this.#options.callee.muted = isMuted;
  }

  changeSpeakerDevice(id: string): Promise<boolean> {
    return this.media.chooseSpeaker(this.#options.callee, id);
  }

  /** Closes everything, once. With a reason the call has failed. */
  hangUp(reason?: string): void {
    if (this.#isOver) return;
    this.#isOver = true;
    console.log("Hang Up Call");
    clearTimeout(this.#deadline);
    clearTimeout(this.#recall);
    this.media.close();
    for (const track of this.remote.getTracks()) track.stop();
    const { callee, hooks } = this.#options;
    callee.pause();
    callee.srcObject = null;
    this.#connection?.close();
    if (reason) hooks.onError(reason);
  }

  /** Nobody hears the user meanwhile, who may have gone: his microphone is not to stay open for ever. */
  #expectLine(): void {
    this.#deadline = setTimeout(() => this.hangUp(noConnection), timing.connection);
  }

  #next(work: () => Promise<void>): void {
    this.#turn = this.#turn
      .then(() => (this.#isOver ? undefined : work()))
      .catch((failure) => console.error(`A signal of the call failed: ${failure}`));
  }

  #lineOf(kind: "audio" | "video"): RTCRtpTransceiver | undefined {
    const lines = this.#connection?.getTransceivers() ?? [];
    return lines.find(({ sender, receiver }) => (sender.track ?? receiver.track).kind === kind);
  }

  /** The connection with everything that this side sends; there is one for the whole call. */
  async #start(): Promise<RTCPeerConnection | undefined> {
    await this.media.open();
    if (this.#isOver) return undefined;
    const { iceServers, policy } = this.#options;
    // Without a pool of candidates: one that is still being filled when the call takes it, as on a busy computer, gives none.
    const config: RTCConfiguration = { iceTransportPolicy: policy, iceServers };
    // The log is no place for the credential.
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
    connection.addEventListener("iceconnectionstatechange", () => this.#changed(connection));
    return connection;
  }

  #changed(connection: RTCPeerConnection): void {
    const state = connection.iceConnectionState;
    console.log(`ICE connection state change: ${state}`);
    if (this.#isOver) return;
    if (state === "checking") this.#checkingSince ||= performance.now();
    else if (state !== "disconnected") this.#checkingSince = 0;
    if (isUp(state)) {
      this.#up(connection);
    } else if (state === "disconnected" || state === "failed") {
      if (state === "failed") void logFailedPairs(connection);
      if (!this.#isLost && this.#isShown) {
        this.#options.hooks.onDisconnected();
        this.#expectLine();
      }
      this.#isLost = true;
      this.#recallIn(0);
    }
  }

  #up(connection: RTCPeerConnection): void {
    const { callee, hooks } = this.#options;
    clearTimeout(this.#deadline);
    clearTimeout(this.#recall);
    void logSelectedPair(connection);
    if (this.#isLost && this.#isShown) hooks.onRestoreConnect();
    this.#isLost = false;
    if (this.#isShown) return;
    this.#isShown = true;
    callee.srcObject = this.remote;
    callee.play().catch((failure: Error) => {
      if (failure.name !== "AbortError") console.error(`[mediaCall] play error: ${failure.message}`);
    });
    void this.media.applySpeaker(callee);
    console.log(`AssignStream iceConnectionState: ${connection.iceConnectionState}`);
    hooks.showMedia();
    this.media.startBlur();
    const camera = this.#options.useVideo ? this.#lineOf("video")?.sender : undefined;
    // On a slow line the film gets a little coarser and a little jerkier, instead of one of the two alone.
    camera?.setParameters({ ...camera.getParameters(), degradationPreference: "balanced" }).catch(() => {});
  }

  async #offer(connection: RTCPeerConnection, iceRestart = false): Promise<void> {
    try {
      // The partner may have a camera where this side has none, and a microphone may be plugged in later.
      if (!this.#lineOf("audio")) connection.addTransceiver("audio");
      if (!this.#lineOf("video")) connection.addTransceiver("video", { direction: "recvonly" });
      await connection.setLocalDescription(await connection.createOffer({ iceRestart }));
      this.#options.hooks.sendOffer(JSON.stringify(connection.localDescription));
    } catch (failure) {
      this.hangUp(`CreateOffer: ${failure}`);
    }
  }

  #recallIn(delay: number): void {
    clearTimeout(this.#recall);
    this.#recall = setTimeout(() => this.#next(() => this.#callAgain()), delay);
  }

  /** Offers a new way for as long as the line is not up. The called one does so only when everything has failed. */
  async #callAgain(): Promise<void> {
    const connection = this.#connection;
    const state = connection?.iceConnectionState ?? "closed";
    if (!connection || isUp(state) || state === "closed") return;
    if (state === "failed") {
      console.log(`Recall on IceConnectionState:${state}`);
      return this.#offer(connection, true);
    }
    if (!this.#isCaller) return;
    const isStuck = this.#checkingSince > 0 && performance.now() - this.#checkingSince >= timing.stuck;
    if (isStuck || state === "disconnected") {
      console.log(`Recall on stuck IceConnectionState:${state}`);
      this.#checkingSince = performance.now();
      await this.#offer(connection, true);
    } else {
      console.log("Start recall");
    }
    this.#recallIn(timing.recall);
  }

  /** The candidates that came before the description; those of an earlier one lead nowhere. */
  async #feedCandidates(connection: RTCPeerConnection): Promise<void> {
    const waiting = this.#earlyCandidates;
    this.#earlyCandidates = [];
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
