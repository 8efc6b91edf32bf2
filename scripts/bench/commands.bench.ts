import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startClient } from "../../test/e2e/fixtures/client.ts";
import type { Subject } from "./subject.ts";

const count = 20_000;
const inFlight = 50;

export const subject: Subject = {
  name: "a host command and its answer, 50 in flight",
  atMost: 0.2,
  async measure() {
    await using client = await startClient();
    const measured = await client.page.evaluate(
      async ([command, answer, count, inFlight]) => {
        const { orvaneHost } = window;
        let [sent, answered] = [0, 0];
        const start = performance.now();
        await new Promise<void>((resolve) => {
          const send = (): void => {
            if (sent++ < count) orvaneHost.send("ce_CMD", [command]);
          };
          orvaneHost.on("ec_CMD", ([code]) => {
            if (code !== answer) return;
            if (++answered === count) resolve();
            send();
          });
          for (let first = 0; first < inFlight; first++) send();
        });
        return (performance.now() - start) / count;
      },
      [CMD.ce_get_client_settings, CMD.ec_get_client_settings, count, inFlight] as const,
    );
    return { measured, unit: "ms" };
  },
};
