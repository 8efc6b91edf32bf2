/**
 * Markup that is made as text: messages, notices and whatever is put into a frame as a whole. Every value is escaped for
 * tags and attributes alike, unless it is markup already. Views made of widgets use lit, which escapes by itself.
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

/** markup`<b title="${name}">${text}</b>`: false, null and undefined give nothing, a list its parts one after another. */
export function markup(parts: TemplateStringsArray, ...values: MarkupValue[]): Markup {
  let text = parts[0] as string;
  for (let i = 0; i < values.length; i++) text += written(values[i]) + parts[i + 1];
  return new Markup(text);
}

/** Markup of our own that comes from a table of texts. Never for anything that a person or a server wrote. */
export function trusted(text: string): Markup {
  return new Markup(text);
}

const entities: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&#39;" };

const mayHaveMarks = /[\u0300-\uffff]{17}/;
const manyMarks = /(\p{M}{16})\p{M}+/gu;

/** No language puts so many marks on one letter. Each takes longer to lay out than all before it. */
export function withFewMarks(text: string): string {
  return mayHaveMarks.test(text) ? text.replace(manyMarks, "$1") : text;
}

/** The text, up to so many characters: a line of any length would take the page long to lay out. */
export function shortened(text: string, most: number): string {
  const whole = withFewMarks(text);
  return whole.length > most ? `${whole.slice(0, most)}…` : whole;
}

/** What another computer wrote, as part of a line of ours: it can neither end the line nor turn the direction of writing. */
export function inOneLine(text: string): string {
  return withFewMarks(text.replace(/[\p{C}\p{Zl}\p{Zp}]+/gu, " ").trim());
}

export function escapeMarkup(text: string): string {
  return withFewMarks(text).replace(/[&<>"']/g, (char) => entities[char] as string);
}

/** Fills the "%s" places of a text that carries markup with values that carry none. */
export function fillMarkup(template: string, ...values: MarkupValue[]): Markup {
  let next = 0;
  return new Markup(template.replace(/%s/g, (place) => (next < values.length ? written(values[next++]) : place)));
}

function written(value: MarkupValue): string {
  if (value instanceof Markup) return value.text;
  if (Array.isArray(value)) return value.map(written).join("");
  if (value === false || value === null || value === undefined) return "";
  return escapeMarkup(String(value));
}
