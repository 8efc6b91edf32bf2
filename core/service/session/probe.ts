import { connect } from "node:net";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { codeOf, MagicPacket } from "./wireLine.ts";

const greeting = "ovtest";
const timeoutMs = 10_000;
/** Longer than any answer of a chat server. Another program must be listening at this address. */
const maxAnswerBytes = 65_536;

/** Thrown if a probe fails. If the server has refused the client, `refusal` is its error command. */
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
 * Checks whether a chat server answers at an address, on a connection of its own. Resolves to the server's answer:
 * "ovtest" and its versions as JSON. Rejects with a `ProbeError` or a socket error.
 */
export async function testServerConnect(host: string, port: number | string, stop?: AbortSignal): Promise<string> {
  const answer = await readAnswer(host, Number(port), stop);
  if (answer.startsWith(greeting)) return answer;
  if (answer.startsWith(MagicPacket) && codeOf(answer) === CMD.sc_error) {
    throw new ProbeError("the server refuses the connection", { refusal: answer });
  }
  throw new ProbeError(
    answer ? "it is not a Orvane Server or this server version is too old" : "testServerConnect no data",
  );
}

/** Sends the greeting and returns what arrives until the other side closes the connection. */
function readAnswer(host: string, port: number, stop?: AbortSignal): Promise<string> {
  return new Promise((resolve, reject) => {
    const socket = connect({ host, port, signal: stop });
    const answer: Buffer[] = [];
    let length = 0;
    socket.setTimeout(timeoutMs, () =>
      socket.destroy(new ProbeError("testServerConnect: connection timeout", { code: "connection timeout" })),
    );
    socket.on("connect", () => socket.write(`${greeting}\r\n`));
    socket.on("data", (chunk) => {
      answer.push(chunk);
      length += chunk.length;
      if (length > maxAnswerBytes) socket.destroy();
    });
    socket.on("error", reject);
    socket.on("close", () => resolve(Buffer.concat(answer).toString()));
  });
}
