/** What `npm run bench` measures: each file NAME.bench.ts exports one as `subject`. */
export interface Subject {
  name: string;
  /** The least that the same work takes, in a few words. What has a limit of its own has none. */
  against?: string;
  /** How many times that least, or else how many units. */
  atMost: number;
  measure(): Promise<{ measured: number; least?: number; unit: string }>;
}

/** The middle of several runs: other programs disturb single ones. */
export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;
}

/** Milliseconds that this process has worked: waiting for a busy machine is no work. */
export function workTime(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}
