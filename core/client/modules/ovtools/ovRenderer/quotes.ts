/** Draws messages that contain another message: replies and forwarded messages. */

import { fillMarkup, type Markup, markup } from "../../../source/ui/markup.ts";
import { text } from "../../../source/ui/texts.ts";
import { ovService } from "../ovService/ovServices.ts";
import { nameInText } from "./authors.ts";
import { type DrawContext, type Drawer, type DrawMessage, unreadable } from "./drawing.ts";
import { type ReplyBody, readReply } from "./messageBodies.ts";
import type { ChatMessageRecord, MessageType } from "./messageRecord.ts";
import { drawEmoji, drawText, lines, plainText } from "./textMarkup.ts";

type Original = NonNullable<ReplyBody["Original"]>;

export const drawReply: Drawer = ({ Msg }, context, drawInside) => {
  const body = readReply(Msg);
  if (!body?.Original) return unreadable(Msg);
  const { Original, Reply } = body;
  if (!Reply) throw new Error("A reply without an answer");
  const { UIN, Idx, dtUTC } = Original;
  const answer = drawText(Reply.Msg, context);
  const time = dtUTC && ovService.utcTime(dtUTC, false, "hh:nn");
  const author = markup`<b>${nameInText(UIN, context.getDisplayName)}</b> <time>${time}</time>`;
  const quote = markup`<div class="quoteMessage">
    <div class="quoteUserName finger" role="button" tabindex="0" uin="${UIN}" Idx="${Idx}">${author}</div>
    <div class="ov-quoted">${drawQuoted(Original, context, drawInside)}</div></div>`;
  return { html: markup`${quote}${answer}`, notifyText: answer, quote: () => beginningOf(answer) };
};

/** Draws a quoted message in a short form: the beginning of a text, or the name of what can't be drawn small. */
function drawQuoted(original: Original, context: DrawContext, drawInside: DrawMessage): Markup {
  const { UIN } = original;
  const author = { ...context, uin: UIN, nick: context.getDisplayName(UIN) };
  const { html, notifyText, isBlock, quote } = drawInside(asMessage(original), author);
  return quote?.() ?? beginningOf((isBlock && notifyText) || html);
}

/** More than fits into a quote. */
const beginning = /^.{0,600}/su;

export function beginningOf(said: Markup | string): Markup {
  const text = beginning.exec(plainText(said))?.[0] ?? "";
  return drawEmoji(lines(text.replaceAll("\n", "\r\n")));
}

function asMessage({ MsgType, Msg, Idx }: Original): ChatMessageRecord {
  return { MsgType: MsgType as MessageType, Msg, Idx, dt: "" };
}

export const drawForward: Drawer = ({ Msg }, context, drawInside) => {
  const container = ovService.parseForwardContainer(Msg);
  if (!container) return { html: markup`${text("forward.broken")}` };
  const { AuthorUIN, SourcePlace, SourceID, Original } = container;
  const message = { ...asMessage({ ...Original, UIN: AuthorUIN } as Original), dtUTC: Original.dtUTC };
  // Forwarded messages never have a header of their own, unlike some of the types that they contain.
  const { header, ...drawn } = drawInside(message, {
    ...context,
    uin: AuthorUIN,
    nick: context.getDisplayName(AuthorUIN),
  });
  const [from, to] = [nameInText(AuthorUIN, context.getDisplayName), source()].map(
    (name) => markup`<span class="fwdChip">${name}</span>`,
  );
  const title = fillMarkup(text("forward.from"), markup`${from} <span class="fwdArrow">&rarr;</span> ${to}`);
  const confType = Number.parseInt(String(container.SourceConfType), 10) || 0;
  const badge = markup`<div class="fwdBadge finger" srcplace="${SourcePlace}" srcid="${SourceID}"
      srcconftype="${confType}" idx="${Original.Idx}">${ovService.insertIco("fa-share")} ${title}</div>`;
  return { ...drawn, html: markup`${badge}${drawn.html}` };

  /** Returns the conference, or the partner in the private dialog, from which the message was forwarded. */
  function source(): Markup | string {
    if (SourcePlace === 2) return container?.SourceName ?? "";
    const partner = [Number(Original.UINTo), SourceID, context.uin].find((uin) => uin && uin !== AuthorUIN);
    return nameInText(partner ?? AuthorUIN, context.getDisplayName);
  }
};
