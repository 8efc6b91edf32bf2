/** A benchmark. Each file NAME.bench.ts exports one as `benchmark`. */
export interface Benchmark {
  name: string;
  /** Describes the baseline. Missing if the limit is an absolute value. */
  against?: string;
  /** The limit: a multiple of the baseline, or an absolute value without one. */
  limit: number;
  measure(): Promise<{ measured: number; baseline?: number; unit: string }>;
}

interface Pair {
  measured: number;
  baseline: number;
}

/** The median, because other programs disturb single runs. */
export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;
}

/**
 * Returns the pair with the median quotient. For runs that alternate with their baseline: other programs slow down both
 * sides of most pairs, but rarely the medians of all runs alike.
 */
export function medianPair(pairs: Pair[]): Pair {
  const quotient = ({ measured, baseline }: Pair): number => measured / baseline;
  return pairs.toSorted((a, b) => quotient(a) - quotient(b))[pairs.length >> 1] as Pair;
}

/** CPU time of this process in milliseconds, which doesn't include waiting for a busy machine. */
export function cpuTime(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}
