/**
 * Makes links of the addresses in a piece of markup. Tags and what already is a link stay as they are. An address is
 * found in one pass over the text, so that a message of any length and shape is drawn at once.
 */
import { Markup, markup, trusted } from "../../../source/ui/markup.ts";
import {
  formSchemes,
  hasSpacesInNamesOnly,
  hostSchemes,
  isLink,
  pathSchemes,
  schemeOf,
  titleEnd,
  titleMarker,
} from "./linkRules.ts";

declare module "./ovServices.ts" {
  interface OvService extends LinkMembers {}
}
type LinkMembers = typeof linkMembers;

/** Draws a link: its text as it was found, and its address with a scheme. Both are markup, ready for use in markup. */
type LinkDrawer = (text: Markup, href: Markup) => Markup;

function ovUrlLinkify(html: Markup, options: { callback?: LinkDrawer } = {}): Markup {
  const source = html.text;
  const draw = options.callback ?? plainLink;
  const tagStart = /<[a-z!/]/gi;
  const tagEnd = tagEnds(source);
  let result = "";
  let at = 0;
  let inLink = false;
  const addText = (end?: number) => {
    const text = source.slice(at, end);
    result += inLink ? text : linkText(text, draw);
  };
  for (;;) {
    tagStart.lastIndex = at;
    const start = tagStart.exec(source)?.index;
    addText(start);
    if (start === undefined) break;
    at = start;
    const end = tagEnd(start);
    if (end === 0) {
      addText();
      break;
    }
    const tag = source.slice(start, end);
    result += tag;
    if (/^<a[\s>]/i.test(tag)) inLink = true;
    else if (/^<\/a\s*>/i.test(tag)) inLink = false;
    at = end;
  }
  return new Markup(result);
}

function plainLink(text: Markup, href: Markup): Markup {
  return markup`<a href="${href}" title="${href}">${text}</a>`;
}

