import { cutText, escapeMarkup, type Markup, markup, trusted } from "../../../source/ui/markup.ts";
import { text as words } from "../../../source/ui/texts.ts";
import { CMD } from "../../cmd/cmd.ts";
import type { MessageType } from "./messageRecord.ts";

/** The number of characters that are drawn at once: a few pages. */
const maxDrawnLength = 10_000;
/** How many characters earlier a part may end, in order to end with a line or word. */
const maxCutback = 1000;

/**
 * Draws a text of any length. Layout of a megabyte can block the window for a minute, so only the first part of a long
 * text is drawn. The next one is drawn as a message of the given type when the user asks for it. The rest is in a
 * hidden element, so that copying or editing gets the whole text.
 */
export function drawTruncated(text: string, type: MessageType, draw: (part: string) => Markup): Markup {
  if (text.length <= maxDrawnLength + maxCutback) return draw(text);
  const end = endOfPart(text);
  const more = words("message.more", (text.length - end).toLocaleString());
  const rest = trusted(escapeMarkup(text.slice(end)));
  return markup`${draw(text.slice(0, end))}<button type="button" class="ov-more">${more}</button><span
    class="ov-rest" type="${type}" hidden>${rest}</span>`;
}

/** Returns only the first part, for places that can't show more. */
export function truncate(text: string): string {
  return text.length > maxDrawnLength ? `${text.slice(0, endOfPart(text))}…` : text;
}

/** Shows the body of an unreadable message as it was sent. */
export function drawRaw(text: string): Markup {
  return drawTruncated(text, CMD.msgType.COMMENT, (part) => markup`${part}`);
}

function endOfPart(text: string): number {
  for (const gap of ["\n", " "]) {
    const end = text.lastIndexOf(gap, maxDrawnLength) + 1;
    if (end > maxDrawnLength - maxCutback) return end;
  }
  return cutText(text, maxDrawnLength).length;
}
