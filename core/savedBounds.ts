import type { Rectangle } from "electron";
import { DbWork } from "./service/DbWork.ts";
import { error, reason } from "./service/quorlConsole.ts";

export const defaultSize = { width: 1000, height: 600 };

/** The window's last position and size, each undefined if it isn't stored. */
export interface SavedBounds {
  position?: Pair;
  size?: Pair;
}
type Pair = readonly [first: number, second: number];
/** The page also writes "WindowSizes" after its layout has changed; the last write wins. */
type BoundsName = "WindowPosition" | "WindowSizes";

export const loadBounds = (): SavedBounds => ({ position: load("WindowPosition"), size: load("WindowSizes") });

/** Logs a failed write without a retry: the next move or resize saves the bounds again. */
export function saveBounds(name: BoundsName, value: number[]): void {
  try {
    DbWork.do.userStorage.set([-1, -1, name], { value: JSON.stringify(value) });
  } catch (failure) {
    error(reason(failure));
  }
}

/**
 * Returns the bounds for the new window. The saved position is used only if its upper left corner is still on a
 * display, because that display may have been unplugged. The saved size is used only if it fits the display in at least
 * one direction. Without a saved position, the saved size is used as it is.
 */
export function chooseBounds(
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

/** Windows counts an invisible frame border, so a window at the left edge of a display has a slightly smaller x. */
const frameMargin = 8;
const isWithin = (at: number, start: number, length: number): boolean =>
  at >= start - frameMargin && at < start + length;

function load(name: BoundsName): Pair | undefined {
  const { userStorage } = DbWork.do;
  try {
    const text = userStorage.get(-1, -1, name)?.value;
    if (!text) return undefined;
    const pair = readPair(text);
    if (!pair) userStorage.remove(-1, -1, name);
    return pair;
  } catch (failure) {
    // The client works without the saved bounds.
    error(reason(failure));
    return undefined;
  }
}

function readPair(text: string): Pair | undefined {
  try {
    const value: unknown = JSON.parse(text);
    if (Array.isArray(value) && value.length === 2 && value.every(Number.isFinite)) return [value[0], value[1]];
  } catch {}
  return undefined;
}
