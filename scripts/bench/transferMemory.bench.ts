import type { Subject } from "./subject.ts";
import { transfers } from "./transfers.ts";

export const subject: Subject = {
  name: "memory of the host while a file of 1 GB moves, above idle",
  atMost: 60,
  async measure() {
    await using ways = await transfers();
    const idle = process.memoryUsage.rss();
    let most = idle;
    const watch = setInterval(() => {
      most = Math.max(most, process.memoryUsage.rss());
    }, 20);
    await ways.upload();
    await ways.download();
    clearInterval(watch);
    return { measured: (most - idle) / 1_048_576, unit: "MB" };
  },
};
