import { connect } from "node:net";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { codeOf, MagicPacket } from "./wireLine.ts";

const greeting = "ovtest";
const silenceTime = 10_000;
/** No chat server has more to say; whatever sends more is something else. */
const longestAnswer = 65_536;

/** A failed probe. When a chat server turned the client away, `refusal` is the command line that it said so with. */
export class ProbeError extends Error {
  readonly code?: string;
  readonly refusal?: string;

  constructor(message: string, { code, refusal }: { code?: string; refusal?: string } = {}) {
    super(message);
    this.code = code;
    this.refusal = refusal;
  }
}

/**
 * Asks an address whether a chat server answers there, on a connection of its own. Gives the server's answer, "ovtest"
 * and its versions as JSON; fails with a `ProbeError` or the socket's own error.
 */
export async function testServerConnect(host: string, port: number | string, stop?: AbortSignal): Promise<string> {
  const answer = await ask(host, Number(port), stop);
  if (answer.startsWith(greeting)) return answer;
  if (answer.startsWith(MagicPacket) && codeOf(answer) === CMD.sc_error) {
    throw new ProbeError("the server refuses the connection", { refusal: answer });
  }
  throw new ProbeError(
    answer ? "it is not a Orvane Server or this server version is too old" : "testServerConnect no data",
  );
}

/** Says the greeting and collects what comes until the other side closes. */
function ask(host: string, port: number, stop?: AbortSignal): Promise<string> {
  return new Promise((resolve, reject) => {
    const socket = connect({ host, port, signal: stop });
    const answer: Buffer[] = [];
    let length = 0;
    socket.setTimeout(silenceTime, () =>
      socket.destroy(new ProbeError("testServerConnect: connection timeout", { code: "connection timeout" })),
    );
    socket.on("connect", () => socket.write(`${greeting}\r\n`));
    socket.on("data", (chunk) => {
      answer.push(chunk);
      length += chunk.length;
      if (length > longestAnswer) socket.destroy();
    });
    socket.on("error", reject);
    socket.on("close", () => resolve(Buffer.concat(answer).toString()));
  });
}
