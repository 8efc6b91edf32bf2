/**
 * Decides what is a link. The texts come from markup, so they may contain "&amp;" for "&" and "&#39;" for an
 * apostrophe.
 */
import { ovConst } from "../../../source/service/ovConst.ts";

/** Schemes that need "//" and a host. */
export const hostSchemes = ["http", "https", "ftp", "sftp", "ssh", "ws", "wss", "irc", "local"];
/** Schemes that need "//", but can have anything in place of the host, even nothing. */
export const pathSchemes = ["file", "vscode", "chrome-extension"];

/** Schemes with a format of their own. */
export const formSchemes: Record<string, (body: string) => boolean> = {
  mailto: (body) => isEmail(body, false),
  tel: (body) => /^\+?\d+$/.test(body),
  geo: (body) => /^-?\d+(\.\d+)?,-?\d+(\.\d+)?$/.test(body),
  magnet: (body) => /[?&]xt=urn:[a-z\d]+:[\da-f]{32,}/i.test(body.replaceAll("&amp;", "&")),
  urn: (body) => /^[a-z\d][a-z\d-]*:\S+$/i.test(body),
  data: (body) => /^[\w.+-]+\/[\w.+-]+(;base64,[a-z\d+/]+=*|,\S*)$/i.test(body),
  blob: (body) => /^https?:\/\/[^/]/i.test(body),
  intent: (body) => body.startsWith("//"),
};

const domains = new Set(
  `
  ac ad aero ae af ag ai al am an ao aq arpa ar asia as at au aw ax az ba bb bd be bf bg bh biz bi bj bm bn bo
  br bs bt bv bw by bz cat ca cc cd cf cg ch ci ck cl cm cn coop com co cr cu cv cx cy cz de dj dk dm do dz ec
  edu ee eg er es et eu fi fj fk fm fo fr ga gb gd ge gf gg gh gi gl gm gn gov gp gq gr gs gt gu gw gy hk hm
  hn hr ht hu id ie il im info int in io iq ir is it je jm jobs jo jp ke kg kh ki km kn kp kr kw ky kz la lb
  lc li lk lr ls lt lu lv ly ma mc md me mg mh mil mk ml mm mn mobi mo mp mq mr ms mt museum mu mv mw mx my mz
  name na nc net ne nf ng ni nl no np nr nu nz om org pa pe pf pg ph pk pl pm pn pro pr ps pt pw py qa re ro
  rs ru rw sa sb sc sd se sg sh si sj sk sl sm sn so sr st su sv sy sz tc td tel tf tg th tj tk tl tm tn to tp
  travel tr tt tv tw tz ua ug uk um us uy uz va vc ve vg vi vn vu wf ws ye yt yu za zm zw dev xn--0zwm56d
  xn--11b5bs3a9aj6g xn--80akhbyknj4f xn--9t4b11yi5a xn--deba0ad xn--g6w251d xn--j1amh
  `
    .trim()
    .split(/\s+/),
);

export const titleMarker = ovConst.orvaneLinkTitle;

/** Returns the end of the encoded title that starts at `start`, including its closing "~", or -1 if there is none. */
export function titleEnd(text: string, start: number): number {
  const title = /(?:[\w-]|%[\da-f]{2})*~/iy;
  title.lastIndex = start;
  return title.test(text) ? title.lastIndex : -1;
}

