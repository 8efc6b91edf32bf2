/**
 * Keeps the person in a camera video sharp and blurs the background. This runs in a worker, because a frame takes long
 * on a computer without a graphics processor.
 */

import { ovConst } from "../../../source/service/ovConst.ts";
import type { BlurRequest, BlurResponse } from "./blur.worker.ts";

declare global {
  /** Overrides the folder of the model. */
  var OVBlurAssetBase: string | undefined;
}

export interface BlurStats {
  fps: number;
  avgInferenceMs: number;
}

const maxRadius = 20;
const frameRate = 30;
const defaultStrength = 50;

/** Whether the computer is too slow for the blur: the video would stutter. */
export const isTooSlow = ({ fps, avgInferenceMs }: BlurStats): boolean => fps < 12 || avgInferenceMs > 120;

export const canBlur = (): boolean => typeof HTMLCanvasElement.prototype.captureStream === "function";

/** Converts a strength of 0 to 100 into pixels. Values that are no number count as 50. */
export function blurRadius(strength: unknown): number {
  const value = Number.parseInt(String(strength), 10);
  const known = Number.isNaN(value) ? defaultStrength : Math.min(Math.max(value, 0), 100);
  return Math.round((known / 100) * maxRadius);
}

export class MediaBlur {
  /** Called once a second. */
  onStats: ((stats: BlurStats) => void) | undefined;
  isSinglePerson = Number(ovConst.ClientSettings.BackgroundBlurSinglePerson) === 1;
  #radius = blurRadius(defaultStrength);
  #model: BlurModel | undefined;
  #run: BlurRun | undefined;

  /** Loads the model in advance, which takes a while. */
  async preload(): Promise<void> {
    await this.#load();
  }

  /**
   * Returns the stream with a blurred background and its original sound. The caller still has to stop the tracks of
   * `stream`.
   */
  async wrap(stream: MediaStream): Promise<MediaStream> {
    const model = await this.#load();
    // The blur was stopped while the model was loading.
    if (model !== this.#model) return new MediaStream();
    this.#run?.stop();
    const run = new BlurRun(stream, {
      blur: (image) => model.request({ image, radius: this.#radius, isSinglePerson: this.isSinglePerson }),
      onStats: (stats) => this.onStats?.(stats),
    });
    this.#run = run;
    return run.start();
  }

  setStrength(strength: unknown): void {
    this.#radius = blurRadius(strength);
  }

  stop(): void {
    this.#run?.stop();
    this.#run = undefined;
    this.#model?.close();
    this.#model = undefined;
  }

  async #load(): Promise<BlurModel> {
    const model = this.#model ?? new BlurModel();
    this.#model = model;
    try {
      await model.loaded;
    } catch (failure) {
      if (model === this.#model) this.stop();
      throw failure;
    }
    return model;
  }
}

/** The worker with the model. It processes one frame at a time. */
class BlurModel {
  readonly #worker = new Worker("build/blur.worker.js");
  readonly loaded: Promise<unknown>;
  #response = Promise.withResolvers<ImageBitmap | undefined>();
  #queue: Promise<unknown> = Promise.resolve();

  constructor() {
    this.#worker.addEventListener("message", ({ data }: MessageEvent<BlurResponse>) => {
      if (data.failure === undefined) this.#response.resolve(data.image);
      else this.#response.reject(new Error(data.failure));
    });
    this.#worker.addEventListener("error", ({ message }) => this.#response.reject(new Error(message)));
    this.loaded = this.request({
      base: new URL(`${globalThis.OVBlurAssetBase || "build/selfie"}/`, document.baseURI).href,
    });
  }

  /** Returns undefined if the worker was closed meanwhile. */
  request(request: BlurRequest): Promise<ImageBitmap | undefined> {
    const answer = this.#queue.then(() => {
      this.#response = Promise.withResolvers();
      this.#worker.postMessage(request, "image" in request ? [request.image] : []);
      return this.#response.promise;
    });
    this.#queue = answer.catch(() => {}); // the caller gets the failure
    return answer;
  }

  close(): void {
    this.#worker.terminate();
    this.#response.resolve(undefined);
  }
}

interface RunOptions {
  blur(image: ImageBitmap): Promise<ImageBitmap | undefined>;
  onStats(stats: BlurStats): void;
}

/** Passes one stream through the model, frame by frame. */
class BlurRun {
  readonly #stream: MediaStream;
  readonly #options: RunOptions;
  readonly #input = document.createElement("video");
  readonly #canvas = document.createElement("canvas");
  readonly #context = this.#canvas.getContext("bitmaprenderer");
  #output: MediaStream | undefined;
  #isStopped = false;
  #stats = { start: 0, frames: 0, busy: 0 };

  constructor(stream: MediaStream, options: RunOptions) {
    this.#stream = stream;
    this.#options = options;
  }

  async start(): Promise<MediaStream> {
    Object.assign(this.#input, {
      muted: true,
      playsInline: true,
      srcObject: new MediaStream(this.#stream.getVideoTracks()),
    });
    await this.#input.play();
    this.#canvas.width = this.#input.videoWidth || 640;
    this.#canvas.height = this.#input.videoHeight || 480;
    this.#output = this.#canvas.captureStream(frameRate);
    for (const track of this.#stream.getAudioTracks()) this.#output.addTrack(track);
    void this.#processFrames();
    return this.#output;
  }

  stop(): void {
    this.#isStopped = true;
    for (const track of this.#output?.getVideoTracks() ?? []) track.stop();
    this.#input.srcObject = null;
  }

  /**
   * Processes one frame at a time. It is paced by a timer, because a hidden window gets no animation frames but has to
   * go on sending.
   */
  async #processFrames(): Promise<void> {
    while (!this.#isStopped) {
      const start = performance.now();
      try {
        const blurred = await this.#options.blur(await createImageBitmap(this.#input));
        if (this.#isStopped || !blurred) return;
        this.#context?.transferFromImageBitmap(blurred);
      } catch (failure) {
        if (!this.#isStopped) console.error(`[blur] ${failure}`);
        return;
      }
      const busy = performance.now() - start;
      this.#stats.busy += busy;
      this.#reportStats();
      await new Promise((resolve) => setTimeout(resolve, Math.max(1000 / frameRate - busy, 0)));
    }
  }

  #reportStats(): void {
    const now = performance.now();
    this.#stats.start ||= now;
    const { start, busy } = this.#stats;
    const frames = ++this.#stats.frames;
    if (now - start < 1000) return;
    this.#options.onStats({
      fps: Math.round((frames * 1000) / (now - start)),
      avgInferenceMs: Math.round(busy / frames),
    });
    this.#stats = { start: now, frames: 0, busy: 0 };
  }
}
