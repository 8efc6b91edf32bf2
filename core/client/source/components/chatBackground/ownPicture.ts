import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";

const kinds = ["jpg", "jpeg", "png", "webp"];
export const acceptedPictures = kinds.map((kind) => `.${kind}`).join();

/** The longer side in pixels, and the length of the picture as text: all choices are kept together. */
const largestSide = 1920;
const longestText = 716_800;

/** A picture that is small enough to be kept. Throws the reason why there is none. */
export async function prepareCustomImage(file: File): Promise<string> {
  const unreadable = () => new Error(ovService.Lang(555) + file.name);
  if (!kinds.includes(ovService.extractFileExtension(file.name).toLowerCase())) throw unreadable();
  const picture = await createImageBitmap(file).catch(() => {
    throw unreadable();
  });
  const scale = Math.min(1, largestSide / Math.max(picture.width, picture.height));
  const canvas = document.createElement("canvas");
  canvas.width = Math.round(picture.width * scale);
  canvas.height = Math.round(picture.height * scale);
  const pen = canvas.getContext("2d");
  if (!pen) throw unreadable();
  // Where the picture is transparent.
  pen.fillStyle = "white";
  pen.fillRect(0, 0, canvas.width, canvas.height);
  pen.drawImage(picture, 0, 0, canvas.width, canvas.height);
  picture.close();
  const text = canvas.toDataURL("image/jpeg", 0.8);
  if (text.length > longestText) throw new Error(ovService.Lang(1001));
  return text;
}
