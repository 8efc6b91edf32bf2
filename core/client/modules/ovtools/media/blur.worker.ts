/** Finds the person in camera frames with a segmentation model, and blurs the background. */
import { onePerson } from "./personMask.ts";

/** The first request names the folder of the model, all others hold a frame. Each gets one response. */
export type BlurRequest = { base: string } | { image: ImageBitmap; radius: number; isSinglePerson: boolean };
export interface BlurResponse {
  image?: ImageBitmap;
  failure?: string;
}

/** The part of the library's API that is used here. */
interface Segmentation {
  setOptions(options: { modelSelection: number; selfieMode: boolean }): void;
  onResults(listener: (results: { segmentationMask: ImageBitmap }) => void): void;
  initialize(): Promise<void>;
  send(input: { image: ImageBitmap }): Promise<void>;
}

/**
 * Globals that the library defines or expects. It was written for pages, so the parts of the DOM that it uses are
 * stubbed.
 */
const scope = globalThis as unknown as {
  importScripts(address: string): void;
  SelfieSegmentation: new (options: { locateFile(name: string): string }) => Segmentation;
};
Object.assign(scope, {
  window: scope,
  document: {
    addEventListener() {},
    exitPointerLock() {},
    createElement: (name: string) => (name === "canvas" ? new OffscreenCanvas(1, 1) : new ScriptStub()),
    body: { appendChild: (script: ScriptStub) => script.load() },
  },
});

class ScriptStub extends EventTarget {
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

addEventListener("message", async ({ data }: MessageEvent<BlurRequest>) => {
  try {
    if ("base" in data) {
      await load(data.base);
      return respond({});
    }
    await model.send({ image: data.image });
    if (mask) draw(data.image, (data.isSinglePerson && onePerson(mask)) || mask, data.radius);
    mask?.close();
    mask = undefined;
    data.image.close();
    respond({ image: canvas.transferToImageBitmap() });
  } catch (failure) {
    respond({ failure: `${failure}` });
  }
});

function respond(response: BlurResponse): void {
  postMessage(response, { transfer: response.image ? [response.image] : [] });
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

/** Draws the person sharp, in front of the blurred frame. */
function draw(image: ImageBitmap, person: CanvasImageSource, radius: number): void {
  const { width, height } = image;
  Object.assign(canvas, { width, height });
  if (!context) return;
  context.drawImage(person, 0, 0, width, height);
  context.globalCompositeOperation = "source-in";
  context.drawImage(image, 0, 0, width, height);
  context.globalCompositeOperation = "destination-over";
  context.filter = `blur(${radius}px)`;
  const overlap = 2 * radius; // otherwise the blur darkens the edges
  context.drawImage(image, -overlap, -overlap, width + 2 * overlap, height + 2 * overlap);
}
