/**
 * The element of a message: its text, time and delivery mark, with the classes and attributes by which other units find
 * it.
 */
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { Drawn } from "../../../modules/ovtools/ovRenderer/drawing.ts";
import { authorOf, type ChatMessageRecord, partnerOf } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { can } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { drawReactions, type ReactionContext } from "../../../modules/ovtools/ovRenderer/reactions.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { type Markup, markup } from "../../ui/markup.ts";
import { text } from "../../ui/texts.ts";
import type { OwnMarks } from "../ovDialogsList/records.ts";
import { dateAndTime, drawTime, type Item, timeFields } from "./items.ts";

export interface Surroundings extends ReactionContext {
  /** Returns how far the partner of a private dialog has received and read the user's messages. */
  marksOf(partner: number): OwnMarks | undefined;
  /** Whether the dialog is in view, so that none of its messages is unread. */
  isRead: boolean;
}

/** "priv-12-5" or "conf-3-5". */
export function nodeId(message: Pick<ChatMessageRecord, "UID" | "UINFrom" | "UINTo" | "UIN">, index: number): string {
  return message.UID === undefined ? `priv-${partnerOf(message)}-${index}` : `conf-${message.UID}-${index}`;
}

export function messageItem(message: ChatMessageRecord, drawn: Drawn, around: Surroundings): Item {
  const { MsgType, Idx, Nick, UID, History } = message;
  const uin = authorOf(message);
  const isOwn = ovService.IM(uin);
  const { header: ownHeader } = drawn;
  const moment = dateAndTime(message);
  const classes = `${isOwn ? "messageMy" : "messageUser"} _messagesFontSize${ownHeader === "none" ? " msgTech" : ""}`;
  return {
    post: {
      uin,
      name: Nick || around.getDisplayName(uin),
      ...moment,
      joins: ownHeader === undefined,
      noHeader: ownHeader === "none",
      badge: !isOwn && !History && !around.isRead && String(UID ?? partnerOf(message)),
    },
    draw: (header) => {
      const group = header ? "msgGroupHead" : "msgGroupBody";
      // The message menu reads these attributes off its button, plugins off the element around the text.
      const about = markup`Idx="${Idx}" uin="${uin}" type="${MsgType}" time="${timeFields(message).join()}"`;
      const menu = markup`class="msgMenu fa fa-ellipsis-h" tabindex="-1" aria-label="${text("message.menu")}"`;
      const body = markup`<span class="messageText${drawn.isWide && " width100"}">${drawn.html}</span>`;
      const end = markup`<span class="ov-message-end">${drawTime(moment)}${drawStatus(message, around)}</span>`;
      const reactions = can(MsgType, "react") && drawReactions(message.Reactions, around);
      // No whitespace between the elements: it would add a text node to every message.
      return markup`<div id="${nodeId(message, Idx)}" class="${classes} ${group}" Idx="${Idx}" uin="${uin}">${header}<div
        id="hsMsg-${Idx}" class="msgWrap${drawn.isBlock && " ov-block"}" ${about}>${body}${end}<button type="button"
        ${menu} ${about}></button>${reactions}</div></div>`;
    },
  };
}

/** The delivery mark of the user's own message, and the sign of an edited one. */
function drawStatus(message: ChatMessageRecord, around: Surroundings): Markup {
  const uin = authorOf(message);
  const isMarked = message.UID === undefined && ovService.IM(uin);
  const mark = isMarked && deliveryMark(message.Idx, around.marksOf(partnerOf(message)));
  const edited = message.Mod === CMD.msgMods.MODIFIED && editedSign();
  return markup`<span id="${message.Idx}-st-${uin}" class="${mark && `${mark} `}statusItem">${edited}</span>`;
}

function deliveryMark(index: number, marks: OwnMarks | undefined): string {
  if (!marks) return "messageSend";
  if (marks.IDMyMsgRead >= index) return "messageRead";
  return marks.IDMyMsgGot >= index ? "messageGot" : "messageSend";
}

/** Updates the delivery marks. They only move forward, even if the notifications arrive out of order. */
export function moveMarks(container: Element, marks: OwnMarks): void {
  for (const sign of container.querySelectorAll(".statusItem:is(.messageSend, .messageGot)")) {
    const mark = deliveryMark(Number.parseInt(sign.id, 10), marks);
    if (mark !== "messageSend") sign.className = `${mark} statusItem`;
  }
}

export function editedSign(): Markup {
  return ovService.insertIco("fa-pencil", "", { title: text("message.edited") });
}
