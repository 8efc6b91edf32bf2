import { DbWork } from "./service/DbWork.ts";
import { err, reason } from "./service/quorlConsole.ts";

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
    err(reason(failure));
  }
}

function load(name: BoundsName): Pair | undefined {
  const text = DbWork.do.userStorage.get(-1, -1, name)?.value;
  if (!text) return undefined;
  try {
    const value: unknown = JSON.parse(text);
    if (Array.isArray(value) && value.length === 2 && value.every(Number.isFinite)) return [value[0], value[1]];
  } catch {
    // Not JSON: removed like every other value that says nothing of a window.
  }
  DbWork.do.userStorage.remove(-1, -1, name);
  return undefined;
}
