/** A benchmark. Each file NAME.bench.ts exports one as `benchmark`. */
export interface Benchmark {
  name: string;
  /** Describes the baseline. Missing if the limit is an absolute value. */
  against?: string;
  /** The limit: a multiple of the baseline, or an absolute value without one. */
  limit: number;
  measure(): Promise<{ measured: number; baseline?: number; unit: string }>;
}

/** The median, because other programs disturb single runs. */
export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;
}

/** CPU time of this process in milliseconds, which doesn't include waiting for a busy machine. */
export function cpuTime(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}
