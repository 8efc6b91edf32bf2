/**
 * The user's side of a webinar. The user listens, watches and sends silence until they may speak or present. Then their
 * microphone, camera or screen is sent.
 */
import { ovService } from "../ovService/ovServices.ts";
import { deviceConstraints, onDeviceReplaced } from "./callMedia.ts";
import { type ConferenceOptions, OvConference, type PictureSource } from "./conference.ts";
import { ovMediaSession } from "./mediaSession.ts";

export interface WebinarOptions extends ConferenceOptions {
  /** Called when another member's video starts or ends, or the user's own presentation starts. */
  pictureChanged(): void;
  /**
   * Called when the presentation ends without the user having stopped it here, for example in the browser's own
   * controls.
   */
  presentationEnded(): void;
  /** Called when the microphone is unplugged. */
  microphoneLost(): void;
}

export async function openCamera(device = ""): Promise<MediaStream> {
  return navigator.mediaDevices.getUserMedia({
    video: device ? { deviceId: { exact: device } } : await deviceConstraints("camera"),
  });
}

const stop = (track: MediaStreamTrack | undefined) => track?.stop();

export class OvWebinar extends OvConference {
  readonly #options: WebinarOptions;
  readonly #pictures = new Map<number, MediaStreamTrack>();
  #transceivers: { voice: RTCRtpTransceiver; video: RTCRtpTransceiver } | undefined;
  #silentContext: AudioContext | undefined;
  #microphone: MediaStreamTrack | undefined;
  /** Also applies to a microphone that is opened later. */
  #isMuted = true;
  #presentation: MediaStreamTrack | undefined;
  /** Opening a device takes a while: only the latest request counts. */
  #lastVoiceRequest = 0;
  #lastVideoRequest = 0;

  constructor(options: WebinarOptions) {
    super(ovMediaSession.KIND.WEBINAR, options);
    this.#options = options;
    const switchTo = (id: string) => {
      if (this.#microphone) this.startVoiceSpeaker(id).catch(() => {}); // the current one stays in use
    };
    onDeviceReplaced("mic", () => this.#microphone, switchTo, this.over);
  }

  /** The video that another member presents. */
  pictureOf(uin: number): MediaStreamTrack | undefined {
    return this.#pictures.get(uin);
  }

  get presentation(): MediaStreamTrack | undefined {
    return this.#presentation;
  }

  get hasMicrophone(): boolean {
    return this.#microphone?.readyState === "live";
  }

  get isMuted(): boolean {
    return this.#isMuted;
  }

  /** Opens the microphone. It stays muted until the user turns it on. */
  async startVoiceSpeaker(device = ""): Promise<void> {
    const request = ++this.#lastVoiceRequest;
    const wanted = device ? { deviceId: { exact: device } } : await deviceConstraints("mic");
    const [track] = (await ovService.requestMic(undefined, wanted)).getAudioTracks();
    if (!track || request !== this.#lastVoiceRequest || this.over.aborted) return stop(track);
    track.enabled = !this.#isMuted;
    track.addEventListener("ended", () => this.#microphone === track && this.#options.microphoneLost());
    const old = this.#microphone;
    this.#microphone = track;
    await this.#transceivers?.voice.sender.replaceTrack(track);
    stop(old);
  }

  async stopVoiceSpeaker(): Promise<void> {
    this.#lastVoiceRequest++;
    this.#isMuted = true;
    stop(this.#microphone);
    this.#microphone = undefined;
    await this.#transceivers?.voice.sender.replaceTrack(null);
  }

  muteLocalMic(isMuted: boolean): void {
    this.#isMuted = isMuted;
    if (this.#microphone) this.#microphone.enabled = !isMuted;
  }

  /**
   * Presents the opened video to all members. Returns false if there is none, or if a newer request has made this one
   * obsolete.
   */
  async startMediaTracks(open: () => Promise<MediaStream | undefined>): Promise<boolean> {
    const request = ++this.#lastVideoRequest;
    const [track] = (await open())?.getVideoTracks() ?? [];
    if (request !== this.#lastVideoRequest || this.over.aborted) {
      stop(track);
      return false;
    }
    if (!track) return false;
    track.addEventListener("ended", () => {
      if (this.#presentation === track) this.#options.presentationEnded();
    });
    const old = this.#presentation;
    this.#presentation = track;
    await this.#showPresentation();
    stop(old);
    this.#options.pictureChanged();
    return true;
  }

  async stopMediaTracks(): Promise<void> {
    this.#lastVideoRequest++;
    const old = this.#presentation;
    this.#presentation = undefined;
    stop(old);
    await this.#transceivers?.video.sender.replaceTrack(null);
  }

  protected override prepare(connection: RTCPeerConnection): void {
    this.#transceivers = {
      voice: connection.addTransceiver(this.#microphone ?? this.#silentTrack() ?? "audio", { direction: "sendrecv" }),
      video: connection.addTransceiver("video", { direction: "recvonly" }),
    };
    if (this.#presentation) void this.#showPresentation();
  }

  protected override onVideoTrack(track: MediaStreamTrack, { owner }: PictureSource, ended: AbortSignal): void {
    this.#pictures.set(owner, track);
    this.#options.pictureChanged();
    ended.addEventListener("abort", () => {
      if (this.#pictures.get(owner) !== track) return;
      this.#pictures.delete(owner);
      if (!this.over.aborted) this.#options.pictureChanged();
    });
  }

  protected override release(): void {
    stop(this.#microphone);
    stop(this.#presentation);
    void this.#silentContext?.close();
  }

  /** The first presentation has to negotiate that this side sends video. Later ones only replace the track. */
  async #showPresentation(): Promise<void> {
    const video = this.#transceivers?.video;
    if (!video) return;
    await video.sender.replaceTrack(this.#presentation ?? null);
    if (video.direction === "sendrecv") return;
    video.direction = "sendrecv";
    this.negotiate();
  }

  #silentTrack(): MediaStreamTrack | undefined {
    this.#silentContext ??= new AudioContext();
    void this.#silentContext.suspend();
    return this.#silentContext.createMediaStreamDestination().stream.getAudioTracks()[0];
  }
}
