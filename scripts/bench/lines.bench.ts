import { fork } from "node:child_process";
import { once } from "node:events";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { makeLoginContext } from "../../core/service/session/loginContext.ts";
import {
  directSendWindowClient,
  KILL_ALL_CONNECTION,
  MakeClientConnection,
} from "../../core/service/session/ovconnect.ts";
import { getSentinel } from "../../core/service/session/tokenStore.ts";
import { type Benchmark, cpuTime, median } from "./benchmark.ts";
import { payloads } from "./linePayloads.ts";

export const benchmark: Benchmark = {
  name: "reading command lines from the socket",
  against: "JSON.parse of their payloads",
  limit: 1.5,
  async measure() {
    const server = fork(new URL("./lineServer.ts", import.meta.url));
    const [{ port }] = await once(server, "message");
    // Alternating, so that changes in the machine's load affect both.
    const parsing: number[] = [];
    const reading: number[] = [];
    for (let run = 0; run < 25; run++) {
      parsing.push(parsePayloads());
      reading.push(await readLines(port));
    }
    server.disconnect();
    return { measured: median(reading), baseline: median(parsing), unit: "ms" };
  },
};

/** Measures from the first to the last line that is passed to the page. */
async function readLines(port: number): Promise<number> {
  const { promise, resolve } = Promise.withResolvers<number>();
  let [received, start] = [0, 0];
  directSendWindowClient(() => {
    if (received++ === 0) start = cpuTime();
    if (received === payloads.length) resolve(cpuTime() - start);
  });
  // A remembered login: one with a password would need the profile's database.
  MakeClientConnection(makeLoginContext(CMD.Login, { Host: "127.0.0.1", Port: port, Pass: getSentinel() }));
  const time = await promise;
  KILL_ALL_CONNECTION(true);
  return time;
}

function parsePayloads(): number {
  const start = cpuTime();
  for (const text of payloads) JSON.parse(text);
  return cpuTime() - start;
}
