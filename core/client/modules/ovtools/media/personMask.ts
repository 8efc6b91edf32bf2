/** Reduces the mask of all people in a camera frame to one person, the one in front of the camera. */

/** The mask is scaled to this many cells in each direction. */
const grid = 192;
const threshold = 128;

const maskContext =
  globalThis.OffscreenCanvas && new OffscreenCanvas(grid, grid).getContext("2d", { willReadFrequently: true });

/** Returns the mask of the person closest to the centre of the frame, or undefined if there is none. */
export function onePerson(mask: CanvasImageSource): OffscreenCanvas | undefined {
  if (!maskContext) return undefined;
  maskContext.clearRect(0, 0, grid, grid);
  maskContext.drawImage(mask, 0, 0, grid, grid);
  const pixels = maskContext.getImageData(0, 0, grid, grid);
  const { data } = pixels;
  const cells = Uint8Array.from({ length: grid * grid }, (_, cell) =>
    Number((data[cell * 4 + 3] ?? 0) > threshold || (data[cell * 4] ?? 0) > threshold),
  );
  const person = connectedToCentre(cells, grid);
  if (!person) return undefined;
  for (const [cell, isPerson] of person.entries()) data.fill(isPerson ? 255 : 0, cell * 4, cell * 4 + 4);
  maskContext.putImageData(pixels, 0, 0);
  return maskContext.canvas;
}

/** Returns the set cells that are connected to the one closest to the centre of the square. */
export function connectedToCentre(cells: Uint8Array, width: number): Uint8Array | undefined {
  const middle = width / 2;
  let seed = -1;
  let nearest = Number.POSITIVE_INFINITY;
  for (const [cell, isSet] of cells.entries()) {
    const distance = isSet ? (Math.floor(cell / width) - middle) ** 2 + ((cell % width) - middle) ** 2 : nearest;
    if (distance < nearest) [seed, nearest] = [cell, distance];
  }
  if (seed < 0) return undefined;
  const found = new Uint8Array(cells.length);
  const stack = [seed];
  for (let cell = stack.pop(); cell !== undefined; cell = stack.pop()) {
    if (!cells[cell] || found[cell]) continue;
    found[cell] = 1;
    const column = cell % width;
    if (column > 0) stack.push(cell - 1);
    if (column < width - 1) stack.push(cell + 1);
    stack.push(cell - width, cell + width); // what is outside has no value
  }
  return found;
}
