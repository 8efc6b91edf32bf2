/** True for three or four numbers joined by ".": a client's version, with or without its build number. */
export const isVersion = (value: unknown): value is string =>
  typeof value === "string" && /^\d{1,6}(\.\d{1,6}){2,3}$/.test(value);

/** -1 when `a` is the older version, 1 when it is the newer one. A missing part counts as 0. */
export function compareVersions(a: string, b: string): -1 | 0 | 1 {
  const [left, right] = [a, b].map((version) => version.split(".").map((part) => Number.parseInt(part, 10) || 0));
  for (const index of [0, 1, 2, 3]) {
    const difference = (left?.[index] ?? 0) - (right?.[index] ?? 0);
    if (difference) return difference < 0 ? -1 : 1;
  }
  return 0;
}
