import { median, type Subject, workTime } from "./subject.ts";
import { transfers } from "./transfers.ts";

export const subject: Subject = {
  name: "fetching a file of 1 GB from the server",
  against: "its hash and a plain copy over a socket",
  atMost: 1.25,
  async measure() {
    await using ways = await transfers();
    // In turns, so that both meet the machine in the same state.
    const times = { download: [] as number[], plainDownload: [] as number[] };
    for (let run = 0; run < 4; run++) {
      for (const way of ["plainDownload", "download"] as const) {
        const start = workTime();
        await ways[way]();
        times[way].push(workTime() - start);
      }
    }
    return { measured: median(times.download), least: median(times.plainDownload), unit: "ms" };
  },
};
