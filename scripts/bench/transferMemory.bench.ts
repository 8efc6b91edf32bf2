import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { Benchmark } from "./benchmark.ts";
import { prepareTransfers } from "./transfers.ts";

export const benchmark: Benchmark = {
  name: "memory that the host holds while a file of 1 GB moves, above idle",
  limit: 16,
  async measure() {
    await using transfers = await prepareTransfers();
    const idle = usedMemory();
    let peak = idle;
    const watch = setInterval(() => {
      peak = Math.max(peak, usedMemory());
    }, 250);
    await transfers.upload();
    await transfers.download();
    clearInterval(watch);
    return { measured: peak - idle, unit: "MB" };
  },
};

setFlagsFromString("--expose-gc");
const collectGarbage: () => void = runInNewContext("gc");

/** Returns the memory in use in megabytes, without garbage: its amount depends on when it was last collected. */
function usedMemory(): number {
  collectGarbage();
  // The memory of unused buffers is only subtracted at the next collection.
  collectGarbage();
  const { heapUsed, external } = process.memoryUsage();
  return (heapUsed + external) / 1_048_576;
}
