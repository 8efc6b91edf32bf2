/** What this side of a call sends: microphone, camera or screen, and how they are changed while the call runs. */
import { type BlurStats, canBlur, isTooSlow, MediaBlur } from "./mediaBlur.ts";

export interface MediaRequest {
  useVideo: boolean;
  /** The screen that is shared, in place of a camera. */
  screen?: MediaStream | undefined;
  /** A key of `resolutions`. */
  videoResolution: string;
  /** Blurs what is behind the user, 0 to 100. */
  blurStrength?: number | undefined;
  /** Shows the own camera. */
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

/** What the user has chosen in one call or conference holds for the next. */
const chosen = { mic: "", camera: "", speaker: "" };
export const chosenDevices = (): Readonly<typeof chosen> => chosen;
export function rememberDevice(device: keyof typeof chosen, id: string): void {
  chosen[device] = id;
}
/** Nothing when it has gone. */
async function present(id: string): Promise<string> {
  const devices = id ? await navigator.mediaDevices.enumerateDevices() : [];
  return devices.some(({ deviceId }) => deviceId === id) ? id : "";
}
/** Asks for the chosen one, or for any when it has gone. Browsers don't care for one that is merely preferred. */
export async function deviceConstraints(device: "mic" | "camera"): Promise<MediaTrackConstraints> {
  const id = await present(chosen[device]);
  return id ? { deviceId: { exact: id } } : {};
}
/** When devices come and go: the chosen one that is back, any for one that has gone, or nothing where the one in use stays. */
export async function replacementDevice(
  device: "mic" | "camera",
  used?: MediaStreamTrack,
): Promise<string | undefined> {
  const id = await present(chosen[device]);
  if (used?.readyState !== "live") return id;
  return id && id !== used.getSettings().deviceId ? id : undefined;
}
/** To be called again when devices come and go: on a speaker that was pulled out the browser plays silence. */
export async function setSpeaker(element: HTMLMediaElement, speaker: string): Promise<void> {
  const sink = await present(speaker);
  if (element.sinkId !== sink) await element.setSinkId(sink);
}

/** How long the old device goes on after the new one took its place, in milliseconds. */
const overlap = 300;

/** A computer that is slower than this so many times in a row sends the picture as it is. */
const slowTimesAllowed = 4;

export async function loadDevicesList(): Promise<DeviceLists> {
  const lists: DeviceLists = { audioinput: [], audiooutput: [], videoinput: [] };
  for (const { kind, deviceId, label } of await navigator.mediaDevices.enumerateDevices()) {
    lists[kind].push({ deviceId, label });
  }
  return lists;
}

/**
 * Tells "microphone" and "camera" when another one was taken, "silent" and "unseen" when it has gone and there is no other,
 * and "blurOff" when the computer is too slow for the blur.
 */
export class CallMedia extends EventTarget {
  /** What is sent. */
  readonly stream = new MediaStream();
  readonly #wishes: MediaRequest;
  readonly #senderOf: (kind: Kind) => RTCRtpSender | undefined;
  #opening: Promise<void> | undefined;
  readonly #closing = new AbortController();
  /** As the device gives it; what is sent may be blurred. */
  #camera: MediaStreamTrack | undefined;
  /** Stands for the camera until the first blurred picture. */
  #black: MediaStreamTrack | undefined;
  readonly #turns = { audio: 0, video: 0 };
  /** What the user has switched off. */
  readonly #isOff = { audio: false, video: false };
  #blur: MediaBlur | undefined;
  #isBlurred = false;
  /** A camera that is switched off sends nothing, but its next picture is to be blurred. */
  #blurSource: MediaStreamTrack | undefined;
  /** Only the last wish counts: a blurred stream may take its time. */
  #blurTurn = 0;

  constructor(wishes: MediaRequest, senderOf: (kind: Kind) => RTCRtpSender | undefined) {
    super();
    this.#wishes = wishes;
    this.#senderOf = senderOf;
  }

  /** Without any device the stream stays empty, and the call can still be heard. */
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
    if (this.#wishes.mirror) this.#wishes.mirror.srcObject = null;
  }

  /** Whether the partner hears the user, or sees him. */
  isOn(kind: Kind): boolean {
    const device = kind === "audio" ? this.#trackOf(kind) : this.#camera;
    return !this.#isOff[kind] && device?.readyState === "live";
  }

  /** Answers whether the microphone is on now. One that is missing is tried again. */
  switchMicrophone(): boolean {
    return this.#toggle("audio");
  }

  switchCamera(): boolean {
    return this.#toggle("video");
  }

  /** False when the device can't be used; then the old one goes on. */
  async changeMicrophoneDevice(id: string): Promise<boolean> {
    const track = await this.#take("audio", id);
    if (typeof track === "boolean") return track;
    await this.#send(track);
    this.dispatchEvent(new Event("microphone"));
    return true;
  }

