/**
 * The inline markup of older clients: a text is cut by one separator into pieces, every second of which is a component
 * (a mention, a styled text, a link with a title) whose fields another separator divides.
 */
import { ovConst } from "../../../../source/service/ovConst.ts";
import { escapeMarkup, Markup, markup, trusted } from "../../../../source/ui/markup.ts";

declare module "../ovServices.ts" {
  interface OvService extends MarkupMembers {}
}
type MarkupMembers = typeof markupMembers;

/** Gives the name by which a user is shown, for mentions that came without one. */
type NameOf = (uin: number) => string | undefined;

/** Draws the components in a message whose text is escaped already. Titled links are left for `ReplaceURLs` to find. */
function replaceOvComponents(message: Markup, nameOf?: NameOf): Markup {
  const pieces = message.text.split(ovConst.terminator2);
  return new Markup(pieces.map((piece, i) => (i % 2 ? component(piece, nameOf) : piece)).join(""));
}

function component(piece: string, nameOf?: NameOf): string {
  const [head = "", value = ""] = piece.split(ovConst.terminator3);
  const [, kind, about = ""] = /^(&gt;|.)(.*)$/s.exec(head) ?? [];
  switch (kind) {
    case ")":
      return value || ":)"; // a smiley, shown by its code
    case "F":
      return styled(value, about.slice(about.lastIndexOf("#") + 1)).text;
    case ">":
    case "&gt;":
      return mention(about, value, nameOf).text;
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

function mention(user: string, name: string, nameOf?: NameOf): Markup {
  const uin = leadingDigits(user);
  // The sender did not know the name; a name from the directory comes unescaped, the one in the message does not.
  const known = uin && name.startsWith("noname (") ? nameOf?.(Number(uin)) : undefined;
  return markup`<span uin='${uin}' class="brown bolder">@${known || trusted(name)}</span>`;
}

/** What stands in the place of a user number may be anything; only a number goes on. */
function leadingDigits(text: string): string {
  return /^\d*/.exec(text)?.[0] ?? "";
}

/** A path into the local network as the address of a link. */
function linkPath(address: string): string {
  return address.startsWith("\\") ? address.replace("\\\\", "local://").replaceAll("\\", "/") : address;
}

function encodeTitle(title: string): string {
  const code = (char: string) => `%${char.charCodeAt(0).toString(16).toUpperCase()}`;
  return `${encodeURIComponent(title.toWellFormed()).replace(/[!'()*.~]/g, code)}~`;
}

/** Takes a link with a title apart again; null when it has none. The title is ready for use in markup. */
function splitOrvaneLink(link: Markup | string): { href: string; title: Markup } | null {
  const address = String(link);
  const marker = address.indexOf(ovConst.orvaneLinkTitle);
  if (marker < 1) return null;
  const [encoded = ""] = address.slice(marker + ovConst.orvaneLinkTitle.length).split("~", 1);
  let title = encoded;
  try {
    title = decodeURIComponent(encoded);
  } catch {
    // A title that can't be read is shown as it came.
  }
  // It was escaped before it was encoded, save for what another client left as it was.
  return { href: address.slice(0, marker), title: trusted(title.replace(/[<>"']/g, escapeMarkup)) };
}

export const markupMembers = { replaceOvComponents, splitOrvaneLink };
