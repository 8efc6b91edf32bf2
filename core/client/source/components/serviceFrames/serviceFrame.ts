/**
 * A page of the server's web modules in a frame of the window. A one-time token logs the user in there, and the page
 * reports when it has accepted the token.
 */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askServer } from "../../../modules/ovtools/other/askServer.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";

export interface FrameModule {
  /** Name of the module, for the token and in the page's messages. */
  where: string;
  baseUrl(): string;
  /** Whether the page reliably reports its login. If the report is missing, the page gets another token. */
  watchdog?: boolean;
  /** The message with which older pages report their login. */
  legacySignal?: string;
  /** Called when the user couldn't be logged in. */
  failed(): void;
}

const tokenTimeoutMs = 10_000;
const loadTimeoutMs = 15_000;
/**
 * A page that the user has worked in stays loaded this long, as a call may interrupt them in the middle of a comment.
 */
const usedPageLifetimeMs = 3_600_000;

export class ServiceFrame {
  readonly #root: RootScope;
  readonly #module: FrameModule;
  #frame: HTMLIFrameElement | undefined;
  /** Path of the page without the token. It has no host, as the server's address may change. */
  #path = "";
  /** The pending token request, and the URL that gets the token. */
  #tokenRequest: { url: string; end: AbortController } | undefined;
  #loading: number | undefined;
  #pendingUrl = "";
  #hasRetried = false;
  #hasFailed = false;
  #isLoggedIn = false;
  /** Whether the user has worked in the page. What they have typed exists only there. */
  #isUsed = false;
  #closing: number | undefined;

