import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovComponents } from "../../../modules/ovtools/other/ovComponents.ts";
import { drawFormattedText } from "../../../modules/ovtools/ovRenderer/formattedText.ts";
import type { MessageType } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { aboutType, typeName } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { drawText, plainText } from "../../../modules/ovtools/ovRenderer/textMarkup.ts";
import { type Content, icon } from "../../ui/elements.ts";
import { cutText, type Markup } from "../../ui/markup.ts";

/** Returns the line below the name of a dialog: the beginning of its newest message, or its type. */
export function previewText(type: MessageType | -1, cut: string): Content {
  const { preview, previewIcon } = aboutType(type);
  const name = typeName(type);
  if (name) return previewIcon ? html`${icon(previewIcon)} ${name}` : name;
  // JSON isn't shown. Since people may type something similar, the check is stricter for text messages.
  const isBody = type === CMD.msgType.TEXT ? /^\s*\{\s*"type"\s*:/ : /^\s*\{\s*"/;
  return (!isBody.test(cut) && plainText(drawn(cut, preview === "styled text"))) || "...";
}

/** Renders the text as the conversation does. The server may have cut the last tag or emoji in half. */
function drawn(cut: string, isStyled: boolean): Markup {
  const text = cutText(cut, cut.length);
  if (isStyled) return drawFormattedText(text.replace(/\[[^\]]*$/, "")).html;
  return drawText(text, ovComponents.root);
}
