import { domainToASCII } from "node:url";

/**
 * What the window may load from a network. Its decoders have to be kept from contents that could harm them, and a client
 * for closed networks has no business with any host but its chat server and the few named here.
 */
const NET_PROTOCOLS = ["http:", "https:", "ws:", "wss:"];
/** Where Chromium gets the dictionaries of its spell checker: the redirector, its caches and the final host. */
const DICT_HOST_SUFFIX = ".gvt1.com";
const DICT_HOST = "dl.google.com";
const DICT_PATH = "/edgedl/chrome/dict/";
const EMBED_DOMAINS = ["twitter.com", "x.com", "twimg.com", "instagram.com", "cdninstagram.com", "fbcdn.net"];

interface Allowed {
  /** Empty until the client has connected. */
  server: string | undefined;
  /** Posts of social networks. */
  embeds: boolean;
  /** The address of the pictures of maps, as the user has set it. */
  mapTiles: string | undefined;
}

/** Whether a request may leave the window. */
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

/** "{s}" stands for the names of hosts that share the work. */
function isMapTile({ origin }: URL, template = ""): boolean {
  const [, wanted = ""] = /^(https?:\/\/[^/?#@]+)\//.exec(template.toLowerCase()) ?? [];
  const [start = "", end] = wanted.split("{s}");
  if (end === undefined) return origin === wanted;
  const isAround = origin.startsWith(start) && origin.endsWith(end);
  return isAround && /^[a-z\d-]+$/.test(origin.slice(start.length, origin.length - end.length));
}

export const isNetworkUrl = (address: string): boolean => NET_PROTOCOLS.includes(URL.parse(address)?.protocol ?? "");

/** Previews of posts in social networks, which the user has to allow. */
export function isEmbedUrl(address: string): boolean {
  const url = URL.parse(address);
  if (url?.protocol !== "https:") return false;
  return EMBED_DOMAINS.some((domain) => url.hostname === domain || hasSuffix(url.hostname, `.${domain}`));
}

export type ResponseHeaders = Record<string, string | string[]>;

/** Why a response must not reach the window's decoders; nothing when it may. */
export function responseVerdict(headers: ResponseHeaders): "br" | "svg" | "multipart" | undefined {
  if (headerValues(headers, "content-encoding").includes("br")) return "br";
  for (const type of headerValues(headers, "content-type")) {
    if (type.startsWith("image/svg+xml")) return "svg";
    if (type.startsWith("multipart/")) return "multipart";
  }
  return undefined;
}

/** A host as URLs write it, without the brackets of IPv6: people also write "сервер.lan" or "FE80:0::1". */
export function stripHost(host = ""): string {
  const bare = host.replace(/^\[|\]$/g, "");
  return bare.includes(":") ? domainToASCII(`[${bare}]`).slice(1, -1) : domainToASCII(bare);
}

/** The suffix begins with a dot, so neither the bare domain nor a longer name that only holds it passes. */
const hasSuffix = (host: string, suffix: string): boolean => host.length > suffix.length && host.endsWith(suffix);

const isDictionaryUrl = (host: string, path: string): boolean =>
  (hasSuffix(host, DICT_HOST_SUFFIX) || host === DICT_HOST) && path.startsWith(DICT_PATH);

const headerValues = (headers: ResponseHeaders, name: string): string[] =>
  Object.entries(headers)
    .filter(([header]) => header.toLowerCase() === name)
    .flatMap(([, value]) => value)
    .flatMap((value) => value.split(","))
    .map((value) => value.trim().toLowerCase());
