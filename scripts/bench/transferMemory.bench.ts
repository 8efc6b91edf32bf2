import type { Benchmark } from "./benchmark.ts";
import { prepareTransfers } from "./transfers.ts";

export const benchmark: Benchmark = {
  name: "memory of the host while a file of 1 GB moves, above idle",
  limit: 60,
  async measure() {
    await using transfers = await prepareTransfers();
    const idle = process.memoryUsage.rss();
    let peak = idle;
    const watch = setInterval(() => {
      peak = Math.max(peak, process.memoryUsage.rss());
    }, 20);
    await transfers.upload();
    await transfers.download();
    clearInterval(watch);
    return { measured: (peak - idle) / 1_048_576, unit: "MB" };
  },
};
