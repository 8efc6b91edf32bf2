/**
 * A page of the server's own web modules, in a frame of the window. The user is logged in there by a token that is good for
 * one load: the page says when it has taken it.
 */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askServer } from "../../../modules/ovtools/other/askServer.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";

export interface FrameModule {
  /** The name of the module, for the token and in the page's messages. */
  where: string;
  baseUrl(): string;
  /** The page surely says when it is logged in: when it does not, it gets another token. */
  watchdog?: boolean;
  /** What older pages say instead. */
  legacySignal?: string;
  /** Nobody could log the user in. */
  failed(): void;
}

const tokenPatience = 10_000;
const loadPatience = 15_000;
/** A call or a long talk may lie between the beginning of a comment and its end. */
const workPatience = 3_600_000;

export class ServiceFrame {
  readonly #root: RootScope;
  readonly #module: FrameModule;
  #frame: HTMLIFrameElement | undefined;
  /** The path of the page, cleaned of its token. The server may meanwhile be reached at another address. */
  #path = "";
  /** The token that is being waited for, and the address that gets it. */
  #order: { url: string; end: AbortController } | undefined;
  #loading: number | undefined;
  #pendingUrl = "";
  #hasRetried = false;
  #hasFailed = false;
  #isLoggedIn = false;
  /** The user has worked there. What he has typed the page alone knows. */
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
    // The window loses the keyboard to the page.
    addEventListener("blur", () => {
      if (this.#isUsed || document.activeElement !== this.#frame) return;
      this.#isUsed = true;
      // Only the forum surely says so.
      this.#isLoggedIn = true;
    });
    // A logout has the window built anew, and doesn't wait for what a page says to that.
    addEventListener("beforeunload", ({ defaultPrevented }) => defaultPrevented || this.close());
  }

  /** Who asks for it again while it is before him gets another try, unless the page has come as far as his login. */
  show(place: HTMLElement, isAgain = false): void {
    clearTimeout(this.#closing);
    const frame = this.#frame ?? document.createElement("iframe");
    if (!this.#frame) {
      frame.className = "ov-service-frame";
      frame.title = this.#module.where;
      // It needs its own origin and scripts; the window around it stays out of its reach.
      frame.setAttribute(
        "sandbox",
        "allow-scripts allow-same-origin allow-forms allow-popups allow-downloads allow-modals",
      );
      frame.referrerPolicy = "no-referrer";
      place.append(frame);
      this.#frame = frame;
    }
    if (this.#hasFailed || (isAgain && !this.#isLoggedIn)) {
      this.#hasFailed = false;
      this.#hasRetried = false;
    } else if (this.#path) {
      return;
    }
    // A link that was followed just before is on its way.
    if (!this.#order) void this.#load(this.#wanted());
  }

  /** Keeps the page for a while: whoever comes back finds it as he left it. */
  hide(): void {
    clearTimeout(this.#closing);
    const patience = this.#isUsed ? workPatience : ovConst.serviceFrameCloseAfter;
    this.#closing = window.setTimeout(() => this.close(), patience);
  }

  open(url: string): void {
    const base = this.#module.baseUrl();
    if (!url.startsWith(base)) {
      console.warn(`Wrong URL for iFrame:${url}`);
      return;
    }
    if (!this.#frame) this.#pendingUrl = url;
    else if (this.#order || !this.#path) void this.#load(url);
    else if (this.#loading) this.#pendingUrl = url;
    else if (withoutFragment(withoutToken(url)) === base) this.#go(withoutToken(url));
    else void this.#load(url);
  }

  #wanted(): string {
    return this.#pendingUrl || new URL(this.#path, this.#module.baseUrl()).href;
  }

  /** With a token for a page where the user is not logged in yet. */
  #go(url: string, token?: string): void {
    const { pathname, search, hash } = new URL(url);
    this.#path = pathname + search + hash;
    if (this.#frame) this.#frame.src = token === undefined ? url : withToken(url, token);
  }

  /** The connection is lost. Where the user has worked the page stays, until he asks for it again while it is before him. */
  loseSession(): void {
    if (this.#isUsed) this.#isLoggedIn = false;
    else this.close();
  }

  /** The session is over. A page that is taken out has no question to the user first, as one that is emptied may have. */
  close(): void {
    this.#order?.end.abort();
    clearTimeout(this.#loading);
    this.#order = undefined;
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
    if (this.#order) {
      this.#order.url = url;
      return;
    }
    const order = { url, end: new AbortController() };
    this.#order = order;
    const { where } = this.#module;
    const { tokenBindIP, tokenTypes, frameTokenLifeMinutes } = ovConst;
    const tokenType = tokenTypes.ONETIME;
    const expires = ovService.tokenExpireUTC(frameTokenLifeMinutes / 1440);
    const answer = await askServer(
      this.#root,
      [CMD.cs_create_token, where, "", tokenType, expires, tokenBindIP, false],
      { tokenWhere: where, tokenType, patience: tokenPatience, signal: order.end.signal },
    );
    if (this.#order !== order) return;
    this.#order = undefined;
    if (!answer) {
      console.warn(`${where} frame: no token in 10s`);
      this.#fail();
      return;
    }
    this.#go(withoutToken(order.url), answer.Token);
    clearTimeout(this.#loading);
    this.#loading = window.setTimeout(() => (this.#module.watchdog ? this.#retry() : this.#accept()), loadPatience);
  }

  #retry(): void {
    if (!this.#frame || this.#order) return;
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

/** The address as it was before `withToken`; everything else in its query stays as it is written. */
export function withoutToken(url: string): string {
  const [address = "", ...fragment] = url.split("#");
  const [path = "", ...query] = address.split("?");
  const kept = query
    .join("?")
    .split(/[&;]/)
    .filter((part) => part && !["token", "lang"].includes(nameOf(part)));
  return [`${path}${kept.length ? `?${kept.join("&")}` : ""}`, ...fragment].join("#");
}

function nameOf(part: string): string {
  const name = part.split("=", 1)[0] as string;
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}

/** The token belongs to the query: what stands behind "#" never reaches the server. */
export function withToken(url: string, token: string): string {
  const [address = "", ...fragment] = withoutToken(url).split("#");
  const language = ovConst.Lang ? `&lang=${ovConst.Lang}` : "";
  const joined = `${address}${address.includes("?") ? "&" : "?"}token=${encodeURIComponent(token)}${language}`;
  return [joined, ...fragment].join("#");
}
