import { deviceConstraints } from "./callMedia.ts";
import { type BlurStats, canBlur, MediaBlur } from "./mediaBlur.ts";
import { stopTracks } from "./mediaHelpers.ts";

/** What the user has chosen for all sizes of the picture. */
export interface CameraChoices {
  isMuted: boolean;
  /** The strength; none without blur. */
  blur: number | undefined;
}

interface PictureOptions {
  width: number;
  height: number;
  choices: CameraChoices;
  /** The camera was pulled out. */
  lost(): void;
  hearsBlur?(stats: BlurStats): void;
}

/** One size of the own picture, from the camera to its line: opened, blurred if the user wants that, and sent. */
export class CameraPicture {
  /** What is sent; none without a camera. */
  stream: MediaStream | undefined;
  readonly #options: PictureOptions;
  #raw: MediaStream | undefined;
  #blur: MediaBlur | undefined;
  #sender: RTCRtpSender | undefined;
  /** Only the last wish counts: a camera and a blurred picture take their time. */
  #wish = 0;

  constructor(options: PictureOptions) {
    this.#options = options;
  }

  get device(): string {
    return this.#raw?.getVideoTracks()[0]?.getSettings().deviceId ?? "";
  }

  /** From now on the picture goes there; without a camera nothing does. */
  async attach(sender: RTCRtpSender): Promise<void> {
    this.#sender = sender;
    await sender.replaceTrack(this.stream?.getVideoTracks()[0] ?? null);
  }

  /** False when something else was wanted meanwhile. */
  async open(device: string): Promise<boolean> {
    const wish = ++this.#wish;
    const { width, height, lost } = this.#options;
    const size = { width: { ideal: width }, height: { ideal: height } };
    const video = { ...size, ...(device ? { deviceId: { exact: device } } : await deviceConstraints("camera")) };
    const raw = await navigator.mediaDevices.getUserMedia({ video });
    for (const track of raw.getVideoTracks()) track.addEventListener("ended", lost);
    return this.#show(raw, wish);
  }

  /** The user has chosen otherwise. */
  async refresh(): Promise<boolean> {
    return this.#raw ? this.#show(this.#raw, ++this.#wish) : false;
  }

  mute(): void {
    for (const track of this.stream?.getVideoTracks() ?? []) track.enabled = !this.#options.choices.isMuted;
  }

  close(): void {
    this.#wish++;
    this.#blur?.stop();
    this.#blur = undefined;
    stopTracks(this.stream);
    stopTracks(this.#raw);
    this.stream = undefined;
    this.#raw = undefined;
    this.#sender?.replaceTrack(null).catch(() => {}); // its connection may be closed
  }

  async #show(raw: MediaStream, wish: number): Promise<boolean> {
    const { choices } = this.#options;
    const isBlurred = choices.blur !== undefined && canBlur();
    let shown = raw;
    try {
      if (wish === this.#wish && isBlurred) shown = await this.#blurred(raw);
    } catch (failure) {
      if (raw !== this.#raw) stopTracks(raw);
      throw failure;
    }
    if (wish !== this.#wish) {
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

  async #blurred(raw: MediaStream): Promise<MediaStream> {
    if (!this.#blur) {
      this.#blur = new MediaBlur();
      this.#blur.onStats = this.#options.hearsBlur;
    }
    this.#blur.setStrength(this.#options.choices.blur);
    // While the camera is off, the blurred picture is black, not what it is made from.
    for (const track of raw.getVideoTracks()) track.enabled = true;
    return this.#blur.wrap(raw);
  }
}
