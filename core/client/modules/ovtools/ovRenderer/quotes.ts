/** Messages inside messages: what a reply answers to, and what was forwarded. */

import { fillMarkup, type Markup, markup } from "../../../source/ui/markup.ts";
import { CMD } from "../../cmd/cmd.ts";
import { ovService } from "../ovService/ovServices.ts";
import { bundleSummary, picture } from "./attachments.ts";
import { nameInText } from "./authors.ts";
import { drawCall } from "./calls.ts";
import { type DrawContext, type Drawer, type Drawn, numberedText, unreadable } from "./drawing.ts";
import { drawLinkMessage } from "./links.ts";
import { type ReplyBody, readBundle, readFileBody, readReply, readYouTubeLink } from "./messageBodies.ts";
import type { ChatMessageRecord, MessageType } from "./messageRecord.ts";
import { drawEmoji, drawText, lines, plainText } from "./textMarkup.ts";
import { videoPreview } from "./videoLink.ts";

/** Draws a message of any type. */
type DrawMessage = (message: ChatMessageRecord, context: DrawContext) => Drawn;

export function replyDrawer(draw: DrawMessage): Drawer {
  return ({ Msg }, context) => {
    const body = readReply(Msg);
    if (!body?.Original) return unreadable(Msg);
    const { Original, Reply } = body;
    if (!Reply) throw new Error("A reply without an answer");
    const { UIN, Idx, dtUTC } = Original;
    const answer = drawText(Reply.Msg, context);
    const time = dtUTC && ovService.utcTime(dtUTC, false, "hh:nn");
    const author = markup`<b>${nameInText(UIN, context.getDisplayName)}</b> <time>${time}</time>`;
    const quote = markup`<div class="quoteMessage">
      <div class="quoteUserName finger" uin="${UIN}" Idx="${Idx}">${author}</div>
      <div class="ov-quoted">${quoted(Original, context, draw)}</div></div>`;
    return { html: markup`${quote}${answer}`, notifyText: answer };
  };
}

type Original = NonNullable<ReplyBody["Original"]>;

const thumbnail = { x: 160, y: 100, xy: "200x200" };

/** A message as others quote it. What can't be shown small is named, and of a text the beginning is enough. */
function quoted(original: Original, context: DrawContext, draw: DrawMessage): Markup {
  const { MsgType, Msg, UIN } = original;
  const types = CMD.msgType;
  switch (MsgType) {
    case types.FILE_NEW:
      return markup`${ovService.extractFileName(readFileBody(Msg)?.FileName || Msg)}`;
    case types.IMAGE_NEW: {
      const file = readFileBody(Msg);
      return file?.Hash ? picture(file, { ...context, uin: UIN }, thumbnail) : numberedText(570);
    }
    case types.YOUTUBE_LINK: {
      const video = readYouTubeLink(Msg);
      return video?.Link ? videoPreview(video, context.msgIdx) : numberedText(570);
    }
    case types.ANY_LINK:
    case types.LAN_LINK:
      return drawLinkMessage(asMessage(original), context).html;
    case types.REPLY: {
      const answer = readReply(Msg)?.Reply;
      return answer ? beginningOf(drawText(answer.Msg, context)) : numberedText(570);
    }
    case types.BUNDLE_FILES: {
      const bundle = readBundle(Msg);
      return bundle?.Files ? bundleSummary(bundle) : numberedText(570);
    }
    case types.MEDIA_CALL:
      return drawCall(asMessage(original), { ...context, nick: context.getDisplayName(UIN) }).html;
    default: {
      const { html, notifyText, isBlock } = draw(asMessage(original), context);
      const isNamed = isBlock && notifyText && MsgType !== types.SOURCE_CODE;
      return beginningOf(isNamed ? notifyText : html);
    }
  }
}

/** More than a quote has room for. */
const beginning = /^.{0,600}/su;

function beginningOf(said: Markup | string): Markup {
  const text = beginning.exec(plainText(said))?.[0] ?? "";
  return drawEmoji(lines(text.replaceAll("\n", "\r\n")));
}

function asMessage({ MsgType, Msg, Idx }: Original): ChatMessageRecord {
  return { MsgType: MsgType as MessageType, Msg, Idx, dt: "" };
}

/** Draws the forwarded message by its own type. */
export function forwardDrawer(draw: DrawMessage): Drawer {
  return ({ Msg }, context) => {
    const container = ovService.parseForwardContainer(Msg);
    if (!container) return { html: markup`${ovService.Lang(992)}` };
    const { AuthorUIN, SourcePlace, SourceID, Original } = container;
    const message = { ...asMessage({ ...Original, UIN: AuthorUIN } as Original), dtUTC: Original.dtUTC };
    const drawn = draw(message, { ...context, uin: AuthorUIN, nick: context.getDisplayName(AuthorUIN) });
    const [from, to] = [nameInText(AuthorUIN, context.getDisplayName), source()].map(
      (name) => markup`<span class="fwdChip">${name}</span>`,
    );
    const title = fillMarkup(ovService.Lang(985), markup`${from} <span class="fwdArrow">&rarr;</span> ${to}`);
    const confType = Number.parseInt(String(container.SourceConfType), 10) || 0;
    const badge = markup`<div class="fwdBadge finger" srcplace="${SourcePlace}" srcid="${SourceID}"
      srcconftype="${confType}" idx="${Original.Idx}">${ovService.insertIco("fa-share")} ${title}</div>`;
    return { ...drawn, html: markup`${badge}${drawn.html}` };

    /** The conference, or the other one of the two who talked. */
    function source(): Markup | string {
      if (SourcePlace === 2) return container?.SourceName ?? "";
      const partner = [Number(Original.UINTo), SourceID, context.uin].find((uin) => uin && uin !== AuthorUIN);
      return nameInText(partner ?? AuthorUIN, context.getDisplayName);
    }
  };
}
