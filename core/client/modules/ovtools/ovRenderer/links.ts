/**
 * Draws links in messages. Addresses come from other people, so only schemes that the client can open safely become
 * links.
 */

import { ovConst } from "../../../source/service/ovConst.ts";
import { escapeMarkup, type Markup, markup, trusted } from "../../../source/ui/markup.ts";
import { text } from "../../../source/ui/texts.ts";
import { CMD } from "../../cmd/cmd.ts";
import { formSchemes, hostSchemes, pathSchemes, schemeOf } from "../ovService/linkRules.ts";
import { ovService } from "../ovService/ovServices.ts";
import { type Drawer, markupText } from "./drawing.ts";
import { truncate } from "./longTexts.ts";
import { readLink } from "./messageBodies.ts";

/** Draws an address that was found in a text. Both arguments are already escaped. */
export function drawLink(shown: Markup, href: Markup): Markup {
  const titled = ovService.splitOrvaneLink(href);
  if (titled) return link(trusted(titled.href), titled.title.text ? titled.title : readable(trusted(titled.href)));
  if (href.text.startsWith(ovConst.ftpPersonal)) return markup`FTP Personal`;
  if (href.text.startsWith(ovConst.ftpPublic)) return markup`FTP Public`;
  if (isServerImage(href.text)) {
    const picture = markup`<br><img class="thumbImage" src="${href}" alt="${readable(shown)}" loading="lazy">`;
    return link(href, picture, { written: shown });
  }
  return markup`${link(href, readable(shown), { written: shown })}${drawExternalPost(href.text)}`;
}

interface LinkOptions {
  title?: Markup | string;
  /**
   * The address as written in the text. It is used when the text is copied or edited, because the readable form may not
   * work.
   */
  written?: Markup | string;
}

function link(href: Markup | string, content: Markup | string, { title = href, written }: LinkOptions = {}): Markup {
  const [original, shown] = [markup`${written}`.text, markup`${content}`.text];
  const hidden = original && original !== shown && markup` data-written="${written}"`;
  return markup`<a href="${href}" title="${title}" target="_blank"${hidden}>${content}</a>`;
}

/** Images on the server's own web service are shown inside the message. */
function isServerImage(href: string): boolean {
  return /\.(?:png|jpe?g)$/.test(href) && href.startsWith(`${ovService.getLocalHostPath()}/`);
}

// Control characters and marks that change the direction of writing could make an address look like another one.
const misleading = /[\p{Cc}\u200e\u200f\u202a-\u202e\u2066-\u2069]/u;

/** Decodes an address for people: "%D0%B0" is shown as a letter. */
function readable(address: Markup): Markup {
  if (!address.text.includes("%")) return address;
  try {
    const decoded = decodeURI(address.text);
    return misleading.test(decoded) ? address : trusted(decoded.replace(/[<>"']/g, escapeMarkup));
  } catch {
    return address; // not a valid encoding: shown as it is
  }
}

/** Pages of external services that show a single post. */
const postFrames: [post: RegExp, frame: string][] = [
  [
    /^https:\/\/(?:www\.)?(?:twitter|x)\.com\/[^/]+\/status\/(\d+)/,
    "https://platform.twitter.com/embed/Tweet.html?id=",
  ],
  [/^https:\/\/(?:www\.)?instagram\.com\/((?:p|reel)\/[\w-]+)/, "https://www.instagram.com/"],
];

/**
 * Draws a section that shows an external post. Nothing is loaded before the user opens it, and the frame can't access
 * this page.
 */
function drawExternalPost(href: string): Markup | false {
  if (!Number(ovConst.ClientSettings.EmbedSocialSnippets)) return false;
  for (const [post, frame] of postFrames) {
    const [, id] = post.exec(href) ?? [];
    if (!id) continue;
    const address = `${frame}${id}${id.includes("/") ? "/embed/captioned" : ""}`;
    const rights = "allow-scripts allow-same-origin allow-popups";
    return markup`<details class="ov-post"><summary>${text("message.showPost")}</summary><iframe
      src="${address}" sandbox="${rights}" referrerpolicy="no-referrer" loading="lazy"></iframe></details>`;
  }
  return false;
}

/**
 * Returns an address that can be opened, or null if its scheme isn't safe. For addresses that are sent in a field of
 * their own.
 */
export function safeAddress(address: string): string | null {
  const scheme = schemeOf(address);
  if (scheme === undefined) return `http://${address}`;
  if (hostSchemes.includes(scheme) || pathSchemes.includes(scheme) || Object.hasOwn(formSchemes, scheme))
    return address;
  return /^[\w.-]+:\d+(?:\/|$)/.test(address) ? `http://${address}` : null;
}

/** LAN_LINK: a folder in the local network. ANY_LINK: a web address. */
export const drawLinkMessage: Drawer = ({ Msg, MsgType }) => {
  const { Link, Desc } = readLink(Msg) ?? { Link: Msg, Desc: "" };
  const notifyText = markupText("link");
  if (MsgType === CMD.msgType.LAN_LINK && Link) {
    const isNamed = !Link.includes(Desc);
    const shown = isNamed ? Desc : `${text("link.network")}${Link}`;
    const html = link(folderAddress(Link), truncate(shown), { title: isNamed ? `${shown}: ${Link}` : shown });
    return { html, notifyText, quote: () => html };
  }
  const address = safeAddress(Link);
  const shown = readable(markup`${truncate(Desc || Link)}`);
  const html = address ? markup`${link(address, shown, { written: Desc || Link })}${drawExternalPost(address)}` : shown;
  return { html, notifyText, quote: () => html };
};

/** The host opens both schemes as folders. A path that was escaped twice begins with four backslashes. */
function folderAddress(path: string): string {
  return path.startsWith("\\\\\\\\") ? `local:${path.replaceAll("\\", "/")}` : `folder:${path}`;
}
