import type { Benchmark } from "./benchmark.ts";
import { compareTransfers } from "./transfers.ts";

export const benchmark: Benchmark = {
  name: "fetching a file of 1 GB from the server",
  against: "its hash and a plain copy over HTTP",
  limit: 1.25,
  measure: () => compareTransfers("download", "plainDownload"),
};
