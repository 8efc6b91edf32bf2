/** What this side of a call sends: microphone, camera or screen, and how they are changed during the call. */
import { type BlurStats, canBlur, isTooSlow, MediaBlur } from "./mediaBlur.ts";

export interface MediaRequest {
  useVideo: boolean;
  /** The shared screen, which replaces the camera. */
  screen?: MediaStream | undefined;
  /** A key of `resolutions`. */
  videoResolution: string;
  /** Blurs the background with this strength, 0 to 100. */
  blurStrength?: number | undefined;
  /** Shows the user's own camera. */
  mirror?: HTMLVideoElement | undefined;
}

export interface DeviceLists {
  audioinput: DeviceChoice[];
  audiooutput: DeviceChoice[];
  videoinput: DeviceChoice[];
}
export interface DeviceChoice {
  deviceId: string;
  label: string;
}

type Kind = "audio" | "video";

const resolutions: Record<string, [width: number, height: number]> = {
  "1080": [1920, 1080],
  "720": [1280, 720],
  "480": [854, 480],
  "360": [640, 360],
};

/** The devices that the user has chosen. They also apply to the next call or conference. */
const chosen = { mic: "", camera: "", speaker: "" };
export const chosenDevices = (): Readonly<typeof chosen> => chosen;
export function rememberDevice(device: keyof typeof chosen, id: string): void {
  chosen[device] = id;
}
/** Returns an empty string if the device is unplugged. */
async function idIfPresent(id: string): Promise<string> {
  const devices = id ? await navigator.mediaDevices.enumerateDevices() : [];
  return devices.some(({ deviceId }) => deviceId === id) ? id : "";
}
/** Requires the chosen device, because browsers ignore a mere preference. Without it, any device will do. */
export async function deviceConstraints(device: "mic" | "camera"): Promise<MediaTrackConstraints> {
  const id = await idIfPresent(chosen[device]);
  return id ? { deviceId: { exact: id } } : {};
}
/**
 * When devices are plugged in or out, calls `switchTo` with the ID of the device to use ("" for any), unless the
 * current one stays. A chosen device that is back replaces the current one.
 */
export function onDeviceReplaced(
  device: "mic" | "camera",
  current: () => MediaStreamTrack | undefined,
  switchTo: (id: string) => void,
  signal: AbortSignal,
): void {
  const check = async () => {
    const used = current();
    const id = await idIfPresent(chosen[device]);
    if (used?.readyState !== "live" || (id && id !== used.getSettings().deviceId)) switchTo(id);
  };
  navigator.mediaDevices.addEventListener("devicechange", check, { signal });
}
/** Call this again when devices are plugged in or out: the browser plays silence on an unplugged speaker. */
export async function setSpeaker(element: HTMLMediaElement, speaker: string): Promise<void> {
  const sink = await idIfPresent(speaker);
  if (element.sinkId !== sink) await element.setSinkId(sink);
}

/** How long the old device stays open after its replacement has started. */
const overlapMs = 300;

/** The blur is switched off after this many slow measurements in a row. */
const maxSlowMeasurements = 4;

export async function loadDevicesList(): Promise<DeviceLists> {
  const lists: DeviceLists = { audioinput: [], audiooutput: [], videoinput: [] };
  for (const { kind, deviceId, label } of await navigator.mediaDevices.enumerateDevices()) {
    lists[kind].push({ deviceId, label });
  }
  return lists;
}

/**
 * Dispatches "microphone" and "camera" when the device was replaced, "silent" and "unseen" when it is gone and there is
 * no other, and "blurOff" when the computer is too slow for the blur.
 */
export class CallMedia extends EventTarget {
  /** The tracks that are sent. */
  readonly stream = new MediaStream();
  readonly #options: MediaRequest;
  readonly #senderOf: (kind: Kind) => RTCRtpSender | undefined;
  #opening: Promise<void> | undefined;
  readonly #closing = new AbortController();
  /** The track of the device itself. The one that is sent may be blurred. */
  #camera: MediaStreamTrack | undefined;
  /** A black track that is sent until the first blurred frame is ready. */
  #black: MediaStreamTrack | undefined;
  readonly #lastRequests = { audio: 0, video: 0 };
  /** Which devices the user has switched off. */
  readonly #isOff = { audio: false, video: false };
  #blur: MediaBlur | undefined;
  #isBlurred = false;
  /**
   * The input of the blur: a clone of the camera's track. It stays enabled while the camera is off, when only the track
   * that is sent is disabled.
   */
  #blurSource: MediaStreamTrack | undefined;
  /** Starting the blur takes a while: only the latest request counts. */
  #lastBlurRequest = 0;

  constructor(options: MediaRequest, senderOf: (kind: Kind) => RTCRtpSender | undefined) {
    super();
    this.#options = options;
    this.#senderOf = senderOf;
  }

