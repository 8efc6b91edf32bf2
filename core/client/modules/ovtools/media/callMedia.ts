/** What this side of a call sends: microphone, camera or screen, and how they are changed while the call runs. */

export interface MediaWishes {
  useVideo: boolean;
  /** The screen that is shared, in place of a camera. */
  screenId?: string | undefined;
  /** A key of `resolutions`. */
  videoResolution: string;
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

/** What the user has chosen in one call holds for the next. */
const chosen = { microphone: "", camera: "", speaker: "" };

/** How long the old device goes on after the new one took its place. */
const overlap = 300;

export async function loadDevicesList(): Promise<DeviceLists> {
  const lists: DeviceLists = { audioinput: [], audiooutput: [], videoinput: [] };
  for (const { kind, deviceId, label } of await navigator.mediaDevices.enumerateDevices()) {
    lists[kind].push({ deviceId, label });
  }
  return lists;
}

export const chosenDevices = () => ({ mic: chosen.microphone, camera: chosen.camera, speaker: chosen.speaker });

export class CallMedia {
  readonly #wishes: MediaWishes;
  readonly #senderOf: (kind: Kind) => RTCRtpSender | undefined;
  #opening: Promise<MediaStream> | undefined;
  #stream = new MediaStream();
  #isClosed = false;

  constructor(wishes: MediaWishes, senderOf: (kind: Kind) => RTCRtpSender | undefined) {
    this.#wishes = wishes;
    this.#senderOf = senderOf;
  }

  get stream(): MediaStream {
    return this.#stream;
  }

  /** The stream to send; without any device an empty one, with which the call can still be heard. */
  open(): Promise<MediaStream> {
    this.#opening ??= this.#open();
    return this.#opening;
  }

  close(): void {
    this.#isClosed = true;
    for (const track of this.#stream.getTracks()) track.stop();
    if (this.#wishes.mirror) this.#wishes.mirror.srcObject = null;
  }

  /** Answers whether the microphone is on now. */
  switchMicrophone(): boolean {
    return this.#toggle("audio");
  }

  switchCamera(): boolean {
    return this.#toggle("video");
  }

  async changeMicrophoneDevice(id: string): Promise<void> {
    if (await this.#change("audio", id)) chosen.microphone = id;
  }

  async changeCameraDevice(id: string): Promise<void> {
    if (await this.#change("video", id)) chosen.camera = id;
  }

  /** A device that has gone gives way to the system's own choice. */
  async chooseSpeaker(element: HTMLMediaElement, id: string): Promise<void> {
    chosen.speaker = id;
    try {
      await element.setSinkId(id);
      console.log(`New speaker: ${id}`);
    } catch (failure) {
      console.warn(`The speaker ${id} can't be used, fallback to system default: ${failure}`);
      chosen.speaker = "";
      await element.setSinkId("");
    }
  }

  async applySpeaker(element: HTMLMediaElement): Promise<void> {
    if (chosen.speaker) await this.chooseSpeaker(element, chosen.speaker);
  }

  async #open(): Promise<MediaStream> {
    const stream = await this.#devices();
    if (this.#wishes.screenId !== undefined) {
      const screen = await captureScreen(this.#wishes.screenId);
      for (const track of screen?.getVideoTracks() ?? []) stream.addTrack(track);
    }
    this.#stream = stream;
    for (const track of stream.getTracks()) this.#watch(track);
    // The call may have ended while the user was being asked.
    if (this.#isClosed) this.close();
    else if (this.#wishes.mirror) this.#wishes.mirror.srcObject = stream;
    return stream;
  }

  /** First what is wanted, then the same of any camera, then sound alone. */
  async #devices(): Promise<MediaStream> {
    const { useVideo, videoResolution } = this.#wishes;
    const audio = chosen.microphone ? { deviceId: { ideal: chosen.microphone } } : true;
    const video = videoConstraints(videoResolution);
    const variants: MediaStreamConstraints[] = [];
    if (useVideo && chosen.camera) variants.push({ audio, video: { ...video, deviceId: { ideal: chosen.camera } } });
    if (useVideo) variants.push({ audio, video });
    variants.push({ audio, video: false });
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

  #trackOf(kind: Kind): MediaStreamTrack | undefined {
    return this.#stream.getTracks().find((track) => track.kind === kind);
  }

  #toggle(kind: Kind): boolean {
    const track = this.#trackOf(kind);
    if (track) track.enabled = !track.enabled;
    return track?.enabled ?? false;
  }

  /** A device that was pulled out is replaced by another one, if there is any. */
  #watch(track: MediaStreamTrack): void {
    track.addEventListener("ended", () => {
      const isScreen = track.kind === "video" && this.#wishes.screenId !== undefined;
      if (!this.#isClosed && !isScreen) void this.#change(track.kind as Kind, "");
    });
  }

  async #change(kind: Kind, id: string): Promise<boolean> {
    const old = this.#trackOf(kind);
    if (!old) return false;
    const device = id ? { deviceId: { exact: id } } : true;
    try {
      const wanted = kind === "audio" ? { audio: device } : { video: device };
      const [track] = (await navigator.mediaDevices.getUserMedia(wanted)).getTracks();
      if (!track) return false;
      if (this.#isClosed) {
        track.stop();
        return false;
      }
      track.enabled = old.enabled;
      this.#watch(track);
      this.#stream.addTrack(track);
      this.#stream.removeTrack(old);
      await this.#senderOf(kind)?.replaceTrack(track);
      setTimeout(() => old.stop(), overlap);
      return true;
    } catch (failure) {
      console.error(`The ${kind} device can't be changed: ${failure}`);
      return false;
    }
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

/** Electron captures the screen that was chosen in our own list; a browser asks the user itself. */
async function captureScreen(id: string): Promise<MediaStream | undefined> {
  const rates = { minFrameRate: 5, maxFrameRate: 10 };
  const mandatory = { chromeMediaSource: "desktop", chromeMediaSourceId: id, minWidth: 160, minHeight: 120, ...rates };
  try {
    if (!navigator.userAgent.includes("Electron")) {
      return await navigator.mediaDevices.getDisplayMedia({ video: { frameRate: { max: 10 } } });
    }
    return await navigator.mediaDevices.getUserMedia({ video: { mandatory } as MediaTrackConstraints });
  } catch (failure) {
    console.error(`Error getting screen stream: ${failure}`);
    return undefined;
  }
}
