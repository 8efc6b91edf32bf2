/** Addresses of the server's HTTP service, whose every file address carries the session's identity, and file names. */
import { sha1 } from "js-sha1";
import { ovConst } from "../../../../source/service/ovConst.ts";
import { shortened } from "../../../../source/ui/markup.ts";
import type { Numeric } from "../../../cmd/channelRecords.ts";

declare module "../ovServices.ts" {
  interface OvService extends AddressMembers {}
}
type AddressMembers = typeof addressMembers;

/** The host that the session runs over, as an address writes it: an IPv6 one in brackets. */
function hostInUse(): string {
  const { Host, AltHost } = ovConst.ServerInfo;
  return hostInAddress((ovConst.UserInfo.useAltAddr && AltHost) || Host || "");
}

/** The base address of the server's HTTP service, without a "/" at the end. */
function getLocalHostPath(): string {
  return createHostPath();
}

/**
 * The base address of a service of the chat server, by default of its HTTP service. A host that brings its own port, or
 * is written in brackets, is used as it stands.
 */
function createHostPath(host?: string | null, port?: Numeric | null, noScheme = false): string {
  const { HTTPS, PortNode } = ovConst.UserInfo;
  const usedPort = port || PortNode;
  const standard = Number(usedPort) === (HTTPS ? 443 : 80);
  const name = host ? (isValidIpAddressV6(host) ? `[${host.trim()}]` : host) : hostInUse();
  const complete = name === host && host.includes(":");
  const authority = name + (complete || standard || !usedPort ? "" : `:${usedPort}`);
  return noScheme ? authority : `${HTTPS ? "https" : "http"}://${authority}`;
}

/** Appends the session's identity, without which the server gives no file. */
function addSidParams(address: string): string {
  const { sid, UIN, CID } = ovConst.UserInfo;
  return `${address}${address.includes("?") ? "&" : "?"}sid=${sid}&uin=${UIN}&cid=${CID}`;
}

/**
 * The address of a file for the page itself. What stands there is shown under the pointer, dragged and copied; the host
 * adds the session's identity to each request.
 */
function withoutSid(address: string): string {
  return address.replace(/\?.*/s, "");
}

/** `place` is the path between the file service and the hash. */
function getFileDownloadUrl(hash: string, fileName: string, place = "/"): string {
  // Either of these would end the path, and "#" cut off the session's identity.
  const name = encodeURI(fileName.toWellFormed()).replace(/[?#]/g, encodeURIComponent);
  return addSidParams(`${fileService()}${place}${hash}/${name}`);
}

/** `size` is a text such as "120x120". */
function getFileThumbUrl(hash: string, place: string | undefined, size: string): string {
  return addSidParams(`${fileService()}${place ?? "/"}${hash}-${size}.jpg`);
}

function fileService(): string {
  return `${getLocalHostPath()}/${ovConst.pathAliases.AliasFiles}`;
}

function isImageHref(address: string | null | undefined): boolean {
  const path = (address ?? "").replace(/[?#].*$/s, "").replace(/^[a-z][a-z\d+.-]*:\/\/[^/]*/i, "");
  const name = path.slice(path.lastIndexOf("/") + 1);
  return name.includes(".") && ["png", "jpg", "jpeg"].includes(extractFileExtension(name));
}

function extractFileName(path: string): string {
  return path.slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1);
}

const turns = /[\u202a-\u202e\u2066-\u2069]/g;

/** No system has longer names. */
const longestName = 1000;

/**
 * The name or path of somebody else's file as people see it. Marks that turn the direction of writing, and could make
 * "exe.fdp" look like "pdf.exe", are seen and not obeyed. Of a name that shows nothing there would be nothing to click.
 */
function readableFileName(name: string): string {
  const shown = shortened(name, longestName).replace(turns, "\ufffd");
  return /[^\s\p{C}]/u.test(shown) ? shown : "_";
}

/** In lower case; a name without a dot is its own extension. */
function extractFileExtension(name: string | null | undefined): string {
  return name ? name.slice(name.lastIndexOf(".") + 1).toLowerCase() : "";
}

/** The place that a file of this kind of chat belongs to. */
function getCurrentChantTypeForFiles(kind: string): number {
  const { private: own, conf, forum, kanban, bbs } = ovConst.whereFiles;
  const places: Record<string, number> = { UIN: own, UID: conf, Forum: forum, Kanban: kanban, BBS: bbs };
  return places[kind] ?? own;
}

/** A hash that is fed piece by piece; its end gives 40 hexadecimal digits. */
function SHA1(): { append(data: string | number[] | ArrayBuffer | Uint8Array): void; end(): string } {
  const hash = sha1.create();
  return { append: (data) => void hash.update(data), end: () => hash.hex() };
}

/** What the server answers to whoever joins a call or a media conference. */
export interface JoinReply {
  /** 0 or none: the server has no relay. */
  TURNPort?: number | undefined;
  UserName?: string | undefined;
  Credential?: string | undefined;
}

/** What helps two clients to find each other: the chat server's own service, and a public one if the user names it. */
function makeIceServers({ TURNPort, UserName = "", Credential = "" }: JoinReply): RTCIceServer[] {
  const host = hostInUse().toLowerCase();
  const own = `stun:${host}:${TURNPort}`;
  // It relays only for those whom it knows.
  const relays = UserName && Credential ? ["udp", "tcp"].map((way) => `turn:${host}:${TURNPort}?transport=${way}`) : [];
  const { PublicStunServer } = ovConst.ClientSettings;
  return [
    ...(TURNPort && isStunServer(own) ? [{ urls: [own, ...relays], username: UserName, credential: Credential }] : []),
    ...(isStunServer(PublicStunServer) ? [{ urls: PublicStunServer }] : []),
  ];
}

/** With an address that is none, such as a setting with a slip, there would be no connection at all. */
function isStunServer(address: string): boolean {
  const [, place] = /^stuns?:([^\s/?#@]+)$/.exec(address) ?? [];
  return place !== undefined && URL.canParse(`http://${place}`);
}

function isValidIpAddressV6(text: string): boolean {
  const [, address] = /^\s*([\da-f:.]+)(?:%\S+)?\s*$/i.exec(text) ?? [];
  return address !== undefined && URL.canParse(`http://[${address}]/`);
}

/** Hosts are typed by people: with brackets or without, sometimes with a port. */
function hostInAddress(typed: string): string {
  const host = typed.trim();
  const bare = host.startsWith("[") ? host.slice(1).replace(/\].*$/, "") : host;
  if (isValidIpAddressV6(bare)) return `[${bare}]`;
  return bare.replace(/:\d*$/, "");
}

export const addressMembers = {
  getLocalHostPath,
  createHostPath,
  addSidParams,
  withoutSid,
  getFileDownloadUrl,
  getFileThumbUrl,
  isImageHref,
  extractFileName,
  readableFileName,
  extractFileExtension,
  getCurrentChantTypeForFiles,
  SHA1,
  makeIceServers,
  isValidIpAddressV6,
};
