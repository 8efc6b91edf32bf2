import type { Numeric, WebServices } from "../../client/modules/cmd/channelRecords.ts";
import { OVServer } from "../records.ts";
import { ExtractPath, ovServerURL } from "../text.ts";
import { stripHost } from "./netGuard.ts";

/** What happens to a clicked link. The window itself never navigates. */
export type Route =
  | {
      /**
       * What opens the link: a part of the client, the system ("outside"), the system after the user has confirmed it
       * ("foreign"), the system's FTP client ("ftp"), or the system's file manager ("folder").
       */
      to: "kanban" | "forum" | "picture" | "outside" | "foreign" | "ftp" | "folder";
      target: string;
    }
  /** Opens the server's file area, for which the server first creates a token with this name. */
  | { to: "fileArea"; target: string }
  | { to: "nowhere" };

interface Context {
  webPath: Pick<WebServices, "AliasFiles" | "AliasKanban" | "AliasForum">;
  uin: Numeric | undefined;
  platform?: string;
}

/** Schemes that every desktop has a program for and that users expect. They open without confirmation. */
const commonSchemes = new Set(["http:", "https:", "mailto:", "tel:"]);
/** Schemes that could read a file or run code in the link itself. They never open. */
const blockedSchemes = new Set(["file:", "javascript:", "data:", "blob:", "about:", "chrome:", "view-source:"]);

const pages = /\.(?:html?|css|php)$/;
export const pictures = /\.(?:png|gif|jpe?g|bmp|psd)$/;
const nowhere: Route = { to: "nowhere" };

export function routeOf(link: string, { webPath, uin, platform = process.platform }: Context): Route {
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
  if (/^(?:local:\/\/|folder:)/.test(link)) {
    const target = folderOf(link, platform);
    // Parses only the scheme: a desktop may open addresses that `URL` doesn't accept.
    const scheme = URL.parse(`${target.split(":", 1)}:`)?.protocol ?? "";
    return blockedSchemes.has(scheme) ? nowhere : { to: "folder", target };
  }

  const url = URL.parse(link);
  // A scheme of one letter is a Windows drive.
  if (!url || blockedSchemes.has(url.protocol) || url.protocol.length < 3) return nowhere;
  if (isServerLink(url)) return serverRoute(url, link, webPath);
  return { to: commonSchemes.has(url.protocol) ? "outside" : "foreign", target: link };
}

const privacySettings = "x-apple.systempreferences:com.apple.preference.security?Privacy_";

/**
 * Whether a link leads to the web service of the connected server. At the address in use any port counts; at the
 * server's other addresses only the web service's port, because the organisation's public website may be there too.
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

function serverRoute(url: URL, link: string, { AliasFiles, AliasKanban, AliasForum }: Context["webPath"]): Route {
  const { pathname, search, hash } = url;
  const target = ovServerURL(link) + pathname + search + hash;
  const isBelow = (...folders: string[]): boolean => pathname.startsWith(`/${folders.join("/")}/`);
  if (isBelow(AliasKanban)) return { to: "kanban", target };
  if (isBelow(AliasForum)) return { to: "forum", target };
  const path = pathname.toLowerCase();
  const isPage = path.includes("/loadimg.gif") || (isBelow(AliasFiles) && pages.test(path));
  // Other pages among the server's files don't open.
  if (isPage && !["forum", "kanban", "public"].some((folder) => isBelow(AliasFiles, folder))) return nowhere;
  if (!isPage && pictures.test(path) && !path.includes("/nofile.gif")) return { to: "picture", target };
  return { to: "outside", target };
}

/**
 * Returns the folder of the linked file or folder, because opening a file could run it. A link can also contain a
 * program in place of the folder: the separator at the end prevents it from being run.
 */
function folderOf(link: string, platform: string): string {
  const isShare = link.startsWith("local://");
  if (platform === "win32") {
    const path = decoded(link).replace("local://", "\\\\").replaceAll("/", "\\").replace("folder:", "");
    return `${ExtractPath(path)}\\`;
  }
  if (isShare) return `${ExtractPath(link.replace("local://", "smb://"))}/`;
  const folder = ExtractPath(decoded(link).replace("folder:", ""));
  // A network path that was copied on Windows.
  if (folder.startsWith("\\\\")) return `smb:${folder.replaceAll("\\", "/")}/`;
  return `${folder}/`;
}

/** Decodes what the browser has encoded. Any other "%" belongs to a name, such as "Sale 10%". */
const decoded = (link: string): string =>
  link.replace(/(?:%[\da-f]{2})+/gi, (bytes) => {
    try {
      return decodeURI(bytes);
    } catch {
      return bytes;
    }
  });
