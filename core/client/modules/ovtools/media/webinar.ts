/**
 * The user's side of a webinar: he listens and looks, with silence on his own line, until he is given the word or the stage.
 * Then his microphone, screen or camera takes the place of it.
 */
import { ovService } from "../ovService/ovServices.ts";
import { deviceConstraints } from "./callMedia.ts";
import { type ConferenceOptions, OvConference, type PictureSource } from "./conference.ts";
import { ovMediaSession } from "./mediaSession.ts";

export interface WebinarOptions extends ConferenceOptions {
  /** Somebody's picture comes, or ends. */
  pictureChanged(): void;
  /** What the user presents has ended by itself. */
  presentationEnded(): void;
  /** It was pulled out. */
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
  #lines: { voice: RTCRtpTransceiver; video: RTCRtpTransceiver } | undefined;
  #silence: AudioContext | undefined;
  #microphone: MediaStreamTrack | undefined;
  /** Also of a microphone that is still to be opened. */
  #isMuted = true;
  #presentation: MediaStreamTrack | undefined;
  /** Only the last wish counts: to open a device takes its time. */
  #voiceWish = 0;
  #videoWish = 0;

  constructor(options: WebinarOptions) {
    super(ovMediaSession.KIND.WEBINAR, options);
    this.#options = options;
  }

  /** The picture that somebody else presents. */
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

  /** Opens the microphone. Nobody hears it before the user turns it on. */
  async startVoiceSpeaker(device = ""): Promise<void> {
    const wish = ++this.#voiceWish;
    const wanted = device ? { deviceId: { exact: device } } : await deviceConstraints("mic");
    const [track] = (await ovService.requestMic(undefined, wanted)).getAudioTracks();
    if (!track || wish !== this.#voiceWish || this.over.aborted) return stop(track);
    track.enabled = !this.#isMuted;
    track.addEventListener("ended", () => this.#microphone === track && this.#options.microphoneLost());
    const old = this.#microphone;
    this.#microphone = track;
    await this.#lines?.voice.sender.replaceTrack(track);
    stop(old);
  }

  async stopVoiceSpeaker(): Promise<void> {
    this.#voiceWish++;
    this.#isMuted = true;
    stop(this.#microphone);
    this.#microphone = undefined;
    await this.#lines?.voice.sender.replaceTrack(null);
  }

  muteLocalMic(isMuted: boolean): void {
    this.#isMuted = isMuted;
    if (this.#microphone) this.#microphone.enabled = !isMuted;
  }

  /** Shows everybody what is opened. False when the user has changed his mind meanwhile. */
  async startMediaTracks(open: () => Promise<MediaStream | undefined>): Promise<boolean> {
    const wish = ++this.#videoWish;
    const [track] = (await open())?.getVideoTracks() ?? [];
    if (wish !== this.#videoWish || this.over.aborted) {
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
    this.#videoWish++;
    const old = this.#presentation;
    this.#presentation = undefined;
    stop(old);
    await this.#lines?.video.sender.replaceTrack(null);
  }

  protected override prepare(connection: RTCPeerConnection): void {
    this.#lines = {
      voice: connection.addTransceiver(this.#microphone ?? this.#silentTrack() ?? "audio", { direction: "sendrecv" }),
      video: connection.addTransceiver("video", { direction: "recvonly" }),
    };
    if (this.#presentation) void this.#showPresentation();
  }

  protected override videoCame(track: MediaStreamTrack, { owner }: PictureSource, ended: AbortSignal): void {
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
    void this.#silence?.close();
  }

  /** The line is asked for with the first presentation, and stays. */
  async #showPresentation(): Promise<void> {
    const video = this.#lines?.video;
    if (!video) return;
    await video.sender.replaceTrack(this.#presentation ?? null);
    if (video.direction === "sendrecv") return;
    video.direction = "sendrecv";
    this.negotiate();
  }

  #silentTrack(): MediaStreamTrack | undefined {
    this.#silence ??= new AudioContext();
    void this.#silence.suspend();
    return this.#silence.createMediaStreamDestination().stream.getAudioTracks()[0];
  }
}
