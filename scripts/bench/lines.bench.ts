import { commandLine, LineCutter, splitLine } from "../../core/service/wireLine.ts";
import { median, type Subject } from "./subject.ts";

const payload = (index: number): string =>
  JSON.stringify({ UIN: index, Nick: `Person ${index}`, Msg: `Good morning, this is message ${index}`, State: "1" });
const payloads = Array.from({ length: 50_000 }, (_, index) => payload(index));
const stream = Buffer.from(payloads.map((text) => commandLine("800B", text)).join(""));
const packetSize = 64 * 1024;
const packets = Array.from({ length: Math.ceil(stream.length / packetSize) }, (_, index) =>
  stream.subarray(index * packetSize, (index + 1) * packetSize),
);

export const subject: Subject = {
  name: "reading command lines from the socket",
  against: "JSON.parse of their payloads",
  atMost: 1.5,
  async measure() {
    const time = (work: () => void) => () => {
      const start = performance.now();
      work();
      return performance.now() - start;
    };
    const read = time(() => {
      const cutter = new LineCutter();
      for (const packet of packets) {
        for (const line of cutter.take(packet)) JSON.parse(splitLine(line).payload);
      }
    });
    const parse = time(() => {
      for (const text of payloads) JSON.parse(text);
    });
    return { measured: await median(15, read), limit: await median(15, parse), unit: "ms" };
  },
};
