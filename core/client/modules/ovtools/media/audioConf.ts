/** The user's side of a conference in which all members may speak. */
import { ovService } from "../ovService/ovServices.ts";
import { onDeviceReplaced } from "./callMedia.ts";
import { type ConferenceOptions, OvConference } from "./conference.ts";
import { type MediaKind, ovMediaSession } from "./mediaSession.ts";

export interface AudioConfOptions extends ConferenceOptions {
  /** Already open: a user can't join without a microphone. */
  microphone: MediaStream;
  /** Called when the user starts or stops speaking. */
  speaks(isSpeaking: boolean): void;
  /** Called when the microphone was unplugged and there is no other. */
  microphoneLost(failure: unknown): void;
}

export class OvAudioConf extends OvConference {
  /** Called when the microphone is muted, unmuted or lost. */
  microphoneChanged: () => void = () => {};
  readonly #microphone: MediaStream;
  readonly #onMicrophoneLost: AudioConfOptions["microphoneLost"];
  readonly #detector;
  #isMuted = false;
  #lastRequest = 0;

  constructor(options: AudioConfOptions, kind: MediaKind = ovMediaSession.KIND.VOICE_CONF) {
    super(kind, options);
    this.#microphone = options.microphone;
    this.#onMicrophoneLost = options.microphoneLost;
    this.#watchTrack();
    const switchTo = (id: string) => void this.switchMic(id).catch(() => {}); // `#replaceMic` has reported the missing microphone
    onDeviceReplaced("mic", () => this.#track, switchTo, this.over);
    this.#detector = new ovService.VoiceDetection({ logPrefix: kind, onChange: options.speaks });
    this.#detector.start(this.#microphone);
  }

  /** Whether the user has muted the microphone, or has none. */
  get isMuted(): boolean {
    return this.#isMuted || this.#track?.readyState !== "live";
  }

  muteMic(isMuted: boolean): void {
    this.#isMuted = isMuted;
    for (const track of this.#microphone.getAudioTracks()) track.enabled = !isMuted;
    if (isMuted) this.#detector.stop(true);
    else this.#detector.start(this.#microphone);
    this.microphoneChanged();
    if (!isMuted && this.isMuted) this.#replaceMic();
  }

  /** Opening a device takes a while: only the latest request counts. */
  async switchMic(device: string): Promise<void> {
    const request = ++this.#lastRequest;
    const constraints = device ? { deviceId: { exact: device } } : true;
    const [track] = (await ovService.requestMic(undefined, constraints)).getAudioTracks();
    if (!track) return;
    if (this.over.aborted || request !== this.#lastRequest) return track.stop();
    const old = this.#track;
    if (old) this.#microphone.removeTrack(old);
    this.#microphone.addTrack(track);
    this.#watchTrack();
    this.muteMic(this.#isMuted);
    const sender = this.connection?.getSenders().find((one) => one.track?.kind === "audio");
    await sender?.replaceTrack(track);
    old?.stop();
  }

  get #track(): MediaStreamTrack | undefined {
    return this.#microphone.getAudioTracks()[0];
  }

  #watchTrack(): void {
    this.#track?.addEventListener("ended", () => this.#replaceMic(), { signal: this.over });
  }

  #replaceMic(): void {
    this.switchMic("").catch((failure) => {
      if (this.over.aborted) return;
      this.#onMicrophoneLost(failure);
      this.microphoneChanged();
    });
  }

  protected override prepare(connection: RTCPeerConnection): void {
    for (const track of this.#microphone.getAudioTracks()) connection.addTrack(track, this.#microphone);
    // After a reconnect the other members assume an open microphone, so a muted one is announced again.
    if (this.isMuted) this.microphoneChanged();
  }

  protected override release(): void {
    this.#detector.stop();
    for (const track of this.#microphone.getTracks()) track.stop();
  }
}
