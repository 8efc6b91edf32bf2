import { domainToASCII } from "node:url";

/**
 * Decides what the window may load from the network. The client is made for closed networks, so only the chat server
 * and a few listed hosts are allowed, and formats that could exploit the window's decoders are blocked.
 */
const NET_PROTOCOLS = ["http:", "https:", "ws:", "wss:"];
/** Chromium downloads the dictionaries of its spell checker from here: a redirector, its caches and the final host. */
const DICT_HOST_SUFFIX = ".gvt1.com";
const DICT_HOST = "dl.google.com";
const DICT_PATH = "/edgedl/chrome/dict/";
const EMBED_DOMAINS = ["twitter.com", "x.com", "twimg.com", "instagram.com", "cdninstagram.com", "fbcdn.net"];

interface Allowed {
  /** Undefined before the first connection. */
  server: string | undefined;
  /** Whether posts from social networks may be embedded. */
  embeds: boolean;
  /** The URL template of map tiles, from the user's settings. */
  mapTiles: string | undefined;
}

/** Whether the window may send this request. */
export function isAllowedRequest(address: string, { server: serverHost, embeds, mapTiles }: Allowed): boolean {
  const url = URL.parse(address);
  if (!url) return false;
  if (!NET_PROTOCOLS.includes(url.protocol)) return true;
  const host = stripHost(url.hostname);
  const server = stripHost(serverHost);
  if (server && host === server) return true;
  if (isMapTile(url, mapTiles)) return true;
  if (url.protocol !== "https:") return false;
  return (embeds && isEmbedUrl(address)) || isDictionaryUrl(host, url.pathname);
}

/** "{s}" in the template stands for the subdomain of a tile server. */
function isMapTile({ origin }: URL, template = ""): boolean {
  const [, wanted = ""] = /^(https?:\/\/[^/?#@]+)\//.exec(template.toLowerCase()) ?? [];
  const [start = "", end] = wanted.split("{s}");
  if (end === undefined) return origin === wanted;
  const isAround = origin.startsWith(start) && origin.endsWith(end);
  return isAround && /^[a-z\d-]+$/.test(origin.slice(start.length, origin.length - end.length));
}

export const isNetworkUrl = (address: string): boolean => NET_PROTOCOLS.includes(URL.parse(address)?.protocol ?? "");

/** Whether this is an address of a social network, whose posts may be embedded if the user allows it. */
export function isEmbedUrl(address: string): boolean {
  const url = URL.parse(address);
  if (url?.protocol !== "https:") return false;
  return EMBED_DOMAINS.some((domain) => url.hostname === domain || hasSuffix(url.hostname, `.${domain}`));
}

export type ResponseHeaders = Record<string, string | string[]>;

/** Returns why a response must not reach the window's decoders, or undefined if it may. */
export function responseVerdict(headers: ResponseHeaders): "br" | "svg" | "multipart" | undefined {
  if (headerValues(headers, "content-encoding").includes("br")) return "br";
  for (const type of headerValues(headers, "content-type")) {
    if (type.startsWith("image/svg+xml")) return "svg";
    if (type.startsWith("multipart/")) return "multipart";
  }
  return undefined;
}

/**
 * Normalizes a host for comparisons, as in URLs but without the brackets of IPv6. Users also write "сервер.lan" or
 * "FE80:0::1".
 */
export function stripHost(host = ""): string {
  const bare = host.replace(/^\[|\]$/g, "");
  return bare.includes(":") ? domainToASCII(`[${bare}]`).slice(1, -1) : domainToASCII(bare);
}

/**
 * `suffix` begins with a dot. The bare domain doesn't match, nor does a longer name that only ends with the same
 * letters.
 */
const hasSuffix = (host: string, suffix: string): boolean => host.length > suffix.length && host.endsWith(suffix);

const isDictionaryUrl = (host: string, path: string): boolean =>
  (hasSuffix(host, DICT_HOST_SUFFIX) || host === DICT_HOST) && path.startsWith(DICT_PATH);

const headerValues = (headers: ResponseHeaders, name: string): string[] =>
  Object.entries(headers)
    .filter(([header]) => header.toLowerCase() === name)
    .flatMap(([, value]) => value)
    .flatMap((value) => value.split(","))
    .map((value) => value.trim().toLowerCase());
