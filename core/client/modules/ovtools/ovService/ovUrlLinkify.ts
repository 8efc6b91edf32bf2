/**
 * Converts the addresses in a piece of markup to links. Tags and existing links stay unchanged. The text is scanned
 * only once, so that drawing a message is fast for any length and content.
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

/** Draws a link from its text as found, and its address with a scheme. Both are already escaped. */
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

/**
 * Returns a function that finds the end of the tag that begins at `start`, or 0 if it isn't closed. Unclosed quotes are
 * ignored.
 */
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

function drawFoundLink(link: string, draw: LinkDrawer): string {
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

/** Handles a text that is a single path with spaces and ends with a file name, as users paste it. */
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
  return text.slice(0, start) + drawFoundLink(link, draw) + text.slice(start + link.length);
}

function linkWords(text: string, draw: LinkDrawer): string {
  const titled = titledLinks(text);
  const startsLink = linkStarts(text);
  const words = /[^\s<>]+/g;
  let result = "";
  let copied = 0;
  const link = (from: number, to: number) => {
    result += text.slice(copied, from) + drawFoundLink(text.slice(from, to), draw);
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
    // A link with spaces may end several words later.
    words.lastIndex = Math.max(at, end);
  }
  return result + text.slice(copied);
}

/** Cuts a word after the title of a link, because the rest can't belong to the link. */
function upToTitle(word: string): string {
  const marker = word.indexOf(titleMarker);
  const end = marker > 0 ? word.indexOf("~", marker + titleMarker.length) : -1;
  return end === -1 ? word : word.slice(0, end + 1);
}

/** Finds links with spaces, whose end is marked by a title. Maps the start of each to its end. */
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

/** Returns the start of the last scheme before the marker, or -1. */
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

/** Whether a link may start here: not directly after a letter, except in scripts without upper and lower case. */
function isBoundary(text: string, at: number): boolean {
  const before = text[at - 1];
  if (before === undefined) return true;
  if (before >= "\u0080") return before.toLowerCase() === before.toUpperCase();
  if (before === ":") return !text.startsWith("//", at) && !/[a-z\d]/i.test(text[at - 2] ?? "");
  return !/[a-z\d/@.]/i.test(before);
}

/**
 * Returns a function that tells whether a position looks like the start of a link. It examines each run of characters
 * only once.
 */
function linkStarts(text: string): (at: number, end: number) => boolean {
  const scheme = new RegExp(`(?:${[...hostSchemes, ...pathSchemes, ...Object.keys(formSchemes)].join("|")}):`, "iy");
  const doubleSlash = /\/\/[a-z\d\u00a1-\uffff]/iy;
  const runs = [
    { characters: /[\w`!#$%&'*+/=?^{|}~.-]+/y, continuation: /@/y, scannedTo: 0 },
    { characters: /[a-z\d\u00a1-\uffff-]+/iy, continuation: /\.[a-z\d\u00a1-\uffff]/iy, scannedTo: 0 },
  ];
  const matches = (pattern: RegExp, at: number) => {
    pattern.lastIndex = at;
    return pattern.test(text);
  };
  return (at, end) =>
    matches(scheme, at) ||
    matches(doubleSlash, at) ||
    runs.some((run) => {
      if (at < run.scannedTo || !matches(run.characters, at)) return false;
      const stop = run.characters.lastIndex;
      if (stop < end && matches(run.continuation, stop)) return true;
      run.scannedTo = stop;
      return false;
    });
}

const lastEntity = /&(?:amp;)?(?:lt|gt|quot|apos|#39|raquo|laquo|rsaquo|lsaquo);$/i;
const openers: Record<string, string> = { ")": "(", "]": "[", "}": "{", "»": "«", "›": "‹" };

/**
 * Removes what belongs to the sentence and not to the link: closing punctuation, and brackets that were opened before
 * the link.
 */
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
