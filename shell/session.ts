import { EventEmitter } from "node:events";
import type { Protocol } from "devtools-protocol";
import type { Browser } from "./browser.ts";
import { recorded } from "./testHooks.ts";

interface RequestVerdict {
  cancel?: boolean;
  redirectURL?: string;
}

type Headers = Record<string, string[]>;
type Decide<Details> = (details: Details, answer: (verdict: RequestVerdict) => void) => void;
type Request = { url: string };
type Response = Request & { responseHeaders: Headers };

/**
 * Lets the host inspect and block the window's network requests. This doesn't include web sockets: see `refuseSockets`.
 */
class WebRequest {
  #onRequest: Decide<Request> | undefined;
  #onResponse: Decide<Response> | undefined;

  onBeforeRequest(decide: Decide<Request>): void {
    this.#onRequest = decide;
  }

  onHeadersReceived(decide: Decide<Response>): void {
    this.#onResponse = decide;
  }

  async decide(paused: Protocol.Fetch.RequestPausedEvent): Promise<RequestVerdict> {
    const { request, responseStatusCode, responseHeaders = [] } = paused;
    const { url } = request;
    if (responseStatusCode === undefined) return ask(this.#onRequest, { url });
    const headers: Headers = {};
    for (const { name, value } of responseHeaders) headers[name] = [...(headers[name] ?? []), value];
    return ask(this.#onResponse, { url, responseHeaders: headers });
  }
}

const ask = <Details>(decide: Decide<Details> | undefined, details: Details): Promise<RequestVerdict> =>
  new Promise((resolve) => (decide ? decide(details, resolve) : resolve({})));

class Session extends EventEmitter {
  readonly webRequest = new WebRequest();

  /** Filters the requests of all pages, frames and workers. Must be called before the browser opens its first page. */
  async guard(browser: Browser): Promise<void> {
    browser.onEvent("", "Fetch.requestPaused", async (paused) => {
      const { requestId, responseErrorReason } = paused;
      const verdict = responseErrorReason ? {} : await this.webRequest.decide(paused);
      const url = verdict.redirectURL ? { url: verdict.redirectURL } : {};
      const carryOut = verdict.cancel
        ? browser.send("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" })
        : browser.send("Fetch.continueRequest", { requestId, ...url });
      // The page may have cancelled the request meanwhile.
      await carryOut.catch(() => {});
    });
    const stages = ["Request", "Response"] as const;
    await browser.send("Fetch.enable", {
      patterns: stages.map((requestStage) => ({ urlPattern: "http*", requestStage })),
    });
  }
}

Object.assign(
  Session.prototype,
  recorded("session", [
    "setPermissionRequestHandler",
    "setPermissionCheckHandler",
    "setDisplayMediaRequestHandler",
    "setSpellCheckerLanguages",
    "addWordToSpellCheckerDictionary",
    // This browser doesn't ask about certificates: at start, it is told which authorities to trust (authorities.ts).
    "setCertificateVerifyProc",
  ]),
);

export const session = { defaultSession: new Session() };