  /** Idempotent. Without any device the stream stays empty, and the user can still hear the partner. */
  open(): Promise<void> {
    this.#opening ??= this.#open();
    return this.#opening;
  }

  get #isClosed(): boolean {
    return this.#closing.signal.aborted;
  }

  close(): void {
    this.#closing.abort();
    this.#blur?.stop();
    this.#camera?.stop();
    this.#blurSource?.stop();
    for (const track of this.stream.getTracks()) track.stop();
    if (this.#options.mirror) this.#options.mirror.srcObject = null;
  }

  /** Whether the partner can hear (audio) or see (video) the user. */
  isOn(kind: Kind): boolean {
    const device = kind === "audio" ? this.#trackOf(kind) : this.#camera;
    return !this.#isOff[kind] && device?.readyState === "live";
  }

  /** Returns whether the microphone is on now. If it is missing, another one is looked for. */
  switchMicrophone(): boolean {
    return this.#toggle("audio");
  }

  switchCamera(): boolean {
    return this.#toggle("video");
  }

  /** Returns false if the device can't be used. The old one stays in use then. */
  async changeMicrophoneDevice(id: string): Promise<boolean> {
    const track = await this.#openDevice("audio", id);
    if (typeof track === "boolean") return track;
    await this.#send(track);
    this.dispatchEvent(new Event("microphone"));
    return true;
  }

  async changeCameraDevice(id: string): Promise<boolean> {
    const track = await this.#openDevice("video", id);
    if (typeof track === "boolean") return track;
    this.#camera = track;
    if (this.#isBlurred) await this.setBackgroundBlur(true);
    else await this.#send(track);
    this.dispatchEvent(new Event("camera"));
    return true;
  }

  /** Returns false if the device can't be used. The system's default plays then. */
  async chooseSpeaker(element: HTMLMediaElement, id: string): Promise<boolean> {
    chosen.speaker = id;
    try {
      await element.setSinkId(id);
      console.log(`New speaker: ${id}`);
      return true;
    } catch (failure) {
      console.warn(`The speaker ${id} can't be used, fallback to system default: ${failure}`);
      chosen.speaker = "";
      await element.setSinkId("");
      return false;
    }
  }

  async applySpeaker(element: HTMLMediaElement): Promise<void> {
    if (chosen.speaker) await this.chooseSpeaker(element, chosen.speaker);
  }

  async setBackgroundBlur(isOn: boolean, strength = this.#options.blurStrength): Promise<void> {
    const camera = this.#camera;
    if (!camera || !canBlur()) return;
    const request = ++this.#lastBlurRequest;
    this.#isBlurred = isOn;
    this.#blurSource?.stop();
    if (!isOn) {
      await this.#send(camera);
      this.#blur?.stop();
      return;
    }
    this.#blur ??= this.#newBlur();
    this.#blur.setStrength(strength);
    this.#blurSource = camera.clone();
    this.#blurSource.enabled = true;
    try {
      const [blurred] = (await this.#blur.wrap(new MediaStream([this.#blurSource]))).getVideoTracks();
      if (request === this.#lastBlurRequest && blurred && !this.#isClosed) await this.#send(blurred);
      else blurred?.stop();
    } catch (failure) {
      console.error(`[blur] ${failure}`);
      if (request === this.#lastBlurRequest) await this.#giveUpBlur();
    }
  }

  #newBlur(): MediaBlur {
    const blur = new MediaBlur();
    let slowMeasurements = 0;
    blur.onStats = ({ fps, avgInferenceMs }: BlurStats) => {
      slowMeasurements = isTooSlow({ fps, avgInferenceMs }) ? slowMeasurements + 1 : 0;
      if (slowMeasurements < maxSlowMeasurements || !this.#isBlurred) return;
      slowMeasurements = 0;
      console.warn(`[blur] auto-disable: fps=${fps}, inference=${avgInferenceMs}ms`);
      void this.#giveUpBlur();
    };
    return blur;
  }

  async #giveUpBlur(): Promise<void> {
    if (this.#isClosed) return;
    await this.setBackgroundBlur(false);
    this.dispatchEvent(new Event("blurOff"));
  }

  async #open(): Promise<void> {
    const { screen, blurStrength, mirror } = this.#options;
    const devices = await this.#openDevices();
    for (const track of [...devices.getTracks(), ...(screen?.getVideoTracks() ?? [])]) this.stream.addTrack(track);
    [this.#camera] = devices.getVideoTracks();
    for (const track of devices.getTracks()) this.#replaceWhenGone(track);
    // The call may have ended while the browser asked the user for access.
    if (this.#isClosed) return this.close();
    // Uses devices that are plugged in during the call. A camera can only replace an earlier one: without that, the
    // call has not negotiated to send video.
    const { signal } = this.#closing;
    const useMicrophone = (id: string) => void this.changeMicrophoneDevice(id);
    const useCamera = (id: string) => this.#camera && void this.changeCameraDevice(id);
    onDeviceReplaced("mic", () => this.#trackOf("audio"), useMicrophone, signal);
    onDeviceReplaced("camera", () => this.#camera, useCamera, signal);
    if (mirror) mirror.srcObject = this.stream;
    if (blurStrength === undefined || !this.#camera || !canBlur()) return;
    // Until the first blurred frame the partner sees black, never the unblurred room.
    this.#black = this.#camera.clone();
    this.#black.enabled = false;
    this.stream.removeTrack(this.#camera);
    this.stream.addTrack(this.#black);
    this.#blur = this.#newBlur();
    this.#blur.preload().catch(() => {}); // `startBlur` tries again
  }

  /** Called when the call is connected: any earlier, the blur would delay the sound on a slow computer. */
  startBlur(): void {
    if (this.#black) void this.setBackgroundBlur(true);
  }

  /** Tries the chosen camera, then any camera, then the microphone alone. */
  async #openDevices(): Promise<MediaStream> {
    const { useVideo, videoResolution } = this.#options;
    const audio = await deviceConstraints("mic");
    const video = videoConstraints(videoResolution);
    const variants: MediaStreamConstraints[] = [];
    if (useVideo && chosen.camera)
      variants.push({ audio, video: { ...video, ...(await deviceConstraints("camera")) } });
    if (useVideo) variants.push({ audio, video });
    variants.push({ audio, video: false }, { audio: true });
    for (const [index, variant] of variants.entries()) {
      console.log(`GetMedia config: ${JSON.stringify(variant)}`);
      try {
        return await navigator.mediaDevices.getUserMedia(variant);
      } catch (failure) {
        const { name, message } = failure as Error;
        console.log(`Error getting media stream [${index + 1}/${variants.length}]: ${name} — ${message}`);
      }
    }
    console.log("Error getting media stream: hasn't camera or microphone");
    return new MediaStream();
  }

  #trackOf(kind: string): MediaStreamTrack | undefined {
    return this.stream.getTracks().find((track) => track.kind === kind);
  }

  #toggle(kind: Kind): boolean {
    this.#isOff[kind] = this.isOn(kind);
    const track = this.#trackOf(kind);
    if (track && track !== this.#black) track.enabled = !this.#isOff[kind];
    const isOn = this.isOn(kind);
    if (!isOn && !this.#isOff[kind]) void this.#replaceDevice(kind);
    return isOn;
  }

  /** Switches to another device, if there is any, when this one is unplugged. */
  #replaceWhenGone(track: MediaStreamTrack): void {
    track.addEventListener("ended", () => this.#isClosed || this.#replaceDevice(track.kind as Kind));
  }

  async #replaceDevice(kind: Kind): Promise<void> {
    const isSound = kind === "audio";
    const isReplaced = await (isSound ? this.changeMicrophoneDevice("") : this.changeCameraDevice(""));
    if (!isReplaced) this.dispatchEvent(new Event(isSound ? "silent" : "unseen"));
  }

  /**
   * Returns false if the device can't be used, and true if a newer request or the end of the call has made it obsolete.
   */
  async #openDevice(kind: Kind, id: string): Promise<MediaStreamTrack | boolean> {
    if (kind === "video" && !this.#trackOf(kind)) return false;
    const request = ++this.#lastRequests[kind];
    const device = id ? { deviceId: { exact: id } } : true;
    try {
      const [track] = (await navigator.mediaDevices.getUserMedia({ [kind]: device })).getTracks();
      if (!track) return false;
      if (this.#isClosed || request !== this.#lastRequests[kind]) {
        track.stop();
        return true;
      }
      this.#replaceWhenGone(track);
      const old = kind === "audio" ? this.#trackOf(kind) : this.#camera;
      setTimeout(() => old?.stop(), overlapMs);
      return track;
    } catch (failure) {
      console.error(`The ${kind} device can't be changed: ${failure}`);
      return false;
    }
  }

  /** Replaces the track that is sent. If the user has switched the device off, the new track is disabled too. */
  async #send(track: MediaStreamTrack): Promise<void> {
    const old = this.#trackOf(track.kind);
    if (old === track) return;
    track.enabled = !this.#isOff[track.kind as Kind];
    if (old) this.stream.removeTrack(old);
    this.stream.addTrack(track);
    await this.#senderOf(track.kind as Kind)?.replaceTrack(track);
    if (old && old !== this.#camera) setTimeout(() => old.stop(), overlapMs);
  }
}

function videoConstraints(resolution: string): MediaTrackConstraints {
  const frameRate = { ideal: 30, max: 60 };
  const size = resolutions[resolution];
  if (size) return { width: { ideal: size[0] }, height: { ideal: size[1] }, frameRate };
  return {
    width: { min: 640, ideal: 1920, max: 1920 },
    height: { min: 480, ideal: 1080, max: 1080 },
    frameRate,
    aspectRatio: { ideal: 16 / 9 },
  };
}
