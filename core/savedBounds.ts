import type { Rectangle } from "electron";
import { DbWork } from "./service/DbWork.ts";
import { error, reason } from "./service/quorlConsole.ts";

export const defaultSize = { width: 1000, height: 600 };

/** What is kept of the window's last place and size; either may be missing. */
export interface SavedBounds {
  position?: Pair;
  size?: Pair;
}
type Pair = readonly [first: number, second: number];
/** The page stores "WindowSizes" too, after it has laid itself out anew; the last one to write wins. */
type BoundsName = "WindowPosition" | "WindowSizes";

export const loadBounds = (): SavedBounds => ({ position: load("WindowPosition"), size: load("WindowSizes") });

/** A failed save costs no more than the last place: the next move tries again. */
export function saveBounds(name: BoundsName, value: number[]): void {
  try {
    DbWork.do.userStorage.set([-1, -1, name], { value: JSON.stringify(value) });
  } catch (failure) {
    error(reason(failure));
  }
}

/**
 * Where the window opens: at its last place when its upper left corner is still on a display, which may have been unplugged
 * meanwhile, and then in its last size when that fits the display in one direction at least. Without a saved place only the
 * size counts.
 */
export function choosePlace(
  { position, size }: SavedBounds,
  displayAt: (rectangle: Rectangle) => Rectangle | undefined,
): Partial<Rectangle> {
  const saved = size && { width: size[0], height: size[1] };
  if (!position) return saved ?? {};
  const [x, y] = position;
  const display = displayAt({ x, y, ...defaultSize, ...saved });
  if (!display || !isWithin(x, display.x, display.width) || !isWithin(y, display.y, display.height)) return {};
  const fits = saved && (display.height >= saved.height || display.width >= saved.width);
  return { x, y, ...(fits ? saved : {}) };
}

/** Windows counts an edge of the frame that nobody sees: a window at the left of a display begins before that. */
const unseenEdge = 8;
const isWithin = (at: number, start: number, length: number): boolean =>
  at >= start - unseenEdge && at < start + length;

function load(name: BoundsName): Pair | undefined {
  const { userStorage } = DbWork.do;
  try {
    const text = userStorage.get(-1, -1, name)?.value;
    if (!text) return undefined;
    const pair = readPair(text);
    if (!pair) userStorage.remove(-1, -1, name);
    return pair;
  } catch (failure) {
    // The client is of use without the last place of its window.
    error(reason(failure));
    return undefined;
  }
}

function readPair(text: string): Pair | undefined {
  try {
    const value: unknown = JSON.parse(text);
    if (Array.isArray(value) && value.length === 2 && value.every(Number.isFinite)) return [value[0], value[1]];
  } catch {
    // Not JSON: it says nothing of a window either.
  }
  return undefined;
}
