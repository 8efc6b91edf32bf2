/**
 * The inline markup of older clients. A separator splits the text into parts, and every second part is a component: a
 * mention, a styled text or a link with a title. A second separator splits the fields of a component.
 */
import { ovConst } from "../../../../source/service/ovConst.ts";
import { escapeMarkup, Markup, markup, trusted } from "../../../../source/ui/markup.ts";

declare module "../ovServices.ts" {
  interface OvService extends MarkupMembers {}
}
type MarkupMembers = typeof markupMembers;

/** Returns a user's display name, for mentions that contain none. */
type GetDisplayName = (uin: number) => string | undefined;

/**
 * Draws the components of a message that is already escaped. Links with a title are only prepared: `ReplaceURLs` draws
 * them.
 */
function replaceOvComponents(message: Markup, getDisplayName?: GetDisplayName): Markup {
  const pieces = message.text.split(ovConst.terminator2);
  return new Markup(pieces.map((piece, i) => (i % 2 ? drawComponent(piece, getDisplayName) : piece)).join(""));
}

function drawComponent(piece: string, getDisplayName?: GetDisplayName): string {
  const [head = "", value = ""] = piece.split(ovConst.terminator3);
  const [, kind, about = ""] = /^(&gt;|.)(.*)$/s.exec(head) ?? [];
  switch (kind) {
    case ")":
      return value || ":)"; // a smiley, shown as text
    case "F":
      return styled(value, about.slice(about.lastIndexOf("#") + 1)).text;
    case ">":
    case "&gt;":
      return drawMention(about, value, getDisplayName).text;
    case "A":
      return linkPath(about) + ovConst.orvaneLinkTitle + encodeTitle(value);
    case "f":
      return ovConst.ftpPublic;
    case "m":
      return ovConst.ftpPersonal + leadingDigits(about);
    default:
      return piece;
  }
}

const styles: Record<string, string> = { B: "b", I: "i", U: "u", S: "strike" };

function styled(text: string, letters: string): Markup {
  let result = trusted(text);
  for (const letter of letters) {
    const tag = trusted(styles[letter] ?? "");
    if (tag.text) result = markup`<${tag}>${result}</${tag}>`;
  }
  return result;
}

function drawMention(user: string, name: string, getDisplayName?: GetDisplayName): Markup {
  const uin = leadingDigits(user);
  // The sender's client did not know the name. Names from the directory must be escaped, the one in the message already
  // is.
  const known = uin && name.startsWith("noname (") ? getDisplayName?.(Number(uin)) : undefined;
  return markup`<span uin='${uin}' class="brown bolder">@${known || trusted(name)}</span>`;
}

/** The field for the user number may contain anything, so only its leading digits are used. */
function leadingDigits(text: string): string {
  return /^\d*/.exec(text)?.[0] ?? "";
}

/** Converts a path in the local network to a link address. */
function linkPath(address: string): string {
  return address.startsWith("\\") ? address.replace("\\\\", "local://").replaceAll("\\", "/") : address;
}

function encodeTitle(title: string): string {
  const code = (char: string) => `%${char.charCodeAt(0).toString(16).toUpperCase()}`;
  return `${encodeURIComponent(title.toWellFormed()).replace(/[!'()*.~]/g, code)}~`;
}

/** Splits a link with a title into both parts, or returns null if it has no title. The title is escaped. */
function splitOrvaneLink(link: Markup | string): { href: string; title: Markup } | null {
  const address = String(link);
  const marker = address.indexOf(ovConst.orvaneLinkTitle);
  if (marker < 1) return null;
  const [encoded = ""] = address.slice(marker + ovConst.orvaneLinkTitle.length).split("~", 1);
  let title = encoded;
  try {
    title = decodeURIComponent(encoded);
  } catch {
    // The title is shown without decoding.
  }
  // Titles are escaped before they are encoded, but other clients may have omitted that.
  return { href: address.slice(0, marker), title: trusted(title.replace(/[<>"']/g, escapeMarkup)) };
}

export const markupMembers = { replaceOvComponents, splitOrvaneLink };