/** Whether the whole text is a link. `spaces` allows spaces in it. */
export function isLink(text: string, spaces = false): boolean {
  const marker = text.indexOf(titleMarker);
  const title = marker + titleMarker.length;
  if (marker > 0 && text.includes("~", title)) {
    return titleEnd(text, title) === text.length && isLink(text.slice(0, marker), spaces);
  }
  if (/^local:\/\//i.test(text) || text === ovConst.ftpPublic) return true;
  if (text.startsWith(ovConst.ftpPersonal)) return /^\d+$/.test(text.slice(ovConst.ftpPersonal.length));

  const link = text.replaceAll("&#39;", "'").replaceAll("&amp;", "&");
  const scheme = schemeOf(link);
  if (scheme === undefined) {
    if (link.startsWith("//")) return isAddress(link.slice(2), isAuthority, spaces);
    if (link.includes("@")) return isEmail(link, spaces);
    return /^www\./i.test(link) && isAddress(link, isKnownHost, spaces);
  }
  const body = link.slice(scheme.length + 1);
  const form = formSchemes[scheme];
  if (form) return form(body);
  if (!body.startsWith("//")) return false;
  if (pathSchemes.includes(scheme)) return isAddress(body.slice(2), () => true, spaces);
  return hostSchemes.includes(scheme) && isAddress(body.slice(2), isAuthority, spaces);
}

/** Returns the scheme in lower case. "www.site.com:8080" has none. */
export function schemeOf(link: string): string | undefined {
  return /^(?!www\.)([a-z][a-z\d+.-]*):/i.exec(link)?.[1]?.toLowerCase();
}

/**
 * Whether the spaces of a link are only inside the names of its path, where they may be part of it. The path of a local
 * link extends to its end.
 */
export function hasSpacesInNamesOnly(link: string, local: boolean): boolean {
  const rest = link.replace(/^(?:[a-z][a-z\d+.-]*:)?\/\//i, "");
  if (!/^[^\s/]*\//.test(rest)) return false;
  const end = local ? -1 : rest.search(/[?#]/);
  const path = end === -1 ? rest : rest.slice(0, end);
  if (local ? rest.includes("?") : /\s/.test(rest.slice(path.length))) return false;
  return !/\/\s|\s\/|\s$/.test(path);
}

/** Whether this is a host with a known top-level domain, with or without a port. */
export function isKnownHost(host: string): boolean {
  return isHost(host, true);
}

function isAddress(address: string, isStart: (start: string) => boolean, spaces: boolean): boolean {
  const end = address.search(/[/?#]/);
  if (end === -1) return isStart(address);
  return isStart(address.slice(0, end)) && isTail(address.slice(end), spaces);
}

function isAuthority(authority: string): boolean {
  const at = authority.lastIndexOf("@");
  if (at === -1) return isHost(authority, false);
  const user = authority.slice(0, at);
  return user !== "" && !user.includes("@") && isHost(authority.slice(at + 1), false);
}

function isEmail(text: string, spaces: boolean): boolean {
  const at = text.lastIndexOf("@");
  return (
    at > 0 && /^[\w`!#$%&'*+/=?^{|}~.-]+$/.test(text.slice(0, at)) && isAddress(text.slice(at + 1), isKnownHost, spaces)
  );
}

function isHost(host: string, wellKnown: boolean): boolean {
  if (host.startsWith("[")) {
    const [, address = "", port] = /^\[([^\]]*)\](?::(.*))?$/s.exec(host) ?? [];
    return (
      address.includes(":") &&
      address.split("::").length < 3 &&
      address.split(":").every((group) => /^[\da-f]{0,4}$/i.test(group)) &&
      (port === undefined || isPort(port))
    );
  }
  const [name = "", port, more] = host.split(":");
  if (more !== undefined || (port !== undefined && !isPort(port))) return false;
  if (/^[\d.]+$/.test(name)) return /^(?:(?:\d{1,2}|1\d\d|2[0-4]\d|25[0-5])(?:\.(?!$)|$)){4}$/.test(name);
  if (name === "localhost") return true;
  const labels = name.split(".");
  const last = labels.at(-1) as string;
  return (
    labels.length > 1 &&
    labels.every((label) => /^(?!-)[a-z\d\u00a1-\ud7ff\ue000-\uffff-]+(?<!-)$/i.test(label)) &&
    /[^\d-]/.test(last) &&
    (!wellKnown || domains.has(last.toLowerCase()))
  );
}

function isPort(port: string): boolean {
  return /^\d{1,5}$/.test(port) && Number(port) >= 1 && Number(port) <= 65_535;
}

/** Checks path, query and fragment. */
function isTail(tail: string, spaces: boolean): boolean {
  if (!spaces && /\s/.test(tail)) return false;
  if (/[\\|]|%(?![\da-f]{2})|#.*#/is.test(tail) || !isBalanced(tail)) return false;
  const [beforeFragment = ""] = tail.split("#");
  const query = beforeFragment.indexOf("?");
  if (query === -1) return true;
  return beforeFragment
    .slice(query + 1)
    .split("&")
    .every((part) => /^[^=]+(?:=[^=]*)?$/.test(part));
}

function isBalanced(text: string): boolean {
  return ["()", "[]", "{}"].every(([open, close]) => {
    let depth = 0;
    for (const char of text) {
      if (char === open) depth++;
      else if (char === close && --depth < 0) return false;
    }
    return depth === 0;
  });
}
