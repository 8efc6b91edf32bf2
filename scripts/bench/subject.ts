/** What `npm run bench` measures: each file NAME.bench.ts exports one as `subject`. */
export interface Subject {
  name: string;
  /** What the limit is taken from, in a few words. */
  against: string;
  /** How many times the limit the measured value may be. */
  atMost: number;
  measure(): Promise<{ measured: number; limit: number; unit: string }>;
}

/** The middle of several runs: other programs disturb single ones. */
export async function median(runs: number, measure: () => Promise<number> | number): Promise<number> {
  const values: number[] = [];
  for (let run = 0; run < runs; run++) values.push(await measure());
  return values.sort((a, b) => a - b)[Math.floor(runs / 2)] ?? 0;
}
