import { readPictureFile } from "../../ui/pictureFile.ts";
import { text } from "../../ui/texts.ts";

const kinds = ["jpg", "jpeg", "png", "webp"];
export const acceptedPictures = kinds.map((kind) => `.${kind}`).join();

/**
 * Maximum length of the longer side in pixels, and of the picture as text. All backgrounds are stored in one record.
 */
const maxSidePx = 1920;
const maxTextLength = 716_800;

/**
 * Returns the picture as text, scaled down so that it can be stored. Throws an error that tells the user why it can't
 * be used.
 */
export async function prepareCustomImage(file: File): Promise<string> {
  const fit = (width: number, height: number): [number, number] => {
    const scale = Math.min(1, maxSidePx / Math.max(width, height));
    return [width * scale, height * scale];
  };
  const picture = await readPictureFile(file, { kinds, fit, quality: 0.8 });
  if (picture.length > maxTextLength) throw new Error(text("background.tooLarge"));
  return picture;
}
