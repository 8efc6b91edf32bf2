/** Keeps the person in a camera picture sharp and blurs what is behind. The model that finds the person works in this page. */

import { ovConst } from "../../../source/service/ovConst.ts";

/** What the page loads from the folder of the model. */
interface Segmentation {
  setOptions(options: { modelSelection: number; selfieMode: boolean }): void;
  onResults(listener: (results: { image: CanvasImageSource; segmentationMask: CanvasImageSource }) => void): void;
  initialize(): Promise<void>;
  send(input: { image: HTMLVideoElement }): Promise<void>;
  close(): Promise<void>;
}
declare global {
  var SelfieSegmentation: (new (options: { locateFile(name: string): string }) => Segmentation) | undefined;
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
/** Cells of the mask in each direction, when one person is looked for. */
const grid = 192;
const threshold = 128;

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
  #model: Promise<Segmentation> | undefined;
  #run: BlurRun | undefined;

  /** Loads the model, which takes its time. */
  async preload(): Promise<void> {
    await this.#load();
  }

  /** The stream with a blurred background and its own sound. Its tracks go on belonging to the caller. */
  async wrap(stream: MediaStream): Promise<MediaStream> {
    this.#run?.stop();
    const model = await this.#load();
    const run = new BlurRun(model, stream, {
      radius: () => this.#radius,
      isSinglePerson: () => this.isSinglePerson,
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
    void this.#model?.then((model) => model.close()).catch(() => {}); // the failed load was told
    this.#model = undefined;
  }

  #load(): Promise<Segmentation> {
    this.#model ??= loadModel().catch((failure) => {
      this.#model = undefined;
      throw failure;
    });
    return this.#model;
  }
}

async function loadModel(): Promise<Segmentation> {
  const base = new URL(`${globalThis.OVBlurAssetBase || "build/selfie"}/`, document.baseURI).href;
  if (!globalThis.SelfieSegmentation) {
    const script = Object.assign(document.createElement("script"), { src: `${base}selfie_segmentation.js` });
    await new Promise((resolve, reject) => {
      script.addEventListener("load", resolve);
      script.addEventListener("error", () => reject(new Error(`blur asset load failed: ${script.src}`)));
      document.head.append(script);
    });
  }
  const { SelfieSegmentation } = globalThis;
  if (!SelfieSegmentation) throw new Error(`blur asset load failed: ${base}`);
  const model = new SelfieSegmentation({ locateFile: (name) => base + name });
  model.setOptions({ modelSelection: 1, selfieMode: false });
  await model.initialize();
  return model;
}

interface RunOptions {
  radius(): number;
  isSinglePerson(): boolean;
  tell(stats: BlurStats): void;
}

/** One stream on its way through the model. */
class BlurRun {
  readonly #model: Segmentation;
  readonly #stream: MediaStream;
  readonly #options: RunOptions;
  readonly #input = document.createElement("video");
  readonly #canvas = document.createElement("canvas");
  readonly #context = this.#canvas.getContext("2d");
  #output: MediaStream | undefined;
  #isStopped = false;
  #window = { start: 0, frames: 0, busy: 0 };

  constructor(model: Segmentation, stream: MediaStream, options: RunOptions) {
    this.#model = model;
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
    this.#model.onResults(({ image, segmentationMask }) => this.#draw(image, segmentationMask));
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
        await this.#model.send({ image: this.#input });
      } catch (failure) {
        if (!this.#isStopped) console.error(`[blur] ${failure}`);
        return;
      }
      const busy = performance.now() - start;
      this.#window.busy += busy;
      await new Promise((resolve) => setTimeout(resolve, Math.max(1000 / frameRate - busy, 0)));
    }
  }

  #draw(image: CanvasImageSource, mask: CanvasImageSource): void {
    const context = this.#context;
    if (!context || this.#isStopped) return;
    const { width, height } = this.#canvas;
    context.clearRect(0, 0, width, height);
    context.drawImage((this.#options.isSinglePerson() && onePerson(mask)) || mask, 0, 0, width, height);
    context.globalCompositeOperation = "source-in";
    context.drawImage(image, 0, 0, width, height);
    context.globalCompositeOperation = "destination-over";
    context.filter = `blur(${this.#options.radius()}px)`;
    context.drawImage(image, 0, 0, width, height);
    context.filter = "none";
    context.globalCompositeOperation = "source-over";
    this.#count();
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

let maskContext: CanvasRenderingContext2D | null | undefined;

/** The mask of the person at the centre of the picture, or next to it; nothing when nobody is there. */
function onePerson(mask: CanvasImageSource): HTMLCanvasElement | undefined {
  maskContext ??= Object.assign(document.createElement("canvas"), { width: grid, height: grid }).getContext("2d", {
    willReadFrequently: true,
  });
  if (!maskContext) return undefined;
  maskContext.clearRect(0, 0, grid, grid);
  maskContext.drawImage(mask, 0, 0, grid, grid);
  const pixels = maskContext.getImageData(0, 0, grid, grid);
  const { data } = pixels;
  const cells = Uint8Array.from({ length: grid * grid }, (_, cell) =>
    Number((data[cell * 4 + 3] ?? 0) > threshold || (data[cell * 4] ?? 0) > threshold),
  );
  const person = connectedToCentre(cells, grid);
  if (!person) return undefined;
  for (const [cell, isPerson] of person.entries()) data.fill(isPerson ? 255 : 0, cell * 4, cell * 4 + 4);
  maskContext.putImageData(pixels, 0, 0);
  return maskContext.canvas;
}

/** Of a square of cells those that belong together with the one nearest to its centre. */
export function connectedToCentre(cells: Uint8Array, width: number): Uint8Array | undefined {
  const middle = width / 2;
  let seed = -1;
  let nearest = Number.POSITIVE_INFINITY;
  for (const [cell, isSet] of cells.entries()) {
    const distance = isSet ? (Math.floor(cell / width) - middle) ** 2 + ((cell % width) - middle) ** 2 : nearest;
    if (distance < nearest) [seed, nearest] = [cell, distance];
  }
  if (seed < 0) return undefined;
  const found = new Uint8Array(cells.length);
  const stack = [seed];
  for (let cell = stack.pop(); cell !== undefined; cell = stack.pop()) {
    if (!cells[cell] || found[cell]) continue;
    found[cell] = 1;
    const column = cell % width;
    if (column > 0) stack.push(cell - 1);
    if (column < width - 1) stack.push(cell + 1);
    stack.push(cell - width, cell + width); // what is outside has no value
  }
  return found;
}
