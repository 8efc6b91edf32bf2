/** The user's side of a conference in which everybody speaks. */
import { ovService } from "../ovService/ovServices.ts";
import { replacementDevice } from "./callMedia.ts";
import { type ConferenceOptions, OvConference } from "./conference.ts";
import { type MediaKind, ovMediaSession } from "./mediaSession.ts";

export interface AudioConfOptions extends ConferenceOptions {
  /** Open already: nobody enters without one. */
  microphone: MediaStream;
  /** The user begins to speak, or stops. */
  speaks(isSpeaking: boolean): void;
  /** It was pulled out, and there is no other. */
  microphoneLost(failure: unknown): void;
}

export class OvAudioConf extends OvConference {
  /** The others begin to hear the user, or no longer do. */
  microphoneChanged: () => void = () => {};
  readonly #microphone: MediaStream;
  readonly #lost: AudioConfOptions["microphoneLost"];
  readonly #detector;
  #isMuted = false;
  #wish = 0;

  constructor(options: AudioConfOptions, kind: MediaKind = ovMediaSession.KIND.VOICE_CONF) {
    super(kind, options);
    this.#microphone = options.microphone;
    this.#lost = options.microphoneLost;
    this.#watch();
    // One that was pulled out may be back.
    const plugged = async () => {
      const device = await replacementDevice("mic", this.#track);
      if (device !== undefined) this.switchMic(device).catch(() => {}); // told already
    };
    navigator.mediaDevices.addEventListener("devicechange", plugged, { signal: this.over });
    this.#detector = new ovService.VoiceDetection({ logPrefix: kind, onChange: options.speaks });
    this.#detector.start(this.#microphone);
  }

  /** He has switched his microphone off, or has none. */
  get isMuted(): boolean {
    return this.#isMuted || this.#track?.readyState !== "live";
  }

  muteMic(isMuted: boolean): void {
    this.#isMuted = isMuted;
    for (const track of this.#microphone.getAudioTracks()) track.enabled = !isMuted;
    if (isMuted) this.#detector.stop(true);
    else this.#detector.start(this.#microphone);
    this.microphoneChanged();
    if (!isMuted && this.isMuted) this.#replace();
  }

  /** Only the last wish counts: to open a device takes its time. */
  async switchMic(device: string): Promise<void> {
    const wish = ++this.#wish;
    const constraints = device ? { deviceId: { exact: device } } : true;
    const [track] = (await ovService.requestMic(undefined, constraints)).getAudioTracks();
    if (!track) return;
    if (this.over.aborted || wish !== this.#wish) return track.stop();
    const old = this.#track;
    if (old) this.#microphone.removeTrack(old);
    this.#microphone.addTrack(track);
    this.#watch();
    this.muteMic(this.#isMuted);
    const sender = this.connection?.getSenders().find((one) => one.track?.kind === "audio");
    await sender?.replaceTrack(track);
    old?.stop();
  }

  get #track(): MediaStreamTrack | undefined {
    return this.#microphone.getAudioTracks()[0];
  }

  #watch(): void {
    this.#track?.addEventListener("ended", () => this.#replace(), { signal: this.over });
  }

  #replace(): void {
    this.switchMic("").catch((failure) => {
      if (this.over.aborted) return;
      this.#lost(failure);
      this.microphoneChanged();
    });
  }

  protected override prepare(connection: RTCPeerConnection): void {
    for (const track of this.#microphone.getAudioTracks()) connection.addTrack(track, this.#microphone);
    // The others take whoever enters anew for one with an open microphone.
    if (this.isMuted) this.microphoneChanged();
  }

  protected override release(): void {
    this.#detector.stop();
    for (const track of this.#microphone.getTracks()) track.stop();
  }
}
