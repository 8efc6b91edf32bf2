/**
 * A conference with video. Each member always sends a small video, and a large one only while another member has them
 * in the spotlight.
 */
import { ovConst } from "../../../source/service/ovConst.ts";
import { type AudioConfOptions, OvAudioConf } from "./audioConf.ts";
import { type CameraChoices, CameraPicture } from "./cameraPicture.ts";
import type { PictureSource } from "./conference.ts";
import { MediaConfCmd } from "./confSignals.ts";
import { type BlurStats, isTooSlow } from "./mediaBlur.ts";
import { ovMediaSession } from "./mediaSession.ts";

export interface VideoConfOptions extends AudioConfOptions {
  /** Called when a member's video arrives. The signal is aborted when it ends. */
  pictureCame(uin: number, track: MediaStreamTrack, isLarge: boolean, ended: AbortSignal): void;
  /** Called when the service knows what this side sends, also after each reconnect. */
  negotiated(): void;
  /** Called when the user's own video has started, changed or ended. */
  cameraChanged(): void;
}

type Transceivers = { small: RTCRtpTransceiver; large: RTCRtpTransceiver };

export class OvVideoConf extends OvAudioConf {
  readonly #options: VideoConfOptions;
  readonly #choices: CameraChoices = { isMuted: false, blur: undefined };
  readonly #small: CameraPicture;
  readonly #large: CameraPicture;
  /**
   * The `mid` on which each member sends their large video, as they have announced it. It is kept when the user no
   * longer wants the video, because the track may still arrive.
   */
  readonly #largeMids = new Map<number, string>();
  /** The `mid` on which each member's small video arrives. */
  readonly #smallMids = new Map<number, string | undefined>();
  #transceivers: Transceivers | undefined;
  /** Sent instead of the camera until the service has answered the first offer. */
  #black: MediaStreamTrack | undefined;
  #isPublishing = false;
  #slowMeasurements = 0;