  constructor(root: RootScope, module: FrameModule) {
    this.#root = root;
    this.#module = module;
    addEventListener("message", ({ source, data }) => {
      if (!this.#frame || source !== this.#frame.contentWindow || !ovService.isObject(data)) return;
      const { where, legacySignal } = module;
      if (data.ovLoggedIn === where || (legacySignal && data[legacySignal])) {
        this.#hasRetried = false;
        this.#hasFailed = false;
        this.#isLoggedIn = true;
        this.#accept();
      } else if (data.ovTokenInvalid === where) {
        this.#retry();
      }
    });
    // The window loses the focus when the user clicks into the page.
    addEventListener("blur", () => {
      if (this.#isUsed || document.activeElement !== this.#frame) return;
      this.#isUsed = true;
      // Only the forum reliably reports its login, so using the page counts as well.
      this.#isLoggedIn = true;
    });
    // A logout reloads the window. The page is removed first, so that it can't ask the user to stay.
    addEventListener("beforeunload", ({ defaultPrevented }) => defaultPrevented || this.close());
  }

  /**
   * Shows the page. With `isAgain`, the user has opened it while it was already in view: it is loaded again unless it
   * has reported a login.
   */
  show(container: HTMLElement, isAgain = false): void {
    clearTimeout(this.#closing);
    const frame = this.#frame ?? document.createElement("iframe");
    if (!this.#frame) {
      frame.className = "ov-service-frame";
      frame.title = this.#module.where;
      // The page needs its own origin and scripts, but can't reach the window around it.
      frame.setAttribute(
        "sandbox",
        "allow-scripts allow-same-origin allow-forms allow-popups allow-downloads allow-modals",
      );
      frame.referrerPolicy = "no-referrer";
      container.append(frame);
      this.#frame = frame;
    }
    if (this.#hasFailed || (isAgain && !this.#isLoggedIn)) {
      this.#hasFailed = false;
      this.#hasRetried = false;
    } else if (this.#path) {
      return;
    }
    // A pending token request belongs to a link that was opened just before.
    if (!this.#tokenRequest) void this.#load(this.#wanted());
  }

  /** Closes the page after a while. Until then, the user finds it as they left it. */
  hide(): void {
    clearTimeout(this.#closing);
    const delayMs = this.#isUsed ? usedPageLifetimeMs : ovConst.serviceFrameCloseAfter;
    this.#closing = window.setTimeout(() => this.close(), delayMs);
  }

  open(url: string): void {
    const base = this.#module.baseUrl();
    if (!url.startsWith(base)) {
      console.warn(`Wrong URL for iFrame:${url}`);
      return;
    }
    if (!this.#frame) this.#pendingUrl = url;
    else if (this.#tokenRequest || !this.#path) void this.#load(url);
    else if (this.#loading) this.#pendingUrl = url;
    else if (withoutFragment(withoutToken(url)) === base) this.#go(withoutToken(url));
    else void this.#load(url);
  }

  #wanted(): string {
    return this.#pendingUrl || new URL(this.#path, this.#module.baseUrl()).href;
  }

  /** Opens a URL, with a token if the user isn't logged in there yet. */
  #go(url: string, token?: string): void {
    const { pathname, search, hash } = new URL(url);
    this.#path = pathname + search + hash;
    if (this.#frame) this.#frame.src = token === undefined ? url : withToken(url, token);
  }

  /**
   * Called when the connection is lost. A page that the user has worked in stays, and is only loaded again when they
   * reopen it while it is in view.
   */
  loseSession(): void {
    if (this.#isUsed) this.#isLoggedIn = false;
    else this.close();
  }

  /**
   * Called at the end of the session. The frame is removed and not emptied, as an unloading page could ask the user to
   * stay.
   */
  close(): void {
    this.#tokenRequest?.end.abort();
    clearTimeout(this.#loading);
    this.#tokenRequest = undefined;
    this.#loading = undefined;
    this.#pendingUrl = "";
    this.#hasRetried = false;
    this.#hasFailed = false;
    this.#isLoggedIn = false;
    this.#isUsed = false;
    this.#path = "";
    this.#frame?.remove();
    this.#frame = undefined;
  }

  async #load(url: string): Promise<void> {
    this.#pendingUrl = "";
    if (this.#tokenRequest) {
      this.#tokenRequest.url = url;
      return;
    }
    const request = { url, end: new AbortController() };
    this.#tokenRequest = request;
    const { where } = this.#module;
    const { tokenBindIP, tokenTypes, frameTokenLifeMinutes } = ovConst;
    const tokenType = tokenTypes.ONETIME;
    const expires = ovService.tokenExpireUTC(frameTokenLifeMinutes / 1440);
    const answer = await askServer(
      this.#root,
      [CMD.cs_create_token, where, "", tokenType, expires, tokenBindIP, false],
      { tokenWhere: where, tokenType, timeoutMs: tokenTimeoutMs, signal: request.end.signal },
    );
    if (this.#tokenRequest !== request) return;
    this.#tokenRequest = undefined;
    if (!answer) {
      console.warn(`${where} frame: no token in 10s`);
      this.#fail();
      return;
    }
    this.#go(withoutToken(request.url), answer.Token);
    clearTimeout(this.#loading);
    this.#loading = window.setTimeout(() => (this.#module.watchdog ? this.#retry() : this.#accept()), loadTimeoutMs);
  }

  #retry(): void {
    if (!this.#frame || this.#tokenRequest) return;
    clearTimeout(this.#loading);
    this.#loading = undefined;
    if (this.#hasRetried) {
      this.#fail();
      return;
    }
    this.#hasRetried = true;
    void this.#load(this.#wanted());
  }

  #fail(): void {
    this.#hasFailed = true;
    this.#module.failed();
  }

  #accept(): void {
    clearTimeout(this.#loading);
    this.#loading = undefined;
    const url = this.#pendingUrl;
    this.#pendingUrl = "";
    if (url) this.open(url);
  }
}

const withoutFragment = (url: string) => url.split("#", 1)[0] as string;

/** Returns the URL without what `withToken` has added. The rest of its query stays as written. */
export function withoutToken(url: string): string {
  const [address = "", ...fragment] = url.split("#");
  const [path = "", ...query] = address.split("?");
  const remaining = query
    .join("?")
    .split(/[&;]/)
    .filter((part) => part && !["token", "lang"].includes(nameOf(part)));
  return [`${path}${remaining.length ? `?${remaining.join("&")}` : ""}`, ...fragment].join("#");
}

function nameOf(part: string): string {
  const name = part.split("=", 1)[0] as string;
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}

/** Adds the token to the query. The fragment is never sent to the server. */
export function withToken(url: string, token: string): string {
  const [address = "", ...fragment] = withoutToken(url).split("#");
  const language = ovConst.Lang ? `&lang=${ovConst.Lang}` : "";
  const joined = `${address}${address.includes("?") ? "&" : "?"}token=${encodeURIComponent(token)}${language}`;
  return [joined, ...fragment].join("#");
}