/** Finds where the tag that starts at a place ends, 0 when it does not. A quote that nothing closes does not count. */
function tagEnds(source: string): (start: number) => number {
  const lastQuote: Record<string, number> = { '"': source.lastIndexOf('"'), "'": source.lastIndexOf("'") };
  const lastComment = source.lastIndexOf("-->");
  return (start) => {
    const plainEnd = () => source.indexOf(">", start) + 1;
    if (source.startsWith("<!--", start)) {
      return lastComment >= start + 4 ? source.indexOf("-->", start + 4) + 3 : plainEnd();
    }
    const stop = /["'>]/g;
    stop.lastIndex = start;
    for (let found = stop.exec(source); found; found = stop.exec(source)) {
      const [char] = found;
      if (char === ">") return stop.lastIndex;
      if (found.index === lastQuote[char]) return plainEnd();
      stop.lastIndex = source.indexOf(char, stop.lastIndex) + 1;
    }
    return 0;
  };
}

function linkText(text: string, draw: LinkDrawer): string {
  if (!mayHoldLink.test(text)) return text;
  return linkWithSpaces(text, draw) ?? linkWords(text, draw);
}

const mayHoldLink = /[:@]|\/\/|\.[a-z\d\u00a1-\uffff]/i;

function drawn(link: string, draw: LinkDrawer): string {
  let href = link;
  if (schemeOf(link) === undefined) {
    if (link.startsWith("//")) href = `https:${link}`;
    else href = `${link.includes("@") ? "mailto:" : "http://"}${link}`;
  }
  return draw(trusted(link), trusted(href.replaceAll('"', "%22"))).text;
}

const anyScheme = `[a-z][a-z\\d+.-]{0,16}:`;
const spacedStart = new RegExp(`^(?:${anyScheme}|//|www\\.)`, "i");
const linkAfterSpace = new RegExp(`\\s(?:[a-z][a-z\\d+.-]*://|www\\.|(?:${Object.keys(formSchemes).join("|")}):)`, "i");

/** A text that is one path with spaces up to the name of a file, as people paste it. */
function linkWithSpaces(text: string, draw: LinkDrawer): string | undefined {
  const bare = text.trim();
  if (!/\s/.test(bare) || !spacedStart.test(bare)) return undefined;
  const link = withoutPunctuation(bare);
  const [path = ""] = link.split(/[?#]/, 1);
  const endsInFile = /\.(?=\d*[a-z])[a-z\d]{1,8}$/i.test(path.slice(path.lastIndexOf("/") + 1));
  if (!endsInFile || linkAfterSpace.test(path) || !hasSpacesInNamesOnly(link, false) || !isLink(link, true)) {
    return undefined;
  }
  const start = text.indexOf(bare);
  return text.slice(0, start) + drawn(link, draw) + text.slice(start + link.length);
}

function linkWords(text: string, draw: LinkDrawer): string {
  const titled = titledLinks(text);
  const startsLink = linkStarts(text);
  const words = /[^\s<>]+/g;
  let result = "";
  let copied = 0;
  const link = (from: number, to: number) => {
    result += text.slice(copied, from) + drawn(text.slice(from, to), draw);
    copied = to;
    return to;
  };
  for (let word = words.exec(text); word; word = words.exec(text)) {
    if (!mayHoldLink.test(word[0])) continue;
    const end = words.lastIndex;
    let at = word.index;
    while (at < end) {
      const titledEnd = titled.get(at);
      if (titledEnd) {
        at = link(at, titledEnd);
      } else if (!isBoundary(text, at) || !startsLink(at, end)) {
        at++;
      } else {
        const candidate = withoutPunctuation(upToTitle(text.slice(at, end)));
        if (candidate && isLink(candidate)) at = link(at, at + candidate.length);
        else at = [...titled.keys()].find((start) => start > at && start < end) ?? end;
      }
    }
    // A link with spaces may have ended several words later.
    words.lastIndex = Math.max(at, end);
  }
  return result + text.slice(copied);
}

/** Nothing of a word that follows the title of a link belongs to the link. */
function upToTitle(word: string): string {
  const marker = word.indexOf(titleMarker);
  const end = marker > 0 ? word.indexOf("~", marker + titleMarker.length) : -1;
  return end === -1 ? word : word.slice(0, end + 1);
}

/** Links with spaces, whose end is known by their title: where each starts and ends. */
function titledLinks(text: string): Map<number, number> {
  const links = new Map<number, number>();
  let from = 0;
  for (let marker = text.indexOf(titleMarker); marker !== -1; marker = text.indexOf(titleMarker, from)) {
    const title = marker + titleMarker.length;
    const end = titleEnd(text, title);
    const start = end === -1 ? -1 : titledStart(text, from, marker);
    if (start !== -1) {
      const link = text.slice(start, marker);
      const fits = /\s/.test(link) && !/[<>]/.test(link) && hasSpacesInNamesOnly(link, /^local:/i.test(link));
      if (fits && isLink(link, true)) links.set(start, end);
    }
    from = title;
  }
  return links;
}

const schemeAtEnd = new RegExp(`(?:${[...hostSchemes, ...pathSchemes].join("|")})$`, "i");

/** Where the last scheme before the marker starts, -1 when there is none. */
function titledStart(text: string, from: number, marker: number): number {
  let colon = text.lastIndexOf("://", marker - 1);
  while (colon > from) {
    let run = colon;
    while (run > from && /[a-z\d+.-]/i.test(text[run - 1] as string)) run--;
    const found = schemeAtEnd.exec(text.slice(run, colon));
    const start = run + (found?.index ?? 0);
    if (found && isBoundary(text, start) && !/[=?&]/.test(text[start - 1] ?? "")) return start;
    colon = run > 0 ? text.lastIndexOf("://", run - 1) : -1;
  }
  return -1;
}

/** Whether a word may start here: after a letter it may not, after a sign of a script without cases it may. */
function isBoundary(text: string, at: number): boolean {
  const before = text[at - 1];
  if (before === undefined) return true;
  if (before >= "\u0080") return before.toLowerCase() === before.toUpperCase();
  if (before === ":") return !text.startsWith("//", at) && !/[a-z\d]/i.test(text[at - 2] ?? "");
  return !/[a-z\d/@.]/i.test(before);
}

/** Tells whether a place looks like the start of a link. Each run of characters is looked at once. */
function linkStarts(text: string): (at: number, end: number) => boolean {
  const scheme = new RegExp(`(?:${[...hostSchemes, ...pathSchemes, ...Object.keys(formSchemes)].join("|")}):`, "iy");
  const doubleSlash = /\/\/[a-z\d\u00a1-\uffff]/iy;
  const runs = [
    { characters: /[\w`!#$%&'*+/=?^{|}~.-]+/y, goesOn: /@/y, lookedUpTo: 0 },
    { characters: /[a-z\d\u00a1-\uffff-]+/iy, goesOn: /\.[a-z\d\u00a1-\uffff]/iy, lookedUpTo: 0 },
  ];
  const matches = (pattern: RegExp, at: number) => {
    pattern.lastIndex = at;
    return pattern.test(text);
  };
  return (at, end) =>
    matches(scheme, at) ||
    matches(doubleSlash, at) ||
    runs.some((run) => {
      if (at < run.lookedUpTo || !matches(run.characters, at)) return false;
      const stop = run.characters.lastIndex;
      if (stop < end && matches(run.goesOn, stop)) return true;
      run.lookedUpTo = stop;
      return false;
    });
}

const lastEntity = /&(?:amp;)?(?:lt|gt|quot|apos|#39|raquo|laquo|rsaquo|lsaquo);$/i;
const openers: Record<string, string> = { ")": "(", "]": "[", "}": "{", "»": "«", "›": "‹" };

/** Cuts off what belongs to the sentence: closing punctuation, and brackets that were opened before the link. */
function withoutPunctuation(text: string): string {
  const surplus: Record<string, number> = {};
  let end = text.length;
  for (;;) {
    const last = text[end - 1] ?? "";
    const entity = last === ";" && lastEntity.exec(text.slice(Math.max(end - 12, 0), end));
    if (entity) {
      end -= entity[0].length;
    } else if (last && "!?.,:;'\"".includes(last)) {
      end--;
    } else {
      const opener = openers[last];
      if (!opener) break;
      surplus[last] ??= text.slice(0, end).split(last).length - text.slice(0, end).split(opener).length;
      if (surplus[last]-- <= 0) break;
      end--;
    }
  }
  return text.slice(0, end);
}

export const linkMembers = { ReplaceURLs: ovUrlLinkify };
