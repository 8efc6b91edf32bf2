import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovComponents } from "../../../modules/ovtools/other/ovComponents.ts";
import { drawFormattedText } from "../../../modules/ovtools/ovRenderer/formattedText.ts";
import type { MessageType } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { drawText, plainText } from "../../../modules/ovtools/ovRenderer/textMarkup.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import type { Markup } from "../../ui/markup.ts";
import { type Content, icon } from "../../ui/pieces.ts";
import { type TextKey, text } from "../../ui/texts.ts";

const { msgType } = CMD;

/** What stands for messages that are no text. */
const kinds = new Map<MessageType | -1, TextKey | number>([
  [msgType.LAN_LINK, 668],
  [msgType.ANY_LINK, 668],
  [msgType.CONF_LINK, 668],
  [msgType.YOUTUBE_LINK, 668],
  [msgType.FTP_PUBLIC, 668],
  [msgType.FTP_PERSONAL, 668],
  [msgType.EXCEL_NEW, 53],
  [msgType.IMAGE_NEW, 53],
  [msgType.IMAGE, 53],
  [msgType.KANBAN_NOTIFY, "preview.kanban"],
  [msgType.FORUM_NOTIFY, 678],
  [msgType.FILE_NEW, 568],
  [msgType.FILE, 568],
  [msgType.MEDIA_CALL, 675],
  [msgType.BARCODE, "preview.barcode"],
  [msgType.ADM_DELETE_MESSAGE, "preview.deleted"],
  [msgType.REPLY, "preview.reply"],
  [msgType.PRIVATE_REDIRECT, "preview.redirect"],
  [msgType.BEEP, "preview.beep"],
  [msgType.ORVANE_GUEST, "preview.guest"],
  [msgType.TEXT_MODIFY, 762],
  [msgType.REACTION, "preview.reaction"],
  [msgType.AUDIO, 766],
  [msgType.VIDEO, 22],
  [msgType.SOURCE_CODE, "preview.code"],
  [msgType.TABLE, "preview.table"],
  [msgType.FORWARD, "preview.forward"],
  [msgType.BUNDLE_FILES, 622],
  [msgType.CONF_JUST_CREATED, "preview.created"],
  [msgType.CONF_INVITED, "preview.invited"],
  [msgType.CONF_TURN_OUT, "preview.turnedOut"],
  [msgType.MEDIA_CONF_START, 675],
  [msgType.MEDIA_CONF_CLOSE, 675],
  [msgType.MEDIA_CONF_JOIN, 675],
  [msgType.MEDIA_CONF_LEAVE, 675],
]);

/** The line below a dialog's name: the beginning of its newest message, or what kind of message that is. */
export function previewText(type: MessageType | -1, cut: string): Content {
  if (type === msgType.ACTION) return html`${icon("bolt")} ${text("preview.action")}`;
  const kind = kinds.get(type);
  if (kind !== undefined) return typeof kind === "number" ? ovService.Lang(kind) : text(kind);
  // Only people write texts; the body of another kind says nothing to them.
  const isBody = type === msgType.TEXT ? /^\s*\{\s*"type"\s*:/ : /^\s*\{\s*"/;
  return (!isBody.test(cut) && plainText(drawn(type, cut))) || "...";
}

/** The text as the conversation has it, with names and styles in place of their signs. Its last sign may be cut off. */
function drawn(type: MessageType | -1, cut: string): Markup {
  if (type === msgType.FORMATTED_TEXT) return drawFormattedText(cut.replace(/\[[^\]]*$/, "")).html;
  return drawText(cut, ovComponents.root);
}
