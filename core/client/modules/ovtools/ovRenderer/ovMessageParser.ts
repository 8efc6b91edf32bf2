/** Draws the body of a message of any type. */

import { ovConst } from "../../../source/service/ovConst.ts";
import { markup, trusted } from "../../../source/ui/markup.ts";
import { CMD } from "../../cmd/cmd.ts";
import { ovService } from "../ovService/ovServices.ts";
import { drawBundle, drawFile, drawFilm, drawPicture, drawSound } from "./attachments.ts";
import { drawCall } from "./calls.ts";
import { drawBarcode } from "./codes.ts";
import { type DrawContext, type Drawer, type DrawMessage, type Drawn, markupText } from "./drawing.ts";
import { drawFormattedText } from "./formattedText.ts";
import { drawLink, drawLinkMessage } from "./links.ts";
import { drawRaw, drawTruncated } from "./longTexts.ts";
import { readMultilang, readSourceCode } from "./messageBodies.ts";
import type { MessageType } from "./messageRecord.ts";
import type { TypesOf } from "./messageTypes.ts";
import { beginningOf, drawForward, drawReply } from "./quotes.ts";
import {
  drawAction,
  drawBroadcastNotify,
  drawConfCreated,
  drawForum,
  drawGuestInvite,
  drawKanban,
  drawPersonalFolder,
  drawPublicFolder,
  drawRedirect,
} from "./serverEvents.ts";
import { drawTable } from "./table.ts";
import { drawText, paragraphs } from "./textMarkup.ts";
import { drawVideoLink } from "./videoLink.ts";

const types = CMD.msgType;

/** Never throws: a message that can't be drawn is shown as raw data. */
export const drawMessage: DrawMessage = (message, context) => {
  try {
    const draw = drawers[message.MsgType];
    return draw ? draw(message, context, drawMessage) : { html: markup`Tech message: ${drawRaw(message.Msg)}` };
  } catch (error) {
    console.warn("OvMessageParser: broken message", error, message);
    const html = markup`<pre class="brokenMessage">${drawRaw(JSON.stringify(message, null, 2))}</pre>`;
    return { html, quote: () => markupText("preview.imagePosted") };
  }
};

const drawWritten: Drawer = ({ Msg }, context) => written(Msg, context);

/** The text begins at the first paragraph mark. What comes before it is not meant for the reader. */
const drawOldText: Drawer = ({ Msg }, context) => {
  return written(paragraphs(Msg.slice(Math.max(Msg.indexOf(ovConst.ovPara), 0))), context);
};

const drawMultilang: Drawer = ({ Msg }, context) => {
  return written(readMultilang(Msg) ?? `Incorrect Multilang message: ${Msg.split("\r\n", 1)[0]}`, context);
};

function written(text: string, context: DrawContext): Drawn {
  const html = drawText(text, context);
  return {
    html: isOnlyEmoji.test(html.text) ? markup`<span class="ov-big-emoji">${html}</span>` : html,
    notifyText: html,
  };
}

/** Up to three emoji without text are shown large. */
const isOnlyEmoji = /^(?:<img [^>]*>(?:<span hidden>..<\/span>|\s|\ufe0f)*){1,3}$/;

/** Other clients write HTML entities into comments, so only "<" is escaped. */
const drawComment: Drawer = ({ Msg, Text }) => {
  const draw = (part: string) => trusted(part.replaceAll("<", "&lt;").replaceAll("\r\n", "<br>"));
  return {
    html: drawTruncated(Text ?? Msg, types.COMMENT, (part) =>
      ovService.ReplaceURLs(draw(part), { callback: drawLink }),
    ),
  };
};

const drawCode: Drawer = ({ Msg }) => {
  const code = readSourceCode(Msg)?.Msg || Msg;
  return {
    html: drawTruncated(code, types.SOURCE_CODE, (part) => markup`<pre class="code_snippet">${part}</pre>`),
    notifyText: "Code Snippet",
    isBlock: true,
    header: "own",
    quote: () => beginningOf(code),
  };
};

const drawStyled: Drawer = ({ Msg }) => {
  let isWide = false;
  const html = drawTruncated(Msg, types.FORMATTED_TEXT, (part) => {
    const drawn = drawFormattedText(part);
    isWide ||= drawn.hasAlign;
    return drawn.html;
  });
  return { html, isWide };
};

/** All types of the kind "message" need an entry. Other types have one if a notice or another message contains them. */
type Drawers = Record<TypesOf<"message">, Drawer> & Partial<Record<MessageType, Drawer>>;

const drawers: Drawers = {
  [types.OLD_SHIT]: drawOldText,
  [types.TEXT]: drawWritten,
  [types.INTEGRATION_API]: drawWritten,
  [types.MULTILANG]: drawMultilang,
  [types.FORMATTED_TEXT]: drawStyled,
  [types.SOURCE_CODE]: drawCode,
  [types.TABLE]: drawTable,
  [types.LAN_LINK]: drawLinkMessage,
  [types.ANY_LINK]: drawLinkMessage,
  [types.YOUTUBE_LINK]: drawVideoLink,
  [types.IMAGE]: drawPicture,
  [types.IMAGE_NEW]: drawPicture,
  [types.CLIPBOARD_EXCEL]: drawPicture,
  [types.EXCEL_NEW]: drawPicture,
  [types.FILE]: drawFile,
  [types.FILE_NEW]: drawFile,
  [types.BUNDLE_FILES]: drawBundle,
  [types.AUDIO]: drawSound,
  [types.VIDEO]: drawFilm,
  [types.BARCODE]: drawBarcode,
  [types.REPLY]: drawReply,
  [types.FORWARD]: drawForward,
  [types.MEDIA_CALL]: drawCall,
  [types.BROADCAST_NOTIFY]: drawBroadcastNotify,
  [types.ACTION]: drawAction,
  [types.ORVANE_GUEST]: drawGuestInvite,
  [types.FTP_PUBLIC]: drawPublicFolder,
  [types.FTP_PERSONAL]: drawPersonalFolder,

  [types.COMMENT]: drawComment,
  [types.KANBAN_NOTIFY]: drawKanban,
  [types.FORUM_NOTIFY]: drawForum,
  [types.PRIVATE_REDIRECT]: drawRedirect,
  [types.CONF_JUST_CREATED]: drawConfCreated,
};