  async changeCameraDevice(id: string): Promise<boolean> {
    const track = await this.#take("video", id);
    if (typeof track === "boolean") return track;
    this.#camera = track;
    if (this.#isBlurred) await this.setBackgroundBlur(true);
    else await this.#send(track);
    this.dispatchEvent(new Event("camera"));
    return true;
  }

  /** A device that has gone gives way to the system's own choice. */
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

  async setBackgroundBlur(isOn: boolean, strength = this.#wishes.blurStrength): Promise<void> {
    const camera = this.#camera;
    if (!camera || !canBlur()) return;
    const turn = ++this.#blurTurn;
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
      if (turn === this.#blurTurn && blurred && !this.#isClosed) await this.#send(blurred);
      else blurred?.stop();
    } catch (failure) {
      console.error(`[blur] ${failure}`);
      if (turn === this.#blurTurn) await this.#giveUpBlur();
    }
  }

  #newBlur(): MediaBlur {
    const blur = new MediaBlur();
    let slowTimes = 0;
    blur.onStats = ({ fps, avgInferenceMs }: BlurStats) => {
      slowTimes = isTooSlow({ fps, avgInferenceMs }) ? slowTimes + 1 : 0;
      if (slowTimes < slowTimesAllowed || !this.#isBlurred) return;
      slowTimes = 0;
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
    const { screen, blurStrength, mirror } = this.#wishes;
    const devices = await this.#devices();
    for (const track of [...devices.getTracks(), ...(screen?.getVideoTracks() ?? [])]) this.stream.addTrack(track);
    [this.#camera] = devices.getVideoTracks();
    for (const track of devices.getTracks()) this.#replaceWhenGone(track);
    // The call may have ended while the user was being asked.
    if (this.#isClosed) return this.close();
    // What was missing, or was pulled out, is taken when it is plugged in. A camera has a line only where there was one.
    const plugged = async () => {
      const mic = await replacementDevice("mic", this.#trackOf("audio"));
      if (mic !== undefined) void this.changeMicrophoneDevice(mic);
      const camera = this.#camera && (await replacementDevice("camera", this.#camera));
      if (camera !== undefined) void this.changeCameraDevice(camera);
    };
    navigator.mediaDevices.addEventListener("devicechange", plugged, this.#closing);
    if (mirror) mirror.srcObject = this.stream;
    if (blurStrength === undefined || !this.#camera || !canBlur()) return;
    // A room that is to be blurred is never seen sharp: until then the picture is black.
    this.#black = this.#camera.clone();
    this.#black.enabled = false;
    this.stream.removeTrack(this.#camera);
    this.stream.addTrack(this.#black);
    this.#blur = this.#newBlur();
    this.#blur.preload().catch(() => {}); // it will be tried again
  }

  /** To be called when the call is up: on a slow computer the sound comes first. */
  startBlur(): void {
    if (this.#black) void this.setBackgroundBlur(true);
  }

  /** First what is wanted, then the same of any camera, then sound alone. */
  async #devices(): Promise<MediaStream> {
    const { useVideo, videoResolution } = this.#wishes;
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
    if (!isOn && !this.#isOff[kind]) void this.#replace(kind);
    return isOn;
  }

  /** A device that was pulled out gives way to another one, if there is any. */
  #replaceWhenGone(track: MediaStreamTrack): void {
    track.addEventListener("ended", () => this.#isClosed || this.#replace(track.kind as Kind));
  }

  async #replace(kind: Kind): Promise<void> {
    const isSound = kind === "audio";
    const isReplaced = await (isSound ? this.changeMicrophoneDevice("") : this.changeCameraDevice(""));
    if (!isReplaced) this.dispatchEvent(new Event(isSound ? "silent" : "unseen"));
  }

  /** False when the device can't be used; true when it is no longer wanted, because to open one takes its time. */
  async #take(kind: Kind, id: string): Promise<MediaStreamTrack | boolean> {
    if (kind === "video" && !this.#trackOf(kind)) return false;
    const turn = ++this.#turns[kind];
    const device = id ? { deviceId: { exact: id } } : true;
    try {
      const [track] = (await navigator.mediaDevices.getUserMedia({ [kind]: device })).getTracks();
      if (!track) return false;
      if (this.#isClosed || turn !== this.#turns[kind]) {
        track.stop();
        return true;
      }
      this.#replaceWhenGone(track);
      const old = kind === "audio" ? this.#trackOf(kind) : this.#camera;
      setTimeout(() => old?.stop(), overlap);
      return track;
    } catch (failure) {
      console.error(`The ${kind} device can't be changed: ${failure}`);
      return false;
    }
  }

  /** Puts a track in the place of the one that is sent; what was muted stays muted. */
  async #send(track: MediaStreamTrack): Promise<void> {
    const old = this.#trackOf(track.kind);
    if (old === track) return;
    track.enabled = !this.#isOff[track.kind as Kind];
    if (old) this.stream.removeTrack(old);
    this.stream.addTrack(track);
    await this.#senderOf(track.kind as Kind)?.replaceTrack(track);
    if (old && old !== this.#camera) setTimeout(() => old.stop(), overlap);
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
