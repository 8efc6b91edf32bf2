import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { readPictureFile } from "../../ui/pictureFile.ts";

const kinds = ["jpg", "jpeg", "png", "webp"];
export const acceptedPictures = kinds.map((kind) => `.${kind}`).join();

/** The longer side in pixels, and the length of the picture as text: all choices are kept together. */
const largestSide = 1920;
const longestText = 716_800;

/** A picture that is small enough to be kept. Throws the reason why there is none. */
export async function prepareCustomImage(file: File): Promise<string> {
  const fit = (width: number, height: number): [number, number] => {
    const scale = Math.min(1, largestSide / Math.max(width, height));
    return [width * scale, height * scale];
  };
  const text = await readPictureFile(file, { kinds, fit, quality: 0.8 });
  if (text.length > longestText) throw new Error(ovService.Lang(1001));
  return text;
}
