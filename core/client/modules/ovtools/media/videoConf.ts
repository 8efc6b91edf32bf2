/**
 * A conference with pictures. Everybody sends a small one all the time, and a large one only while somebody has him in the
 * spotlight.
 */
import { ovConst } from "../../../source/service/ovConst.ts";
import { type AudioConfOptions, OvAudioConf } from "./audioConf.ts";
import { type CameraChoices, CameraPicture } from "./cameraPicture.ts";
import type { PictureSource } from "./conference.ts";
import { MediaConfCmd } from "./confSignals.ts";
import { type BlurStats, isTooSlow } from "./mediaBlur.ts";
import { ovMediaSession } from "./mediaSession.ts";

export interface VideoConfOptions extends AudioConfOptions {
  /** A member's picture comes, until the signal is aborted. */
  pictureCame(uin: number, track: MediaStreamTrack, isLarge: boolean, ended: AbortSignal): void;
  /** The service knows what this side sends, for the first time or after the line broke. */
  negotiated(): void;
  /** The own picture has changed, begun or ended. */
  cameraChanged(): void;
}

type Lines = { small: RTCRtpTransceiver; large: RTCRtpTransceiver };

export class OvVideoConf extends OvAudioConf {
  readonly #options: VideoConfOptions;
  readonly #choices: CameraChoices = { isMuted: false, blur: undefined };
  readonly #small: CameraPicture;
  readonly #large: CameraPicture;
  /** On which line a member sends his large picture, as he has told. One may still come when it is wanted no longer. */
  readonly #largeMids = new Map<number, string>();
  /** On which line his small one comes. */
  readonly #smallMids = new Map<number, string | undefined>();
  #lines: Lines | undefined;
  /** Stands on the lines until the service has answered. */
  #black: MediaStreamTrack | undefined;
  #isPublishing = false;
  #slowTimes = 0;

  constructor(options: VideoConfOptions) {
    super(options, ovMediaSession.KIND.VIDEO_CONF);
    this.#options = options;
    const choices = this.#choices;
    this.#small = new CameraPicture({
      ...{ width: 427, height: 240, choices },
      lost: () => this.#cameraLost(),
      hearsBlur: (stats) => this.#hearsBlur(stats),
    });
    this.#large = new CameraPicture({ width: 1280, height: 720, choices, lost: () => this.unpublishLarge() });
  }

  /** The own picture, as the others see it. */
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
    this.#slowTimes = 0;
    try {
      if (this.#isPublishing) await this.#large.refresh();
      if (await this.#small.refresh()) this.#options.cameraChanged();
    } catch (failure) {
      console.error(`[blur] ${failure}`);
      if (strength !== undefined) await this.setBackgroundBlur(undefined);
    }
  }

  /** Answers on which line the large picture is sent, once it is. */
  async publishLarge(): Promise<string | undefined> {
    const mid = this.#lines?.large.mid;
    if (!mid || this.isCameraOff) return undefined;
    if (this.#isPublishing) return mid;
    this.#isPublishing = true;
    this.#control("on", { mid });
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
    if (!this.over.aborted) this.#control("off");
  }

  /** Asks the service for somebody's large picture, which comes on this line. */
  sendBigSub(uin: number, mid: string): void {
    this.#largeMids.set(uin, mid);
    this.#control("sub", { source_uin: uin, requester_uin: this.#self });
  }

  sendBigUnsub(uin: number): void {
    this.#control("unsub", { source_uin: uin, requester_uin: this.#self });
  }

  protected override prepare(connection: RTCPeerConnection): void {
    super.prepare(connection);
    // After a break whoever wants the large picture asks again.
    this.#isPublishing = false;
    this.#large.close();
    this.#black?.stop();
    this.#black = blackTrack();
    const addLine = (track = this.#black) => {
      const line = connection.addTransceiver(track?.clone() ?? "video", { direction: "sendonly" });
      preferCodecs(line);
      return line;
    };
    this.#lines = { small: addLine(), large: addLine() };
    if (this.#small.stream || this.#choices.isMuted) return;
    this.startCamera().catch((failure) => this.log(`camera unavailable: ${failure}`));
  }

  protected override offered(): void {
    this.#declareSmall();
  }

  protected override answered(): void {
    if (!this.#black || !this.#lines) return;
    const { small, large } = this.#lines;
    this.#black.stop();
    this.#black = undefined;
    for (const { sender } of [small, large]) sender.track?.stop();
    this.#declareSmall();
    void Promise.all([this.#small.attach(small.sender), this.#large.attach(large.sender)]).then(() => {
      if (!this.over.aborted) this.#options.negotiated();
    });
  }

  protected override videoCame(track: MediaStreamTrack, { owner, mid }: PictureSource, ended: AbortSignal): void {
    // Whoever comes back may still get the large one that he wanted before, beside the small one.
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

  #control(op: string, more: object = {}): void {
    this.say(MediaConfCmd.bigVideo, { op, source_uin: this.#self, ...more });
  }

  #declareSmall(): void {
    const mid = this.#lines?.small.mid;
    if (mid) this.#control("small", { mid });
  }

  #cameraLost(): void {
    this.#small.close();
    this.unpublishLarge();
    this.#options.cameraChanged();
  }

  #hearsBlur(stats: BlurStats): void {
    this.#slowTimes = isTooSlow(stats) ? this.#slowTimes + 1 : 0;
    if (this.#slowTimes === 3) void this.setBackgroundBlur(undefined);
  }
}

function blackTrack(): MediaStreamTrack | undefined {
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width: 320, height: 240 });
  canvas.getContext("2d")?.fillRect(0, 0, canvas.width, canvas.height);
  return canvas.captureStream(2).getVideoTracks()[0];
}

/** H.264 first, which most cards encode; else VP8. The service forwards no others. */
function preferCodecs(line: RTCRtpTransceiver): void {
  const codecs = RTCRtpSender.getCapabilities("video")?.codecs ?? [];
  const plain = codecs.filter(
    ({ mimeType, sdpFmtpLine = "" }) => /H264$/.test(mimeType) && /42e01f/i.test(sdpFmtpLine),
  );
  const wanted = [...plain, ...codecs.filter(({ mimeType }) => mimeType.endsWith("VP8"))];
  if (wanted.length) line.setCodecPreferences(wanted);
}
