import { escapeMarkup, type Markup, markup, trusted } from "../../../source/ui/markup.ts";
import { text as words } from "../../../source/ui/texts.ts";
import { CMD } from "../../cmd/cmd.ts";
import type { MessageType } from "./messageRecord.ts";

/** So many characters are drawn at once: some pages of a book. */
const mostDrawn = 10_000;
/** So far back a part may end, for the sake of a whole line or word. */
const slack = 1000;

/**
 * Draws a text of any length. A megabyte of the wrong signs would keep the window busy for a minute, so of a long one only
 * the first part is drawn, and the next one as a message of the given type when its reader asks for it. What is left stands
 * there unseen: whoever copies or changes the text gets all of it.
 */
export function drawTruncated(text: string, type: MessageType, draw: (part: string) => Markup): Markup {
  if (text.length <= mostDrawn + slack) return draw(text);
  const end = endOfPart(text);
  const more = words("message.more", (text.length - end).toLocaleString());
  const rest = trusted(escapeMarkup(text.slice(end)));
  return markup`${draw(text.slice(0, end))}<button type="button" class="ov-more">${more}</button><span
    class="ov-rest" type="${type}" hidden>${rest}</span>`;
}

/** The first part alone, for what has no room for more. */
export function truncate(text: string): string {
  return text.length > mostDrawn ? `${text.slice(0, endOfPart(text))}…` : text;
}

/** A body that nobody can read, as it came. */
export function drawRaw(text: string): Markup {
  return drawTruncated(text, CMD.msgType.COMMENT, (part) => markup`${part}`);
}

function endOfPart(text: string): number {
  for (const gap of ["\n", " "]) {
    const end = text.lastIndexOf(gap, mostDrawn) + 1;
    if (end > mostDrawn - slack) return end;
  }
  // No sign is cut in two.
  return /[\ud800-\udbff]/.test(text[mostDrawn - 1] as string) ? mostDrawn - 1 : mostDrawn;
}
