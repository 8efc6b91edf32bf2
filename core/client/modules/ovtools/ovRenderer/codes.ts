/** BARCODE: draws QR codes and product barcodes from their data. */
// @ts-expect-error: only the whole library has types, and it is ten times as large
import * as encoders from "jsbarcode/bin/barcodes/EAN_UPC";
// @ts-expect-error: the types of the whole library would declare the globals of Node.js in the page
import { create as createQR } from "qrcode/lib/core/qrcode.js";
import { type Markup, markup } from "../../../source/ui/markup.ts";
import { pictureAddress } from "../other/pictureData.ts";
import type { Drawer } from "./drawing.ts";
import { truncate } from "./longTexts.ts";
import { readBarcode } from "./messageBodies.ts";

export const drawBarcode: Drawer = ({ Msg }) => {
  const code = readBarcode(Msg);
  const format = code?.Format.replace(/[_|-]/g, "").toLowerCase();
  const html = code?.Data && (drawCode(format ?? "", code.Data) || storedPicture(code.Body, truncate(code.Data)));
  return { html: html || markup`<br>---- Incorrect Barcode Data ----<br><br>`, isBlock: true };
};

interface Encoder {
  valid(): boolean;
  /** Returns the bars as ones and zeros. */
  encode(): { data: string };
}

const productEncoders: Record<string, new (data: string, options: { flat: true }) => Encoder> = {
  upca: encoders.UPC,
  ean13: encoders.EAN13,
  ean8: encoders.EAN8,
};

function drawCode(format: string, data: string): Markup | false {
  try {
    if (format === "qrcode") return drawQR(data);
    const ProductEncoder = productEncoders[format];
    if (ProductEncoder) return drawBars(data, new ProductEncoder(data, { flat: true }));
  } catch {
    // The data are too long for this code.
  }
  return false;
}

/**
 * The number of digits that the largest QR code can hold. Checked first, because the library takes seconds to reject a
 * megabyte.
 */
const maxQRLength = 7089;

/** Throws if the data are too long. The white margin that scanners need is in the style sheet. */
export function drawQR(data: string, label = data): Markup {
  if (data.length > maxQRLength) throw new RangeError("Too long for a QR code");
  const { modules } = createQR(data, { errorCorrectionLevel: "L" });
  const { size } = modules;
  let path = "";
  for (let y = 0; y < size; y++) for (let x = 0; x < size; x++) if (modules.get(y, x)) path += `M${x} ${y}h1v1h-1z`;
  return markup`<svg class="ov-code ov-qr" viewBox="0 0 ${size} ${size}" role="img" aria-label="${label}">
    <path d="${path}"/></svg>`;
}

function drawBars(data: string, code: Encoder): Markup | false {
  if (!code.valid()) return false;
  const bars = code.encode().data;
  const path = [...bars.matchAll(/1+/g)]
    .map((bar) => `M${bar.index} 0h${bar[0].length}v40h-${bar[0].length}z`)
    .join("");
  const drawing = markup`<svg viewBox="0 0 ${bars.length} 40" preserveAspectRatio="none"><path d="${path}"/></svg>`;
  return markup`<span class="ov-code">${drawing}${data}</span>`;
}

function storedPicture(body: string, data: string): Markup | "" {
  const source = pictureAddress(body);
  return source && markup`<span class="ov-code"><img src="${source}" title="${data}" alt="">${data}</span>`;
}
