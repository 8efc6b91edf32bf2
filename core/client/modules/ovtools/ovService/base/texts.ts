/** Numbered texts in the language of the interface, and small pieces of markup. */
import { ovConst } from "../../../../source/service/ovConst.ts";
import { escapeMarkup, type Markup, markup, trusted } from "../../../../source/ui/markup.ts";
import type admin from "../../../textsource/www/admin/en.json";
import type chat from "../../../textsource/www/chat/en.json";
import type common from "../../../textsource/www/common/en.json";
import { ovService } from "../ovServices.ts";

declare module "../ovServices.ts" {
  interface OvService extends TextMembers {}
}
type TextMembers = typeof textMembers;

type TextItem = string | number | boolean | null | undefined;
/** The values for the placeholders of a text: a list or a single value. */
export type TextItems = readonly TextItem[] | TextItem;

type NumbersOf<Table> = { [K in keyof Table]: K extends `${infer N extends number}` ? N : never }[keyof Table];
/** The numbers of the texts in the source "chat", and those of the other sources. */
export type TextNumber = NumbersOf<typeof chat>;
export interface OtherTexts {
  common: NumbersOf<typeof common>;
  admin: NumbersOf<typeof admin>;
}

type TextRequest = TextOptions &
  (
    | { id: TextNumber; from?: undefined }
    | { [S in keyof OtherTexts]: { id: OtherTexts[S]; from: S } }[keyof OtherTexts]
  );

interface TextOptions {
  items?: TextItems;
  /** The placeholder, by default "%s". */
  term?: string;
  /** Whether the text is markup. The values are escaped then. */
  html?: boolean;
}

const ownSource = "chat";

/**
 * Returns a numbered text with its placeholders filled. A string is used as the text itself. If a text is missing, its
 * number is returned, so that the gap is visible.
 */
function Lang(what: TextNumber | string | TextRequest, items?: TextItems, term?: string): string {
  if (typeof what === "string") return myReplace(what, items, term);
  const request: TextRequest = typeof what === "number" ? { id: what, items, term } : what;
  const table = ovConst[`LMSG_${request.from || ownSource}`];
  if (request.from && !table) {
    console.error(`[Lang] unknown source name:${request.from}`);
    return `${request.from} - lang source not found!`;
  }
  const text = table?.[request.id];
  if (!text) {
    console.error(`[Lang] unknown param:${request.id}${request.from ? ` of ${request.from}` : ""}`);
    return String(request.id);
  }
  const values = request.html ? asList(request.items).map(escaped) : request.items;
  return myReplace(text, values, request.term);
}

/** Replaces one placeholder per value, in order. If a value contains the placeholder, the next value replaces it. */
function myReplace(text: string, items?: TextItems, term = "%s"): string {
  let filled = text;
  for (const item of asList(items)) filled = forNumber(filled, item).replace(term, () => String(item));
  return filled;
}

/**
 * Uses the singular for one file or folder. Only English needs this: the texts of the other languages fit any number.
 */
export function forNumber(text: string, number: TextItem): string {
  return String(number) === "1" ? text.replace(/^((?:(?!%s).)*%s (?:more )?(?:file|folder))s\b/s, "$1") : text;
}

/** Returns the text of an error number, or undefined. */
function errorText(code: number | string, items?: TextItems): string | undefined {
  const text = ovConst.ErrorText[code];
  return text === undefined ? undefined : myReplace(text, items);
}

/** Replaces every "#{key}" in a template. */
function myReplaceFormated(template: string, values: Record<string, TextItem>): string {
  let text = template;
  for (const [key, value] of Object.entries(values)) text = text.replaceAll(`#{${key}}`, () => String(value));
  return text;
}

export interface ListChoice {
  id: string;
  value: string;
}

/** Returns a range of numbered texts as choices of a list. Their IDs start at `offset`. */
function getLanguagesItems(first: number, last: number, offset = 0, from = "common"): ListChoice[] {
  const items: ListChoice[] = [];
  for (let id = first; id <= last; id++) {
    items.push({ id: String(id - first + offset), value: ovService.Lang({ id, from } as TextRequest) });
  }
  return items;
}

/** Returns the name of a presence state, by default of the user's own. */
function getMyStatusTxt(state: number = ovConst.UserInfo.onlineState): string | undefined {
  const { online, offline, away, dnd, webOnline } = ovConst.states;
  const texts = new Map<number, TextNumber>([
    [online, 30],
    [webOnline, 30],
    [offline, 29],
    [away, 31],
    [dnd, 32],
  ]);
  const id = texts.get(Number(state));
  return id === undefined ? undefined : ovService.Lang(id);
}

// The second initial follows the last separator, unless that comes directly after the first initial.
const initials = /([\p{L}\p{N}])(?:.+(?<![\s\-._()])[\s\-._()]+([\p{L}\p{N}]))?/su;

/** Returns the initials that replace a missing avatar, such as "JS" for John Smith. */
function getTwoLettersName(name: string | null | undefined): string {
  if (!name) return "U";
  const found = initials.exec(name);
  const letters = found ? found[1] + (found[2] ?? "") : ([...name][0] as string);
  return letters.toUpperCase();
}

const sizeUnits = ["B", "KB", "MB", "GB", "TB", "PB", "EB"];

function formatFileSize(bytes: number | string, whole = false): string {
  let size = Number(bytes);
  let unit = 0;
  while (size > 1024 && unit < sizeUnits.length - 1) {
    size /= 1024;
    unit++;
  }
  const rounded = Math.round(size * 100) / 100;
  return `${whole ? Math.round(rounded) : rounded} ${sizeUnits[unit]}`;
}

/**
 * Draws an icon of the icon font by its class, such as "fa-share". `attributes` is an object, or markup that is used
 * unchanged.
 */
function insertIco(icon: string, size = "fa-lg", attributes: Record<string, TextItem> | Markup | "" = ""): Markup {
  const more =
    typeof attributes === "string" || "text" in attributes
      ? attributes
      : Object.entries(attributes).map(
          ([name, value], i) => markup`${i ? " " : ""}${trusted(name)}='${String(value)}'`,
        );
  return markup`<span class='fa ${icon} ${size || "fa-lg"}' ${more as Markup}></span>`;
}

const smileysFolder = "modules/smileys/";

/** Draws the image of an emoji by its code point, as a number or hexadecimal digits. Copying it gives the character. */
function insertSmileyImg(codePoint: number | string, extraClass = ""): Markup {
  const digits = typeof codePoint === "number" ? codePoint.toString(16) : codePoint;
  const code = digits.toUpperCase().padStart(4, "0"); // the file name of the image
  const character = String.fromCodePoint(Number.parseInt(code, 16));
  const classes = `emojiSize ${extraClass}`.trim();
  return markup`<img src="${smileysFolder}${code}.png" alt="${character}" code="${code}" class="${classes}">`;
}

function asList(items: TextItems): readonly TextItem[] {
  if (items === undefined || items === null) return [];
  return Array.isArray(items) ? items : [items as TextItem];
}

function escaped(item: TextItem): TextItem {
  return typeof item === "string" ? escapeMarkup(item) : item;
}

export const textMembers = {
  Lang,
  myReplace,
  Error: errorText,
  myReplaceFormated,
  getLanguagesItems,
  getMyStatusTxt,
  getTwoLettersName,
  formatFileSize,
  insertIco,
  insertSmileyImg,
};
