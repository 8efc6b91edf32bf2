/** A picture of more pixels takes more than 16 MB as soon as it is seen, and only some bytes of whoever sends it. */
const mostPixels = 4_194_304;

/**
 * The address of a picture that came as a text in Base64: a PNG or a JPEG. Empty for any other, and for one that is too
 * large to be shown.
 */
export function pictureAddress(data: string): string {
  try {
    const bytes = atob(data);
    const isPng = bytes.startsWith("\x89PNG\r\n\x1a\n") && bytes.startsWith("IHDR", 12);
    if (!((isPng ? pixelsOfPng(bytes) : pixelsOfJpeg(bytes)) <= mostPixels)) return "";
    return `data:image/${isPng ? "png" : "jpeg"};base64,${data.replace(/\s/g, "")}`;
  } catch {
    return ""; // not Base64
  }
}

/** Two bytes as a number; NaN behind the end. */
const pair = (bytes: string, at: number) => bytes.charCodeAt(at) * 256 + bytes.charCodeAt(at + 1);

function pixelsOfPng(bytes: string): number {
  const [width, height] = [16, 20].map((at) => pair(bytes, at) * 65_536 + pair(bytes, at + 2)) as [number, number];
  return width * height;
}

/** Its size stands behind its tables and whatever programs have noted, such as a smaller picture with a size of its own. */
function pixelsOfJpeg(bytes: string): number {
  const marker = /\xff+([^\xff])/sy;
  marker.lastIndex = bytes.startsWith("\xff\xd8") ? 2 : bytes.length;
  for (;;) {
    const [, kind = ""] = marker.exec(bytes) ?? [];
    const start = marker.lastIndex;
    if (/[\xc0-\xc2]/.test(kind)) return pair(bytes, start + 3) * pair(bytes, start + 5);
    if (!/[\xc4\xdb\xdd\xe0-\xef\xfe]/.test(kind)) return Number.NaN;
    marker.lastIndex = start + pair(bytes, start);
  }
}
