/** Pixels between tiles, and around them. */
export const gap = 8;
const smallestTile = 120;
const strip = { least: 72, most: 135 };

interface TilePlaces {
  columns: number;
  /** Pixels of a column, of the first row, and of the others. */
  width: number;
  first: number;
  height: number;
}

/** Places tiles of 4:3 as large as they get. The room is that between the edges. */
export function fitTiles(count: number, width: number, height: number, hasSpotlight: boolean): TilePlaces {
  if (hasSpotlight && count > 1) {
    const row = Math.max(strip.least, Math.min(strip.most, Math.floor(height / 5)));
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
  if (best.width < smallestTile) {
    best = { columns: Math.max(1, Math.floor((width + gap) / (smallestTile + gap))), width: smallestTile };
  }
  const row = Math.floor((3 * best.width) / 4);
  return { ...best, first: row, height: row };
}
