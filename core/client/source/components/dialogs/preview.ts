import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovComponents } from "../../../modules/ovtools/other/ovComponents.ts";
import { drawFormattedText } from "../../../modules/ovtools/ovRenderer/formattedText.ts";
import type { MessageType } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { aboutType, typeName } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { drawText, plainText } from "../../../modules/ovtools/ovRenderer/textMarkup.ts";
import { type Content, icon } from "../../ui/elements.ts";
import type { Markup } from "../../ui/markup.ts";

/** The line below a dialog's name: the beginning of its newest message, or what kind of message that is. */
export function previewText(type: MessageType | -1, cut: string): Content {
  const { preview, previewIcon } = aboutType(type);
  const name = typeName(type);
  if (name) return previewIcon ? html`${icon(previewIcon)} ${name}` : name;
  // Only people write texts; the body of another kind says nothing to them.
  const isBody = type === CMD.msgType.TEXT ? /^\s*\{\s*"type"\s*:/ : /^\s*\{\s*"/;
  return (!isBody.test(cut) && plainText(drawn(cut, preview === "styled text"))) || "...";
}

/** The text as the conversation has it, with names and styles in place of their signs. Its last sign may be cut off. */
function drawn(cut: string, isStyled: boolean): Markup {
  if (isStyled) return drawFormattedText(cut.replace(/\[[^\]]*$/, "")).html;
  return drawText(cut, ovComponents.root);
}
