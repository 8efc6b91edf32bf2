/** Pixels between and around the tiles. */
export const gap = 8;
const minTileWidth = 120;
const stripHeight = { min: 72, max: 135 };

interface TilePlaces {
  columns: number;
  /** In pixels: the width of a column, the height of the first row, and the height of all others. */
  width: number;
  first: number;
  height: number;
}

/** Arranges tiles of 4:3 as large as they fit. `width` and `height` don't include the outer gaps. */
export function fitTiles(count: number, width: number, height: number, hasSpotlight: boolean): TilePlaces {
  if (hasSpotlight && count > 1) {
    const row = Math.max(stripHeight.min, Math.min(stripHeight.max, Math.floor(height / 5)));
    const large = Math.min(width, Math.floor((4 * (height - row - gap)) / 3));
    const columns = Math.max(1, Math.ceil((large + gap) / (Math.floor((4 * row) / 3) + gap)));
    const column = Math.floor((large - gap * (columns - 1)) / columns);
    return { columns, width: column, first: Math.floor((3 * large) / 4), height: row };
  }
  let best = { columns: 1, width: 0 };
  for (let columns = 1; columns <= count; columns++) {
    const rows = Math.ceil(count / columns);
    const wide = Math.floor((width - gap * (columns - 1)) / columns);
    const high = Math.floor((height - gap * (rows - 1)) / rows);
    const tile = Math.min(wide, Math.floor((4 * high) / 3));
    if (tile > best.width) best = { columns, width: tile };
  }
  if (best.width < minTileWidth) {
    best = { columns: Math.max(1, Math.floor((width + gap) / (minTileWidth + gap))), width: minTileWidth };
  }
  const row = Math.floor((3 * best.width) / 4);
  return { ...best, first: row, height: row };
}
