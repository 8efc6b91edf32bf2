import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";

interface PictureOptions {
  /** The endings of the files that are taken. */
  kinds: readonly string[];
  /** The size that it is to have. */
  fit(width: number, height: number): [width: number, height: number];
  /** From 0 to 1; the browser has a choice of its own. */
  quality?: number;
}

/** A chosen picture as a JPEG of the right size, as a data address. Throws the reason why there is none, in words. */
export async function readPictureFile(file: File, { kinds, fit, quality }: PictureOptions): Promise<string> {
  const unreadable = () => new Error(ovService.Lang(555) + file.name);
  if (!kinds.includes(ovService.extractFileExtension(file.name).toLowerCase())) throw unreadable();
  const picture = await createImageBitmap(file).catch(() => {
    throw unreadable();
  });
  const canvas = document.createElement("canvas");
  // Of a very long one a side would vanish, and the whole picture with it.
  const side = (length: number) => Math.max(1, Math.round(length));
  [canvas.width, canvas.height] = fit(picture.width, picture.height).map(side) as [number, number];
  const pen = canvas.getContext("2d");
  if (!pen) throw unreadable();
  // Where the picture is transparent.
  pen.fillStyle = "white";
  pen.fillRect(0, 0, canvas.width, canvas.height);
  pen.drawImage(picture, 0, 0, canvas.width, canvas.height);
  picture.close();
  return canvas.toDataURL("image/jpeg", quality);
}
