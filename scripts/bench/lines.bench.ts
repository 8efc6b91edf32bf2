import { fork } from "node:child_process";
import { once } from "node:events";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { makeLoginContext } from "../../core/service/session/loginContext.ts";
import {
  directSendWindowClient,
  KILL_ALL_CONNECTION,
  MakeClientConnection,
} from "../../core/service/session/ovconnect.ts";
import { payloads } from "./linePayloads.ts";
import { median, type Subject, workTime } from "./subject.ts";

export const subject: Subject = {
  name: "reading command lines from the socket",
  against: "JSON.parse of their payloads",
  atMost: 1.5,
  async measure() {
    const server = fork(new URL("./lineServer.ts", import.meta.url));
    const [{ port }] = await once(server, "message");
    // In turns, so that both meet the machine in the same state.
    const parsing: number[] = [];
    const reading: number[] = [];
    for (let run = 0; run < 25; run++) {
      parsing.push(parsePayloads());
      reading.push(await readLines(port));
    }
    server.disconnect();
    return { measured: median(reading), least: median(parsing), unit: "ms" };
  },
};

/** From the first line that the page gets to the last. */
async function readLines(port: number): Promise<number> {
  const { promise, resolve } = Promise.withResolvers<number>();
  let [received, start] = [0, 0];
  directSendWindowClient(() => {
    if (received++ === 0) start = workTime();
    if (received === payloads.length) resolve(workTime() - start);
  });
  MakeClientConnection(makeLoginContext(CMD.Login, { Host: "127.0.0.1", Port: port }));
  const time = await promise;
  KILL_ALL_CONNECTION(true);
  return time;
}

function parsePayloads(): number {
  const start = workTime();
  for (const text of payloads) JSON.parse(text);
  return workTime() - start;
}
