import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { text } from "./texts.ts";

interface PictureOptions {
  /** The accepted file extensions, in lower case. */
  kinds: readonly string[];
  /** Returns the size of the result for that of the file. */
  fit(width: number, height: number): [width: number, height: number];
  /** The JPEG quality from 0 to 1; by default the browser's own. */
  quality?: number;
}

/**
 * Converts a chosen picture into a JPEG of the wanted size, as a data URL. Throws an error with a text for the user if
 * the file is no readable picture.
 */
export async function readPictureFile(file: File, { kinds, fit, quality }: PictureOptions): Promise<string> {
  const unreadable = () => new Error(text("picture.unreadable") + file.name);
  if (!kinds.includes(ovService.extractFileExtension(file.name).toLowerCase())) throw unreadable();
  const picture = await createImageBitmap(file).catch(() => {
    throw unreadable();
  });
  const canvas = document.createElement("canvas");
  // Scaling down a very long picture could round its short side to 0.
  const side = (length: number) => Math.max(1, Math.round(length));
  [canvas.width, canvas.height] = fit(picture.width, picture.height).map(side) as [number, number];
  const context = canvas.getContext("2d");
  if (!context) throw unreadable();
  // JPEG has no transparency: such parts become white.
  context.fillStyle = "white";
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(picture, 0, 0, canvas.width, canvas.height);
  picture.close();
  return canvas.toDataURL("image/jpeg", quality);
}
