/** What the drawers of the message types share. They make markup only and touch no page. */

import { fillMarkup, type Markup, type MarkupValue, markup } from "../../../source/ui/markup.ts";
import type { CommonTextNumber } from "../ovService/base/texts.ts";
import { ovService } from "../ovService/ovServices.ts";
import { drawRaw } from "./longTexts.ts";
import type { ChatMessageRecord } from "./messageRecord.ts";

/** A drawn body. */
export interface Drawn {
  html: Markup;
  /** What a notification says; markup is read out as text. Nothing for messages that only their author's name announces. */
  notifyText?: Markup | string;
  /** It is no running text: nothing can stand beside its last line. */
  isBlock?: boolean;
  /** It takes the whole width, whatever it holds. */
  isWide?: boolean;
  /** Messages of one author join under one header. This one has its own, or none at all. */
  header?: "own" | "none";
  /** How an answer shows it; without this, by the beginning of what it says. */
  quote?: () => Markup;
}

export interface DrawContext {
  /** The message that is drawn: names of its parts carry the number, also inside a forwarded message. */
  msgIdx: number;
  /** Its author. */
  uin: number;
  nick: string;
  getDisplayName(uin: number): string;
}

/** The last argument draws a message inside this one, whatever its type. */
export type Drawer = (message: ChatMessageRecord, context: DrawContext, drawInside: DrawMessage) => Drawn;
export type DrawMessage = (message: ChatMessageRecord, context: DrawContext) => Drawn;

/** A numbered text with its places filled. The text may carry markup, the values don't unless they are some. */
export function numberedText(id: CommonTextNumber, ...values: MarkupValue[]): Markup {
  return fillMarkup(ovService.Lang({ id, from: "common" }), ...values);
}

/** A body in a form that nobody knows: the reader sees at least what was sent. */
export function unreadable(message: string): Drawn {
  return { html: markup`<b><i>Can't parse message:</i></b> ${drawRaw(message)}` };
}
