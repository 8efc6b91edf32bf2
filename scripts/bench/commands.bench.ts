import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startClient } from "../../test/e2e/fixtures/client.ts";
import type { Benchmark } from "./benchmark.ts";

const count = 20_000;
const inFlight = 50;

export const benchmark: Benchmark = {
  name: "a host command and its answer, 50 in flight",
  limit: 0.2,
  async measure() {
    await using client = await startClient();
    const measured = await client.page.evaluate(
      async ([command, count, inFlight]) => {
        let sent = 0;
        const start = performance.now();
        const ask = async (): Promise<void> => {
          while (sent++ < count) await orvaneHost.invoke("ce_CMD", [command]);
        };
        await Promise.all(Array.from({ length: inFlight }, ask));
        return (performance.now() - start) / count;
      },
      [CMD.ce_get_client_settings, count, inFlight] as const,
    );
    return { measured, unit: "ms" };
  },
};
