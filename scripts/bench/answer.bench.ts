import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer } from "../../demo/server.ts";
import { startClient } from "../../test/e2e/fixtures/client.ts";
import { logIn } from "../../test/e2e/fixtures/session.ts";
import { type Benchmark, median } from "./benchmark.ts";

export const benchmark: Benchmark = {
  name: "a server command of the page and its answer",
  limit: 5,
  async measure() {
    await using server = await startServer();
    await using client = await startClient({ server });
    await logIn(client, "ann");
    const times = await client.page.evaluate(
      async ([question, answer]) => {
        const { orvaneHost } = window;
        const times: number[] = [];
        let answered = (): void => {};
        orvaneHost.on("sc_CMD", (record) => answer in record && answered());
        while (times.length < 500) {
          const start = performance.now();
          await new Promise<void>((resolve) => {
            answered = resolve;
            orvaneHost.send("csPostParser", `${question}\rsession`);
          });
          times.push(performance.now() - start);
        }
        return times;
      },
      [CMD.cs_ping2, CMD.sc_pong] as const,
    );
    return { measured: median(times), unit: "ms" };
  },
};
