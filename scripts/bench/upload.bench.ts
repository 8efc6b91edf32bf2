import type { Benchmark } from "./benchmark.ts";
import { compareTransfers } from "./transfers.ts";

export const benchmark: Benchmark = {
  name: "sending a file of 1 GB to the server",
  against: "its hash and a plain copy over a socket",
  limit: 1.25,
  measure: () => compareTransfers("upload", "plainUpload"),
};
