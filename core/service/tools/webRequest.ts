import type { X509Certificate } from "node:crypto";
import { once } from "node:events";
import type { Agent, ClientRequest, IncomingMessage, RequestOptions } from "node:http";
import type { TLSSocket } from "node:tls";
import { createTrustedContext } from "../session/secureSocket.ts";

/** Streams between socket and disk need buffers of this size to keep up with a plain copy. */
export const largeBuffer = 1 << 20;

/** A small file needs no more than its own size: folders have thousands of them. */
export const bufferFor = (size: number): number => Math.min(Math.max(size, 1024), largeBuffer);

/** No network is busy for so long, in milliseconds: nobody is there any more. */
const silenceTime = 120_000;
/** A page waits for whoever asks with this limit. */
const answerTime = 10_000;

class Silence extends Error {
  override message = "the server is silent";
}
export const isTimeout = (failure: unknown): boolean => failure instanceof Silence;

/** Connections of questions are kept for a while, by scheme: folders come file by file. */
const keptAgents: Partial<Record<string, Agent>> = {};

/**
 * Opens a request to the chat server's web service. Over HTTPS the server's certificate is checked as that of the
 * session is. It has a connection of its own, which can't just be closing when the body begins.
 */
export function openRequest(url: string, options: RequestOptions): ClientRequest {
  const agent = makeAgent(url);
  return request(url, { agent, ...options }).once("close", () => agent.destroy());
}

/** Asks for something without sending a body, and gives the answer as soon as it begins. */
export async function ask(url: string, options: RequestOptions): Promise<IncomingMessage> {
  const scheme = url.slice(0, url.indexOf(":"));
  keptAgents[scheme] ??= makeAgent(url);
  for (;;) {
    const question = request(url, { agent: keptAgents[scheme], timeout: silenceTime, ...options });
    question.once("timeout", () => question.destroy(new Silence()));
    question.end();
    try {
      const [answer] = (await once(question, "response")) as [IncomingMessage];
      // Whoever reads the answer learns why it broke off.
      question.on("error", (failure) => answer.destroy(failure));
      return answer;
    } catch (failure) {
      // The server may close a kept connection at the moment in which it is used again.
      const isStale = question.reusedSocket && (failure as NodeJS.ErrnoException).code === "ECONNRESET";
      if (!isStale) throw failure;
    }
  }
}

const request = (url: string, options: RequestOptions): ClientRequest => webOf(url).request(url, options);

/** Loaded with the first request: some megabytes that most sessions do without. */
const webOf = (url: string) => process.getBuiltinModule(url.startsWith("https:") ? "node:https" : "node:http");

/** A server that is to close the connection may do so before its refusal of a long body has been read. */
function makeAgent(url: string): Agent {
  const options = { keepAlive: true, highWaterMark: largeBuffer };
  const { Agent } = webOf(url);
  return new Agent(url.startsWith("https:") ? { ...options, secureContext: createTrustedContext() } : options);
}

/** The certificate that a server of HTTPS shows now. It has passed the check when this gives it. */
export async function checkedCertificate(url: string): Promise<X509Certificate> {
  const question = openRequest(url, { method: "HEAD", signal: AbortSignal.timeout(answerTime) }).end();
  const [{ socket }] = (await once(question, "response")) as [IncomingMessage & { socket: TLSSocket }];
  const certificate = socket.getPeerX509Certificate();
  question.destroy();
  if (!certificate) throw new Error("the server has shown no certificate");
  return certificate;
}

/** The whole text of an answer, which servers keep short. */
export async function readText(answer: IncomingMessage, longest = 100_000): Promise<string> {
  let text = "";
  for await (const chunk of answer.setEncoding("utf8")) {
    if (text.length < longest) text += chunk;
  }
  return text.slice(0, longest);
}
