/**
 * Limits the memory for a decoded picture to 16 MB. A few bytes from another user can contain a picture of any size.
 */
const maxPixels = 4_194_304;

/**
 * Returns the data URL of a PNG or JPEG in Base64. Returns an empty text for other formats, and for pictures that are
 * too large to be decoded.
 */
export function pictureAddress(data: string): string {
  try {
    const bytes = atob(data);
    const isPng = bytes.startsWith("\x89PNG\r\n\x1a\n") && bytes.startsWith("IHDR", 12);
    if (!((isPng ? pixelsOfPng(bytes) : pixelsOfJpeg(bytes)) <= maxPixels)) return "";
    return `data:image/${isPng ? "png" : "jpeg"};base64,${data.replace(/\s/g, "")}`;
  } catch {
    return ""; // not Base64
  }
}

/** Reads a 16-bit number. NaN after the end of the data. */
const readUint16 = (bytes: string, at: number) => bytes.charCodeAt(at) * 256 + bytes.charCodeAt(at + 1);

function pixelsOfPng(bytes: string): number {
  const [width, height] = [16, 20].map((at) => readUint16(bytes, at) * 65_536 + readUint16(bytes, at + 2)) as [
    number,
    number,
  ];
  return width * height;
}

/** The size follows after tables and metadata, which may contain a thumbnail with a size of its own. */
function pixelsOfJpeg(bytes: string): number {
  const marker = /\xff+([^\xff])/sy;
  marker.lastIndex = bytes.startsWith("\xff\xd8") ? 2 : bytes.length;
  for (;;) {
    const [, kind = ""] = marker.exec(bytes) ?? [];
    const start = marker.lastIndex;
    if (/[\xc0-\xc2]/.test(kind)) return readUint16(bytes, start + 3) * readUint16(bytes, start + 5);
    if (!/[\xc4\xdb\xdd\xe0-\xef\xfe]/.test(kind)) return Number.NaN;
    marker.lastIndex = start + readUint16(bytes, start);
  }
}
