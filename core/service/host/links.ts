import { error, reason, warn } from "../quorlConsole.ts";
import { OVServer } from "../records.ts";
import { stripHost } from "./netGuard.ts";

/** Links that the system may open in programs of its own. Paths and scripts are not among them. */
const outsideProtocols = ["http:", "https:", "ftp:", "ftps:", "mailto:", "tel:"];

export type OpenExternal = (address: string) => Promise<void>;

/** Opens a link that the user followed in the window, which itself always stays on its page. */
export function handleRedirect(address: string, openExternal: OpenExternal): void {
  const { protocol = "", host = "" } = URL.parse(address) ?? {};
  if (outsideProtocols.includes(protocol)) {
    // The whole link may carry a login.
    openExternal(address).catch((failure) => error(`The system can't open ${protocol}//${host}: ${reason(failure)}`));
  } else {
    warn(`A link of the kind "${protocol}" stays closed`);
  }
}

/**
 * Renews a link into the server's files: links kept in the history carry the ids of the login in which they came. Any
 * other link stays as it is. Nothing when there is no complete login to fetch the file with.
 */
export function refreshFilesSid(address: string, aliasFiles: string, uin: number | undefined): string | undefined {
  const url = URL.parse(address);
  const { ipNode, PortNode, HTTPS, SID, CID } = OVServer;
  const usualPort = HTTPS ? 443 : 80;
  const isServerFile =
    url?.protocol === (HTTPS ? "https:" : "http:") &&
    stripHost(url.hostname) === stripHost(ipNode) &&
    Number(url.port || usualPort) === Number(PortNode || usualPort) &&
    url.pathname.startsWith(`/${aliasFiles}/`);
  if (!isServerFile) return address;
  if (!SID || !uin || !CID) return undefined;
  url.searchParams.set("sid", SID);
  url.searchParams.set("uin", String(uin));
  url.searchParams.set("cid", String(CID));
  return url.href;
}
