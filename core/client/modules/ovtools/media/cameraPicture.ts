import { deviceConstraints } from "./callMedia.ts";
import { type BlurStats, canBlur, MediaBlur } from "./mediaBlur.ts";
import { stopTracks } from "./mediaHelpers.ts";

/** The user's choices, which apply to all sizes of the video. */
export interface CameraChoices {
  isMuted: boolean;
  /** The strength, or undefined without blur. */
  blur: number | undefined;
}

interface PictureOptions {
  width: number;
  height: number;
  choices: CameraChoices;
  /** Called when the camera is unplugged. */
  lost(): void;
  onBlurStats?(stats: BlurStats): void;
}

/** The user's camera video in one size: opened, blurred if the user wants that, and sent. */
export class CameraPicture {
  /** The stream that is sent; undefined without a camera. */
  stream: MediaStream | undefined;
  readonly #options: PictureOptions;
  #raw: MediaStream | undefined;
  #blur: MediaBlur | undefined;
  #sender: RTCRtpSender | undefined;
  /** Opening a camera and starting the blur take a while: only the latest request counts. */
  #lastRequest = 0;

  constructor(options: PictureOptions) {
    this.#options = options;
  }

  get device(): string {
    return this.#raw?.getVideoTracks()[0]?.getSettings().deviceId ?? "";
  }

  /** Sends the video with this sender from now on. */
  async attach(sender: RTCRtpSender): Promise<void> {
    this.#sender = sender;
    await sender.replaceTrack(this.stream?.getVideoTracks()[0] ?? null);
  }

  /** Returns false if a newer request has made this one obsolete. */
  async open(device: string): Promise<boolean> {
    const request = ++this.#lastRequest;
    const { width, height, lost } = this.#options;
    const size = { width: { ideal: width }, height: { ideal: height } };
    const video = { ...size, ...(device ? { deviceId: { exact: device } } : await deviceConstraints("camera")) };
    const raw = await navigator.mediaDevices.getUserMedia({ video });
    for (const track of raw.getVideoTracks()) track.addEventListener("ended", lost);
    return this.#show(raw, request);
  }

  /** Applies changed `choices`. */
  async refresh(): Promise<boolean> {
    return this.#raw ? this.#show(this.#raw, ++this.#lastRequest) : false;
  }

  mute(): void {
    for (const track of this.stream?.getVideoTracks() ?? []) track.enabled = !this.#options.choices.isMuted;
  }

  close(): void {
    this.#lastRequest++;
    this.#blur?.stop();
    this.#blur = undefined;
    stopTracks(this.stream);
    stopTracks(this.#raw);
    this.stream = undefined;
    this.#raw = undefined;
    this.#sender?.replaceTrack(null).catch(() => {}); // its connection may be closed
  }

  async #show(raw: MediaStream, request: number): Promise<boolean> {
    const { choices } = this.#options;
    const isBlurred = choices.blur !== undefined && canBlur();
    let shown = raw;
    try {
      if (request === this.#lastRequest && isBlurred) shown = await this.#blurBackground(raw);
    } catch (failure) {
      if (raw !== this.#raw) stopTracks(raw);
      throw failure;
    }
    if (request !== this.#lastRequest) {
      if (shown !== raw) stopTracks(shown);
      if (raw !== this.#raw) stopTracks(raw);
      return false;
    }
    const before = [this.stream, this.#raw];
    this.stream = shown;
    this.#raw = raw;
    this.mute();
    await this.#sender?.replaceTrack(shown.getVideoTracks()[0] ?? null);
    for (const old of before) if (old !== shown && old !== raw) stopTracks(old);
    if (!isBlurred) {
      this.#blur?.stop();
      this.#blur = undefined;
    }
    return true;
  }

  async #blurBackground(raw: MediaStream): Promise<MediaStream> {
    if (!this.#blur) {
      this.#blur = new MediaBlur();
      this.#blur.onStats = this.#options.onBlurStats;
    }
    this.#blur.setStrength(this.#options.choices.blur);
    // While the camera is off, only the blurred track is disabled. Its source has to stay enabled.
    for (const track of raw.getVideoTracks()) track.enabled = true;
    return this.#blur.wrap(raw);
  }
}
