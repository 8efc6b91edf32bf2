import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovComponents } from "../../../modules/ovtools/other/ovComponents.ts";
import { drawFormattedText } from "../../../modules/ovtools/ovRenderer/formattedText.ts";
import type { MessageType } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { aboutType } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { drawText, plainText } from "../../../modules/ovtools/ovRenderer/textMarkup.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import type { Markup } from "../../ui/markup.ts";
import { type Content, icon } from "../../ui/pieces.ts";
import { text } from "../../ui/texts.ts";

/** The line below a dialog's name: the beginning of its newest message, or what kind of message that is. */
export function previewText(type: MessageType | -1, cut: string): Content {
  const { preview, previewIcon } = aboutType(type);
  if (preview === "text" || preview === "styled text") {
    // Only people write texts; the body of another kind says nothing to them.
    const isBody = type === CMD.msgType.TEXT ? /^\s*\{\s*"type"\s*:/ : /^\s*\{\s*"/;
    return (!isBody.test(cut) && plainText(drawn(cut, preview === "styled text"))) || "...";
  }
  const words = typeof preview === "number" ? ovService.Lang(preview) : text(preview);
  return previewIcon ? html`${icon(previewIcon)} ${words}` : words;
}

/** The text as the conversation has it, with names and styles in place of their signs. Its last sign may be cut off. */
function drawn(cut: string, isStyled: boolean): Markup {
  if (isStyled) return drawFormattedText(cut.replace(/\[[^\]]*$/, "")).html;
  return drawText(cut, ovComponents.root);
}
