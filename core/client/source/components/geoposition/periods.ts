import type { TextKey } from "../../ui/texts.ts";

/** Periods that the map offers, with the numbers of their texts. Each is counted back from the time of the request. */

const minute = 60_000;
const day = 24 * 60 * minute;

/** Midnight `ago` days before `now`. Counts calendar days, as days with a clock change don't have 24 hours. */
const midnight = (now: Date, ago = 0) => new Date(now.getFullYear(), now.getMonth(), now.getDate() - ago);

/** The same day of the previous month, or the last day of that month if it is shorter. */
function monthAgo(now: Date): Date {
  const before = new Date(now);
  before.setMonth(now.getMonth() - 1);
  if (before.getDate() !== now.getDate()) before.setDate(0);
  return before;
}

type Span = (now: Date) => [from: Date, to: Date];

export const periods: [label: TextKey, span: Span][] = [
  ["period.now", (now) => [new Date(now.getTime() - 15 * minute), now]],
  ["period.today", (now) => [midnight(now), now]],
  ["period.yesterday", (now) => [midnight(now, 1), new Date(midnight(now).getTime() - 1)]],
  ["period.threeDays", (now) => [new Date(now.getTime() - 3 * day), now]],
  ["period.week", (now) => [new Date(now.getTime() - 7 * day), now]],
  ["period.month", (now) => [monthAgo(now), now]],
];
