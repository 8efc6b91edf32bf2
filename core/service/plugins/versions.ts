/** Whether the value is a version of three or four numbers, such as "1.2.3" or, with a build number, "1.2.3.4". */
export const isVersion = (value: unknown): value is string =>
  typeof value === "string" && /^\d{1,6}(\.\d{1,6}){2,3}$/.test(value);

/** Returns -1 if `a` is older than `b`, 1 if it is newer, otherwise 0. Missing parts count as 0. */
export function compareVersions(a: string, b: string): -1 | 0 | 1 {
  const [left, right] = [a, b].map((version) => version.split(".").map((part) => Number.parseInt(part, 10) || 0));
  for (const index of [0, 1, 2, 3]) {
    const difference = (left?.[index] ?? 0) - (right?.[index] ?? 0);
    if (difference) return difference < 0 ? -1 : 1;
  }
  return 0;
}
