/** Converts the text of a message to markup: line breaks, inline components of old clients, links and emoji. */
import { ovConst } from "../../../source/service/ovConst.ts";
import { escapeMarkup, Markup, markup, trusted } from "../../../source/ui/markup.ts";
import { CMD } from "../../cmd/cmd.ts";
import { ovService } from "../ovService/ovServices.ts";
import type { DrawContext } from "./drawing.ts";
import { drawLink } from "./links.ts";
import { drawTruncated } from "./longTexts.ts";
import { hasPicture } from "./ovEmojiList.ts";

export function drawText(text: string, context: Pick<DrawContext, "getDisplayName">): Markup {
  return drawTruncated(text, CMD.msgType.TEXT, (part) => drawPart(part, context));
}

function drawPart(text: string, { getDisplayName }: Pick<DrawContext, "getDisplayName">): Markup {
  let html = lines(text);
  if (text.includes(ovConst.terminator2)) html = ovService.replaceOvComponents(html, getDisplayName);
  html = drawEmoji(ovService.ReplaceURLs(html, { callback: drawLink }));
  const classes = [rightToLeft.test(text) && "ov-bidi", indented.test(text) && "ov-indented"].filter(Boolean);
  return classes.length ? markup`<div class="${classes.join(" ")}">${html}</div>` : html;
}

/** Hebrew, Arabic and related scripts. */
const rightToLeft = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;

/** Pasted code and hand-made columns need their spaces preserved. */
const indented = /^[ \t]|[ \t]{2}|\t/m;

/** For notices and quotes: without emoji and inline components. */
export function drawPlainText(text: string): Markup {
  return drawTruncated(text, CMD.msgType.TEXT, (part) => ovService.ReplaceURLs(lines(part), { callback: drawLink }));
}

export function lines(text: string): Markup {
  return trusted(escapeMarkup(text).replaceAll("\r\n", "<br>"));
}

/** Converts a text of old clients, which has a mark before each paragraph. */
export function paragraphs(text: string): string {
  const pieces = text.replaceAll("\u000b", "").split(ovConst.ovPara);
  if (!pieces[0]?.trim()) pieces.shift();
  return pieces.join("\r\n");
}

// Also matches tags, so that nothing inside them is replaced. All emoji with an image are in these ranges.
const emojiOrTag = /<[^>]*>|([©®\u203c-\u3299]|[\ud83c-\ud83e][\udc00-\udfff])(\ud83c[\udffb-\udfff])?/g;
const emojiRange = /[©®\u203c-\u3299\ud83c-\ud83e]/;

/** More images would block the window. Further emoji remain characters. */
const maxImages = 500;

/** Replaces emoji with images, one for each character. */
export function drawEmoji(html: Markup): Markup {
  // The setting switches the images off.
  if (Number(ovConst.ClientSettings.SysEventsEnableEmotions) || !emojiRange.test(html.text)) return html;
  let left = maxImages;
  const draw = (found: string, emoji?: string, tone?: string) => {
    const code = emoji?.codePointAt(0);
    if (!code || !hasPicture(code) || left-- <= 0) return found;
    // The images have no skin tones. The tone is kept in a hidden element, so that copying gets the original text.
    return `${ovService.insertSmileyImg(code).text}${tone ? `<span hidden>${tone}</span>` : ""}`;
  };
  return new Markup(html.text.replace(emojiOrTag, draw));
}

/** Converts markup to plain text. */
export function plainText(html: Markup | string): string {
  if (typeof html === "string") return html;
  return html.text
    .replace(/<details\b.*?<\/details>/gs, "")
    .replace(/<br\s*\/?>|<\/(?:div|p|tr)>/g, "\n")
    .replace(/<\/td>(?=<td)/g, "\t")
    .replace(/<(?:img|svg)\b[^>]*\b(?:alt|aria-label)="([^"]*)"[^>]*>/g, "$1")
    .replace(/<[^>]*>/g, "")
    .replace(/&(lt|gt|quot|#39|nbsp|amp);/g, (_, name: string) => characters[name] as string)
    .trim();
}

const characters: Record<string, string> = { lt: "<", gt: ">", quot: '"', "#39": "'", nbsp: "\u00a0", amp: "&" };
