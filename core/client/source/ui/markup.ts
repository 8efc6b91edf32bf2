/**
 * Markup built as text: messages, notices, and documents that go into a frame as a whole. Every value is escaped for
 * tags and attributes alike, unless it is a `Markup` already. Views made of elements use lit, which escapes by itself.
 */

export class Markup {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }

  toString(): string {
    return this.text;
  }
}

export type MarkupValue = Markup | string | number | false | null | undefined | MarkupValue[];

/**
 * markup`<b title="${name}">${text}</b>`: false, null and undefined give nothing, a list gives its parts one after
 * another.
 */
export function markup(parts: TemplateStringsArray, ...values: MarkupValue[]): Markup {
  let text = parts[0] as string;
  for (let i = 0; i < values.length; i++) text += toText(values[i]) + parts[i + 1];
  return new Markup(text);
}

/**
 * Marks text as safe markup. Only for texts of the client itself, never for anything that a person or a server wrote.
 */
export function trusted(text: string): Markup {
  return new Markup(text);
}

const entities: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&#39;" };

const mayHaveMarks = /[\u0300-\uffff]{17}/;
const manyMarks = /(\p{M}{16})\p{M}+/gu;

/**
 * Limits the combining marks on a letter to 16, more than any language needs: each takes longer to lay out than all
 * before it.
 */
export function limitCombiningMarks(text: string): string {
  return mayHaveMarks.test(text) ? text.replace(manyMarks, "$1") : text;
}

/** Returns at most `maxLength` characters from the start of a text. Never ends with half an emoji. */
export const cutText = (text: string, maxLength: number): string =>
  text.slice(0, maxLength).replace(/[\ud800-\udbff]$/, "");

/** Cuts a text at `maxLength` characters: a very long line would take the page long to lay out. */
export function shorten(text: string, maxLength: number): string {
  const limited = limitCombiningMarks(text);
  return limited.length > maxLength ? `${cutText(limited, maxLength)}…` : limited;
}

/** Control characters, spaces, and letters without a shape: many of them in a row look like a line break. */
const invisible = /[\p{C}\p{Z}\u115f\u1160\u2800\u3164\uffa0]+/gu;

/**
 * Prepares a text from another computer for use within a line of our own: it can't contain line breaks or change the
 * writing direction.
 */
export function toSingleLine(text: string): string {
  return limitCombiningMarks(text.replace(invisible, " ").trim());
}

export function escapeMarkup(text: string): string {
  return limitCombiningMarks(text).replace(/[&<>"']/g, (char) => entities[char] as string);
}

/** Replaces each "%s" of a template, which may contain markup, with an escaped value. */
export function fillMarkup(template: string, ...values: MarkupValue[]): Markup {
  let next = 0;
  return new Markup(template.replace(/%s/g, (place) => (next < values.length ? toText(values[next++]) : place)));
}

function toText(value: MarkupValue): string {
  if (value instanceof Markup) return value.text;
  if (Array.isArray(value)) return value.map(toText).join("");
  if (value === false || value === null || value === undefined) return "";
  return escapeMarkup(String(value));
}
