/** Addresses of the server's HTTP service and of its files, which need the session's ID, and tools for file names. */
import { sha1 } from "js-sha1";
import { ovConst } from "../../../../source/service/ovConst.ts";
import { shorten } from "../../../../source/ui/markup.ts";
import type { Numeric } from "../../../cmd/channelRecords.ts";

declare module "../ovServices.ts" {
  interface OvService extends AddressMembers {}
}
type AddressMembers = typeof addressMembers;

/** Returns the host that the session uses, with an IPv6 address in brackets. */
function hostInUse(): string {
  const { Host, AltHost } = ovConst.ServerInfo;
  return hostInAddress((ovConst.UserInfo.useAltAddr && AltHost) || Host || "");
}

/** Returns the base address of the server's HTTP service, without a trailing slash. */
function getLocalHostPath(): string {
  return createHostPath();
}

/**
 * Returns the base address of a service of the chat server, by default of its HTTP service. A host that contains a port
 * or brackets is used unchanged.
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

/** Appends the session's ID, without which the server returns no file. */
function addSidParams(address: string): string {
  const { sid, UIN, CID } = ovConst.UserInfo;
  return `${address}${address.includes("?") ? "&" : "?"}sid=${sid}&uin=${UIN}&cid=${CID}`;
}

/**
 * Removes the session's ID from an address that the page shows: users can see, drag and copy it. The host adds the ID
 * to each request.
 */
function withoutSid(address: string): string {
  return address.replace(/\?.*/s, "");
}

/** `place` is the path between the file service and the hash. */
function getFileDownloadUrl(hash: string, fileName: string, place = "/"): string {
  // Either character would end the path, and "#" would also cut off the session's ID.
  const name = encodeURI(fileName.toWellFormed()).replace(/[?#]/g, encodeURIComponent);
  return addSidParams(`${fileService()}${place}${hash}/${name}`);
}

/** `size` is a string such as "120x120". */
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

const directionMarks = /[\u202a-\u202e\u2066-\u2069]/g;

/** Longer than any file system allows. */
const maxNameLength = 1000;

/**
 * Returns the name or path of another user's file for display. Marks that change the text direction could make
 * "exe.fdp" look like "pdf.exe", so they are replaced by a visible character. A name without visible characters becomes
 * "_", so that there is something to click.
 */
function readableFileName(name: string): string {
  const shown = shorten(name, maxNameLength).replace(directionMarks, "\ufffd");
  return /[^\s\p{C}]/u.test(shown) ? shown : "_";
}

/** Returns the extension in lower case. A name without a dot is returned whole. */
function extractFileExtension(name: string | null | undefined): string {
  return name ? name.slice(name.lastIndexOf(".") + 1).toLowerCase() : "";
}

/** Returns the section of the file service for a kind of chat. */
function getCurrentChantTypeForFiles(kind: string): number {
  const { private: own, conf, forum, kanban, bbs } = ovConst.whereFiles;
  const places: Record<string, number> = { UIN: own, UID: conf, Forum: forum, Kanban: kanban, BBS: bbs };
  return places[kind] ?? own;
}

/** Creates a hash that is fed in parts. `end` returns 40 hexadecimal digits. */
function SHA1(): { append(data: string | number[] | ArrayBuffer | Uint8Array): void; end(): string } {
  const hash = sha1.create();
  return { append: (data) => void hash.update(data), end: () => hash.hex() };
}

/** The server's response to a client that joins a call or media conference. */
export interface JoinReply {
  /** 0 or missing if the server has no relay. */
  TURNPort?: number | undefined;
  UserName?: string | undefined;
  Credential?: string | undefined;
}

/**
 * Returns the STUN and TURN servers for a connection: those of the chat server, and a public one if the settings name
 * it.
 */
function makeIceServers({ TURNPort, UserName = "", Credential = "" }: JoinReply): RTCIceServer[] {
  const host = hostInUse().toLowerCase();
  const own = `stun:${host}:${TURNPort}`;
  // The relay requires a login.
  const relays = UserName && Credential ? ["udp", "tcp"].map((way) => `turn:${host}:${TURNPort}?transport=${way}`) : [];
  const { PublicStunServer } = ovConst.ClientSettings;
  return [
    ...(TURNPort && isStunServer(own) ? [{ urls: [own, ...relays], username: UserName, credential: Credential }] : []),
    ...(isStunServer(PublicStunServer) ? [{ urls: PublicStunServer }] : []),
  ];
}

/** An invalid address, such as a typing error in the settings, would make the whole connection fail. */
function isStunServer(address: string): boolean {
  const [, place] = /^stuns?:([^\s/?#@]+)$/.exec(address) ?? [];
  return place !== undefined && URL.canParse(`http://${place}`);
}

function isValidIpAddressV6(text: string): boolean {
  const [, address] = /^\s*([\da-f:.]+)(?:%\S+)?\s*$/i.exec(text) ?? [];
  return address !== undefined && URL.canParse(`http://[${address}]/`);
}

/** Users type hosts with or without brackets, and sometimes with a port. */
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
