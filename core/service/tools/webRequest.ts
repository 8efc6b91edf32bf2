import type { X509Certificate } from "node:crypto";
import { once } from "node:events";
import type { Agent, ClientRequest, IncomingMessage, RequestOptions } from "node:http";
import type { TLSSocket } from "node:tls";
import { createTrustedContext } from "../session/secureSocket.ts";

/** Streams between the network and the disk need buffers of this size to be as fast as a plain copy. */
export const largeBuffer = 1 << 20;

/** Small files get a small buffer, because folders may have thousands of them. */
export const bufferFor = (size: number): number => Math.min(Math.max(size, 1024), largeBuffer);

/** No server is busy for so long: the connection is dead. */
const silenceTimeoutMs = 120_000;
/** For requests that a page is waiting for. */
const responseTimeoutMs = 10_000;

class ServerTimeout extends Error {
  override message = "the server is silent";
}
export const isTimeout = (failure: unknown): boolean => failure instanceof ServerTimeout;

/**
 * Agents with keep-alive for requests without a body, by URL scheme. The files of a folder are requested one by one.
 */
const keepAliveAgents: Partial<Record<string, Agent>> = {};

/**
 * Opens a request to the chat server's web service. Over HTTPS, the certificate is checked like that of the session.
 * The request gets a new connection: a reused one could close just when the body begins.
 */
export function openRequest(url: string, options: RequestOptions): ClientRequest {
  const agent = makeAgent(url);
  return request(url, { agent, ...options }).once("close", () => agent.destroy());
}

/** Sends a request without a body. Returns the response as soon as its headers arrive. */
export async function ask(url: string, options: RequestOptions): Promise<IncomingMessage> {
  const scheme = url.slice(0, url.indexOf(":"));
  keepAliveAgents[scheme] ??= makeAgent(url);
  for (;;) {
    const question = request(url, { agent: keepAliveAgents[scheme], timeout: silenceTimeoutMs, ...options });
    question.once("timeout", () => question.destroy(new ServerTimeout()));
    question.end();
    try {
      const [answer] = (await once(question, "response")) as [IncomingMessage];
      // Reports a later network error to the code that reads the response.
      question.on("error", (failure) => answer.destroy(failure));
      return answer;
    } catch (failure) {
      // The server may close a keep-alive connection just when it is used again, so the request is retried.
      const isStale = question.reusedSocket && (failure as NodeJS.ErrnoException).code === "ECONNRESET";
      if (!isStale) throw failure;
    }
  }
}

const request = (url: string, options: RequestOptions): ClientRequest => getHttpModule(url).request(url, options);

/** Loaded with the first request: the modules take some megabytes that most sessions don't need. */
const getHttpModule = (url: string) => process.getBuiltinModule(url.startsWith("https:") ? "node:https" : "node:http");

/**
 * Keep-alive, because a server that is asked to close the connection may do so before its refusal of a long body was
 * read.
 */
function makeAgent(url: string): Agent {
  const options = { keepAlive: true, highWaterMark: largeBuffer };
  const { Agent } = getHttpModule(url);
  return new Agent(url.startsWith("https:") ? { ...options, secureContext: createTrustedContext() } : options);
}

/** Returns the certificate that an HTTPS server presents. It has been checked then. */
export async function checkedCertificate(url: string): Promise<X509Certificate> {
  const question = openRequest(url, { method: "HEAD", signal: AbortSignal.timeout(responseTimeoutMs) }).end();
  const [{ socket }] = (await once(question, "response")) as [IncomingMessage & { socket: TLSSocket }];
  const certificate = socket.getPeerX509Certificate();
  question.destroy();
  if (!certificate) throw new Error("the server has shown no certificate");
  return certificate;
}

/** Returns the text of a response, cut off after `maxLength` characters. */
export async function readText(answer: IncomingMessage, maxLength = 100_000): Promise<string> {
  let text = "";
  for await (const chunk of answer.setEncoding("utf8")) {
    if (text.length < maxLength) text += chunk;
  }
  return text.slice(0, maxLength);
}
