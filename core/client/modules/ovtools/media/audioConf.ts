/** The user's side of a conference in which everybody speaks. */
import { ovService } from "../ovService/ovServices.ts";
import { type ConferenceOptions, OvConference } from "./conference.ts";
import { type MediaKind, ovMediaSession } from "./mediaSession.ts";

export interface AudioConfOptions extends ConferenceOptions {
  /** Open already: nobody enters without one. */
  microphone: MediaStream;
  /** The user begins to speak, or stops. */
  speaks(isSpeaking: boolean): void;
  /** He enters anew with his microphone off, which the others take for an open one. */
  entersMuted(): void;
  /** It was pulled out, and there is no other. */
  microphoneLost(failure: unknown): void;
}

export class OvAudioConf extends OvConference {
  readonly #microphone: MediaStream;
  readonly #hooks: Pick<AudioConfOptions, "entersMuted" | "microphoneLost">;
  readonly #detector;
  #isMuted = false;

  constructor(options: AudioConfOptions, kind: MediaKind = ovMediaSession.KIND.VOICE_CONF) {
    super(kind, options);
    this.#microphone = options.microphone;
    this.#hooks = options;
    this.#watch();
    this.#detector = new ovService.VoiceDetection({ logPrefix: kind, onChange: options.speaks });
    this.#detector.start(this.#microphone);
  }

  get isMuted(): boolean {
    return this.#isMuted;
  }

  muteMic(isMuted: boolean): void {
    this.#isMuted = isMuted;
    for (const track of this.#microphone.getAudioTracks()) track.enabled = !isMuted;
    if (isMuted) this.#detector.stop(true);
    else this.#detector.start(this.#microphone);
  }

  async switchMic(device: string): Promise<void> {
    const constraints = device ? { deviceId: { exact: device } } : true;
    const [track] = (await ovService.requestMic(undefined, constraints)).getAudioTracks();
    if (!track) return;
    if (this.over.aborted) return track.stop();
    const [old] = this.#microphone.getAudioTracks();
    const sender = this.connection?.getSenders().find((one) => one.track && one.track === old);
    await sender?.replaceTrack(track);
    if (old) {
      this.#microphone.removeTrack(old);
      old.stop();
    }
    this.#microphone.addTrack(track);
    this.#watch();
    this.muteMic(this.#isMuted);
  }

  #watch(): void {
    const [track] = this.#microphone.getAudioTracks();
    const replace = () => this.switchMic("").catch((failure) => this.#hooks.microphoneLost(failure));
    track?.addEventListener("ended", replace, { signal: this.over });
  }

  protected override prepare(connection: RTCPeerConnection): void {
    for (const track of this.#microphone.getAudioTracks()) connection.addTrack(track, this.#microphone);
    if (this.#isMuted) this.#hooks.entersMuted();
  }

  protected override release(): void {
    this.#detector.stop();
    for (const track of this.#microphone.getTracks()) track.stop();
  }
}
