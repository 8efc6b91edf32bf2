/** Finds the person in camera pictures with a model, and blurs what is behind. */
import { onePerson } from "./personMask.ts";

/** First the folder of the model, then the pictures. Each is answered. */
export type BlurOrder = { base: string } | { image: ImageBitmap; radius: number; isSinglePerson: boolean };
export interface BlurAnswer {
  image?: ImageBitmap;
  failure?: string;
}

/** What the folder holds. */
interface Segmentation {
  setOptions(options: { modelSelection: number; selfieMode: boolean }): void;
  onResults(listener: (results: { segmentationMask: ImageBitmap }) => void): void;
  initialize(): Promise<void>;
  send(input: { image: ImageBitmap }): Promise<void>;
}

/** What the library finds in this worker, and leaves behind. It knows only pages: this is as much of one as it needs. */
const scope = globalThis as unknown as {
  importScripts(address: string): void;
  SelfieSegmentation: new (options: { locateFile(name: string): string }) => Segmentation;
};
Object.assign(scope, {
  window: scope,
  document: {
    addEventListener() {},
    exitPointerLock() {},
    createElement: (name: string) => (name === "canvas" ? new OffscreenCanvas(1, 1) : new LateScript()),
    body: { appendChild: (script: LateScript) => script.load() },
  },
});

class LateScript extends EventTarget {
  #address = "";

  setAttribute(name: string, value: string): void {
    if (name === "src") this.#address = value;
  }

  load(): void {
    scope.importScripts(this.#address);
    this.dispatchEvent(new Event("load"));
  }
}

let model: Segmentation;
let mask: ImageBitmap | undefined;
const canvas = new OffscreenCanvas(1, 1);
const context = canvas.getContext("2d");

addEventListener("message", async ({ data }: MessageEvent<BlurOrder>) => {
  try {
    if ("base" in data) {
      await load(data.base);
      return answer({});
    }
    await model.send({ image: data.image });
    if (mask) draw(data.image, (data.isSinglePerson && onePerson(mask)) || mask, data.radius);
    mask?.close();
    mask = undefined;
    data.image.close();
    answer({ image: canvas.transferToImageBitmap() });
  } catch (failure) {
    answer({ failure: `${failure}` });
  }
});

function answer(told: BlurAnswer): void {
  postMessage(told, { transfer: told.image ? [told.image] : [] });
}

async function load(base: string): Promise<void> {
  const locateFile = (name: string) => base + name;
  try {
    scope.importScripts(locateFile("selfie_segmentation.js"));
  } catch (failure) {
    throw new Error(`blur asset load failed: ${base} (${failure})`);
  }
  model = new scope.SelfieSegmentation({ locateFile });
  model.setOptions({ modelSelection: 1, selfieMode: false });
  model.onResults(({ segmentationMask }) => {
    mask = segmentationMask;
  });
  await model.initialize();
}

/** The person as he is, and behind him the whole picture blurred. */
function draw(image: ImageBitmap, person: CanvasImageSource, radius: number): void {
  const { width, height } = image;
  Object.assign(canvas, { width, height });
  if (!context) return;
  context.drawImage(person, 0, 0, width, height);
  context.globalCompositeOperation = "source-in";
  context.drawImage(image, 0, 0, width, height);
  context.globalCompositeOperation = "destination-over";
  context.filter = `blur(${radius}px)`;
  const beyond = 2 * radius; // else the edges grow dark
  context.drawImage(image, -beyond, -beyond, width + 2 * beyond, height + 2 * beyond);
}