  constructor(options: VideoConfOptions) {
    super(options, ovMediaSession.KIND.VIDEO_CONF);
    this.#options = options;
    const choices = this.#choices;
    this.#small = new CameraPicture({
      ...{ width: 427, height: 240, choices },
      lost: () => this.#onCameraLost(),
      onBlurStats: (stats) => this.#onBlurStats(stats),
    });
    this.#large = new CameraPicture({ width: 1280, height: 720, choices, lost: () => this.unpublishLarge() });
  }

  /** The user's own video, as the other members see it. */
  get cameraStream(): MediaStream | undefined {
    return this.#small.stream;
  }

  get isCameraOff(): boolean {
    return this.#choices.isMuted || !this.#small.stream;
  }

  get isBlurred(): boolean {
    return this.#choices.blur !== undefined;
  }

  async startCamera(device = ""): Promise<void> {
    if (await this.#small.open(device)) this.#options.cameraChanged();
  }

  async switchCamera(device: string): Promise<void> {
    await this.startCamera(device);
    if (this.#isPublishing) await this.#large.open(device);
  }

  muteCamera(isMuted: boolean): void {
    this.#choices.isMuted = isMuted;
    if (isMuted) this.unpublishLarge();
    this.#small.mute();
    this.#options.cameraChanged();
  }

  async setBackgroundBlur(strength: number | undefined): Promise<void> {
    this.#choices.blur = strength;
    this.#slowMeasurements = 0;
    try {
      if (this.#isPublishing) await this.#large.refresh();
      if (await this.#small.refresh()) this.#options.cameraChanged();
    } catch (failure) {
      console.error(`[blur] ${failure}`);
      if (strength !== undefined) await this.setBackgroundBlur(undefined);
    }
  }

  /** Returns the `mid` on which the large video is sent, once it is. */
  async publishLarge(): Promise<string | undefined> {
    const mid = this.#transceivers?.large.mid;
    if (!mid || this.isCameraOff) return undefined;
    if (this.#isPublishing) return mid;
    this.#isPublishing = true;
    this.#sendControl("on", { mid });
    try {
      if (await this.#large.open(this.#small.device)) return mid;
    } catch (failure) {
      this.log(`publish large error: ${failure}`);
      this.unpublishLarge();
    }
    return undefined;
  }

  unpublishLarge(): void {
    if (!this.#isPublishing) return;
    this.#isPublishing = false;
    this.#large.close();
    if (!this.over.aborted) this.#sendControl("off");
  }

  /** Subscribes to a member's large video, which arrives on this `mid`. */
  sendBigSub(uin: number, mid: string): void {
    this.#largeMids.set(uin, mid);
    this.#sendControl("sub", { source_uin: uin, requester_uin: this.#self });
  }

  sendBigUnsub(uin: number): void {
    this.#sendControl("unsub", { source_uin: uin, requester_uin: this.#self });
  }

  protected override prepare(connection: RTCPeerConnection): void {
    super.prepare(connection);
    // After a reconnect, members who want the large video request it again.
    this.#isPublishing = false;
    this.#large.close();
    this.#black?.stop();
    this.#black = blackTrack();
    const addTransceiver = (track = this.#black) => {
      const transceiver = connection.addTransceiver(track?.clone() ?? "video", { direction: "sendonly" });
      preferCodecs(transceiver);
      return transceiver;
    };
    this.#transceivers = { small: addTransceiver(), large: addTransceiver() };
    if (this.#small.stream || this.#choices.isMuted) return;
    this.startCamera().catch((failure) => this.log(`camera unavailable: ${failure}`));
  }

  protected override onOfferSent(): void {
    this.#declareSmall();
  }

  protected override onAnswer(): void {
    if (!this.#black || !this.#transceivers) return;
    const { small, large } = this.#transceivers;
    this.#black.stop();
    this.#black = undefined;
    for (const { sender } of [small, large]) sender.track?.stop();
    this.#declareSmall();
    void Promise.all([this.#small.attach(small.sender), this.#large.attach(large.sender)]).then(() => {
      if (!this.over.aborted) this.#options.negotiated();
    });
  }

  protected override onVideoTrack(track: MediaStreamTrack, { owner, mid }: PictureSource, ended: AbortSignal): void {
    // A user who has left and rejoined may still get the large video that they had in the spotlight. Its `mid` isn't
    // known then, but it is the second video of that member.
    const isSecond = this.#smallMids.has(owner) && this.#smallMids.get(owner) !== mid;
    const isLarge = mid !== undefined && (isSecond || mid === this.#largeMids.get(owner));
    if (!isLarge) {
      this.#smallMids.set(owner, mid);
      ended.addEventListener("abort", () => this.#smallMids.delete(owner));
    }
    this.#options.pictureCame(owner, track, isLarge, ended);
  }

  protected override release(): void {
    super.release();
    this.#black?.stop();
    this.#small.close();
    this.#large.close();
  }

  get #self(): number {
    return Number(ovConst.UserInfo.UIN);
  }

  #sendControl(op: string, more: object = {}): void {
    this.sendToService(MediaConfCmd.bigVideo, { op, source_uin: this.#self, ...more });
  }

  #declareSmall(): void {
    const mid = this.#transceivers?.small.mid;
    if (mid) this.#sendControl("small", { mid });
  }

  #onCameraLost(): void {
    this.#small.close();
    this.unpublishLarge();
    this.#options.cameraChanged();
  }

  #onBlurStats(stats: BlurStats): void {
    this.#slowMeasurements = isTooSlow(stats) ? this.#slowMeasurements + 1 : 0;
    if (this.#slowMeasurements === 3) void this.setBackgroundBlur(undefined);
  }
}

function blackTrack(): MediaStreamTrack | undefined {
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width: 320, height: 240 });
  canvas.getContext("2d")?.fillRect(0, 0, canvas.width, canvas.height);
  return canvas.captureStream(2).getVideoTracks()[0];
}

/** Prefers H.264, which most graphics cards can encode, then VP8. The service forwards no other codecs. */
function preferCodecs(transceiver: RTCRtpTransceiver): void {
  const codecs = RTCRtpSender.getCapabilities("video")?.codecs ?? [];
  const plain = codecs.filter(
    ({ mimeType, sdpFmtpLine = "" }) => /H264$/.test(mimeType) && /42e01f/i.test(sdpFmtpLine),
  );
  const wanted = [...plain, ...codecs.filter(({ mimeType }) => mimeType.endsWith("VP8"))];
  if (wanted.length) transceiver.setCodecPreferences(wanted);
}
