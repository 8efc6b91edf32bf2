/**
 * Keeps the person in a camera picture sharp and blurs what is behind. A worker does it: on a computer without a graphics
 * processor a picture takes long.
 */

import { ovConst } from "../../../source/service/ovConst.ts";
import type { BlurAnswer, BlurOrder } from "./blur.worker.ts";

declare global {
  /** Another folder with a model. */
  var OVBlurAssetBase: string | undefined;
}

export interface BlurStats {
  fps: number;
  avgInferenceMs: number;
}

const largestRadius = 20;
const frameRate = 30;
const usualStrength = 50;

/** A picture that suffers more from the blur than it gains. */
export const isTooSlow = ({ fps, avgInferenceMs }: BlurStats): boolean => fps < 12 || avgInferenceMs > 120;

export const canBlur = (): boolean => typeof HTMLCanvasElement.prototype.captureStream === "function";

/** 0 to 100; what is no number counts as half. */
export function blurRadius(strength: unknown): number {
  const value = Number.parseInt(String(strength), 10);
  const known = Number.isNaN(value) ? usualStrength : Math.min(Math.max(value, 0), 100);
  return Math.round((known / 100) * largestRadius);
}

export class MediaBlur {
  /** Hears once a second how it goes. */
  onStats: ((stats: BlurStats) => void) | undefined;
  isSinglePerson = Number(ovConst.ClientSettings.BackgroundBlurSinglePerson) === 1;
  #radius = blurRadius(usualStrength);
  #model: BlurModel | undefined;
  #run: BlurRun | undefined;

  /** Loads the model, which takes its time. */
  async preload(): Promise<void> {
    await this.#load();
  }

  /** The stream with a blurred background and its own sound. Its tracks go on belonging to the caller. */
  async wrap(stream: MediaStream): Promise<MediaStream> {
    const model = await this.#load();
    // Stopped meanwhile: nobody waits for the pictures.
    if (model !== this.#model) return new MediaStream();
    this.#run?.stop();
    const run = new BlurRun(stream, {
      blur: (image) => model.ask({ image, radius: this.#radius, isSinglePerson: this.isSinglePerson }),
      tell: (stats) => this.onStats?.(stats),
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

/** The worker with the model. It takes one picture at a time. */
class BlurModel {
  readonly #worker = new Worker("build/blur.worker.js");
  readonly loaded: Promise<unknown>;
  #answer = Promise.withResolvers<ImageBitmap | undefined>();
  #turn: Promise<unknown> = Promise.resolve();

  constructor() {
    this.#worker.addEventListener("message", ({ data }: MessageEvent<BlurAnswer>) => {
      if (data.failure === undefined) this.#answer.resolve(data.image);
      else this.#answer.reject(new Error(data.failure));
    });
    this.#worker.addEventListener("error", ({ message }) => this.#answer.reject(new Error(message)));
    this.loaded = this.ask({
      base: new URL(`${globalThis.OVBlurAssetBase || "build/selfie"}/`, document.baseURI).href,
    });
  }

  /** Nothing when it was closed meanwhile. */
  ask(order: BlurOrder): Promise<ImageBitmap | undefined> {
    const answer = this.#turn.then(() => {
      this.#answer = Promise.withResolvers();
      this.#worker.postMessage(order, "image" in order ? [order.image] : []);
      return this.#answer.promise;
    });
    this.#turn = answer.catch(() => {}); // told to who asked
    return answer;
  }

  close(): void {
    this.#worker.terminate();
    this.#answer.resolve(undefined);
  }
}

interface RunOptions {
  blur(image: ImageBitmap): Promise<ImageBitmap | undefined>;
  tell(stats: BlurStats): void;
}

/** One stream on its way through the model. */
class BlurRun {
  readonly #stream: MediaStream;
  readonly #options: RunOptions;
  readonly #input = document.createElement("video");
  readonly #canvas = document.createElement("canvas");
  readonly #context = this.#canvas.getContext("bitmaprenderer");
  #output: MediaStream | undefined;
  #isStopped = false;
  #window = { start: 0, frames: 0, busy: 0 };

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
    void this.#work();
    return this.#output;
  }

  stop(): void {
    this.#isStopped = true;
    for (const track of this.#output?.getVideoTracks() ?? []) track.stop();
    this.#input.srcObject = null;
  }

  /** One frame at a time is in the model. A timer paces it: a hidden window draws no frames, but goes on sending. */
  async #work(): Promise<void> {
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
      this.#window.busy += busy;
      this.#count();
      await new Promise((resolve) => setTimeout(resolve, Math.max(1000 / frameRate - busy, 0)));
    }
  }

  #count(): void {
    const now = performance.now();
    this.#window.start ||= now;
    const { start, busy } = this.#window;
    const frames = ++this.#window.frames;
    if (now - start < 1000) return;
    this.#options.tell({
      fps: Math.round((frames * 1000) / (now - start)),
      avgInferenceMs: Math.round(busy / frames),
    });
    this.#window = { start: now, frames: 0, busy: 0 };
  }
}
