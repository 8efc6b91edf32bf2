/** What the functions that draw message types share. They only create markup, and don't access the page. */

import { fillMarkup, type Markup, type MarkupValue, markup } from "../../../source/ui/markup.ts";
import { type TextKey, text } from "../../../source/ui/texts.ts";
import { drawRaw } from "./longTexts.ts";
import type { ChatMessageRecord } from "./messageRecord.ts";

export interface Drawn {
  html: Markup;
  /** The text of a notification. Without it, the notification only names the author. */
  notifyText?: Markup | string;
  /** Whether the body is a block, so that nothing can stand beside its last line. */
  isBlock?: boolean;
  /** Whether the body always takes the full width. */
  isWide?: boolean;
  /** Consecutive messages of one author share a header. This message has its own, or none. */
  header?: "own" | "none";
  /** Draws the message as a quote in a reply. Without it, the quote is the beginning of its text. */
  quote?: () => Markup;
}

export interface DrawContext {
  /** The number of the message. IDs of elements contain it, also inside a forwarded message. */
  msgIdx: number;
  /** The author. */
  uin: number;
  nick: string;
  getDisplayName(uin: number): string;
}

/** `drawInside` draws a nested message of any type. */
export type Drawer = (message: ChatMessageRecord, context: DrawContext, drawInside: DrawMessage) => Drawn;
export type DrawMessage = (message: ChatMessageRecord, context: DrawContext) => Drawn;

/** Fills the placeholders of a text that may contain markup. Values are escaped unless they are `Markup`. */
export function markupText(key: TextKey, ...values: MarkupValue[]): Markup {
  return fillMarkup(text(key), ...values);
}

/** Shows the raw body of a message that can't be parsed. */
export function unreadable(message: string): Drawn {
  return { html: markup`<b><i>Can't parse message:</i></b> ${drawRaw(message)}` };
}
