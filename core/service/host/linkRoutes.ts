import type { Numeric, WebServices } from "../../client/modules/cmd/channelRecords.ts";
import { OVServer } from "../records.ts";
import { ExtractPath, ovServerURL } from "../text.ts";
import { isProgram } from "../tools/programs.ts";
import { stripHost } from "./netGuard.ts";

/** What becomes of a link that the user follows: the window itself always stays on its page. */
export type Route =
  | {
      /**
       * Which part of the client opens it; "outside" the system does, "foreign" it does when the user wants so, "ftp" its
       * file manager; "folder" opens a place on a disk or in the local network.
       */
      to: "kanban" | "forum" | "picture" | "outside" | "foreign" | "ftp" | "folder";
      target: string;
    }
  /** A visit to the server's file area, for which it makes a token of this name. */
  | { to: "fileArea"; target: string }
  | { to: "nowhere" };

interface Surroundings {
  webPath: Pick<WebServices, "AliasFiles" | "AliasKanban" | "AliasForum">;
  uin: Numeric | undefined;
  platform?: string;
}

/** Kinds of links that every desktop has a program for, and that people know what to expect of. */
const usual = new Set(["http:", "https:", "mailto:", "tel:"]);
/** They would read a file, or run what stands in the link itself. */
const closed = new Set(["file:", "javascript:", "data:", "blob:", "about:", "chrome:", "view-source:"]);

const pages = /\.(?:html?|css|php)$/;
export const pictures = /\.(?:png|gif|jpe?g|bmp|psd)$/;
const nowhere: Route = { to: "nowhere" };

export function routeOf(link: string, { webPath, uin, platform = process.platform }: Surroundings): Route {
  const settings = /^darwin:\/\/(mic|cam)$/.exec(link)?.[1];
  if (settings) return { to: "outside", target: `${privacySettings}${settings === "mic" ? "Microphone" : "Camera"}` };
  if (link.startsWith("darwin:")) return nowhere;
  if (link.startsWith("ftp://public")) return { to: "fileArea", target: `ftp_public_token_${uin}` };
  if (link.startsWith("ftp://personal_")) {
    const owner = link.slice("ftp://personal_".length).replace("/", "");
    const isOwn = owner === String(uin);
    const target = isOwn ? `ftp_personal_token_${uin}` : `ftp_user_folder_read_only_token_${owner}_${uin}`;
    return { to: "fileArea", target };
  }
  if (/^ftp/i.test(link)) return { to: "ftp", target: link };
  if (/^(?:local:\/\/|folder:)/.test(link)) return { to: "folder", target: placeOf(link, platform) };

  const url = URL.parse(link);
  // A scheme of one letter is a drive.
  if (!url || closed.has(url.protocol) || url.protocol.length < 3) return nowhere;
  if (isServerLink(url)) return serverRoute(url, link, webPath);
  return { to: usual.has(url.protocol) ? "outside" : "foreign", target: link };
}

const privacySettings = "x-apple.systempreferences:com.apple.preference.security?Privacy_";

/**
 * Whether a link leads to the web service of the server that the client talks to. At the address in use the port plays no
 * part; at the other one the organisation may have its public site, too.
 */
export function isServerLink(url: URL): boolean {
  const { ipNode, hosts = [], HTTPS } = OVServer;
  const isAt = (host?: string): boolean => stripHost(host) === stripHost(url.hostname);
  return url.protocol === (HTTPS ? "https:" : "http:") && (isAt(ipNode) || (hosts.some(isAt) && isAtWebPort(url)));
}

export function isAtWebPort({ port }: URL): boolean {
  const { PortNode, HTTPS } = OVServer;
  const usualPort = HTTPS ? 443 : 80;
  return Number(port || usualPort) === Number(PortNode || usualPort);
}

function serverRoute(url: URL, link: string, { AliasFiles, AliasKanban, AliasForum }: Surroundings["webPath"]): Route {
  const { pathname, search, hash } = url;
  const target = ovServerURL(link) + pathname + search + hash;
  const isBelow = (...folders: string[]): boolean => pathname.startsWith(`/${folders.join("/")}/`);
  if (isBelow(AliasKanban)) return { to: "kanban", target };
  if (isBelow(AliasForum)) return { to: "forum", target };
  const path = pathname.toLowerCase();
  const isPage = path.includes("/loadimg.gif") || (isBelow(AliasFiles) && pages.test(path));
  // Of the server's files only these are meant to be read in a browser.
  if (isPage && !["forum", "kanban", "public"].some((folder) => isBelow(AliasFiles, folder))) return nowhere;
  if (!isPage && pictures.test(path) && !path.includes("/nofile.gif")) return { to: "picture", target };
  return { to: "outside", target };
}

/**
 * The folder in which the named item lies: opening the item itself could run it. A link can also name a program where the
 * folder should stand. The separator at the end keeps every system from taking it for one, except for a bundle of macOS,
 * which is a folder.
 */
function placeOf(link: string, platform: string): string {
  const isShare = link.startsWith("local://");
  if (platform === "win32") {
    const path = decoded(link).replace("local://", "\\\\").replaceAll("/", "\\").replace("folder:", "");
    return `${ExtractPath(path)}\\`;
  }
  if (isShare) return `${ExtractPath(link.replace("local://", "smb://"))}/`;
  let folder = ExtractPath(decoded(link).replace("folder:", ""));
  // As a colleague on Windows has copied it.
  if (folder.startsWith("\\\\")) return `smb:${folder.replaceAll("\\", "/")}/`;
  while (platform === "darwin" && isProgram(folder)) folder = ExtractPath(folder);
  return `${folder}/`;
}

/** Browsers write what is no letter of English as "%D0". */
function decoded(link: string): string {
  try {
    return decodeURI(link);
  } catch {
    return link;
  }
}
