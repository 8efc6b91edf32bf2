/** Edits, deletions and reactions: messages that change an earlier one. */

import { CMD } from "../../../modules/cmd/cmd.ts";
import type { DrawContext } from "../../../modules/ovtools/ovRenderer/drawing.ts";
import { readDeletion, readReaction, readTextModify } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import {
  authorOf,
  type ChatMessageRecord,
  type MessageType,
} from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { drawMessage } from "../../../modules/ovtools/ovRenderer/ovMessageParser.ts";
import { drawReactions, type ReactionContext } from "../../../modules/ovtools/ovRenderer/reactions.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { toCrlf } from "../outbox/outgoingBody.ts";
import type { MessageFrame } from "../ovFramesList.ts";
import { editedSign, nodeId } from "./nodes.ts";

function findNode(frame: MessageFrame, message: ChatMessageRecord, index: number): HTMLElement | null {
  return frame.container.querySelector(`[id="${nodeId(message, index)}"]`);
}

/** Replaces the text of the edited message. Returns its element, or undefined if it isn't in the frame. */
export function editMessage(
  frame: MessageFrame,
  message: ChatMessageRecord,
  getDisplayName: DrawContext["getDisplayName"],
): HTMLElement | undefined {
  const edit = readTextModify(message.Msg);
  const index = edit && targetOf(edit, message);
  const node = index ? findNode(frame, message, index) : null;
  if (!edit || !index || !node) return undefined;
  redrawText(node, { ...message, MsgType: CMD.msgType.TEXT, Msg: edit.MsgNew, Idx: index }, getDisplayName);
  const status = node.querySelector(".statusItem");
  if (status) status.innerHTML = editedSign().text;
  return node;
}

/** Replaces the text in the element with that of the message. */
export function redrawText(
  node: Element,
  message: ChatMessageRecord,
  getDisplayName: DrawContext["getDisplayName"],
): void {
  const uin = authorOf(message);
  const drawn = drawMessage(message, { msgIdx: message.Idx, uin, nick: getDisplayName(uin), getDisplayName });
  const text = node.querySelector(".messageText");
  if (text) text.innerHTML = drawn.html.text;
}

/** Called when the user clicks "more": draws the next part of a long text. */
export function drawMore(button: Element, getDisplayName: DrawContext["getDisplayName"]): void {
  const rest = button.nextElementSibling;
  const uin = Number(button.closest(".msgWrap")?.getAttribute("uin"));
  const MsgType = Number(rest?.getAttribute("type")) as MessageType;
  const Msg = toCrlf(rest?.textContent ?? "");
  rest?.remove();
  const context = { msgIdx: 0, uin, nick: getDisplayName(uin), getDisplayName };
  button.outerHTML = drawMessage({ MsgType, Msg, Idx: 0, dt: "" }, context).html.text;
}

/** Returns the index of the deleted message, and its element if it is drawn. */
export function deletedMessage(
  frame: MessageFrame,
  message: ChatMessageRecord,
): { index: number; node: HTMLElement | null } | undefined {
  const deletion = readDeletion(message.Msg);
  const index = deletion && targetOf(deletion, message);
  return index ? { index, node: findNode(frame, message, index) } : undefined;
}

/** Draws the reactions, or calls `redraw` after the pointer has left if the list to choose one from is open. */
export function changeReactions(
  frame: MessageFrame,
  message: ChatMessageRecord,
  context: ReactionContext,
  redraw: () => void,
): void {
  const change = readReaction(message.Msg);
  const place = change && findNode(frame, message, change.Idx)?.querySelector<HTMLElement>(".emjPlace");
  if (!place) return;
  const isOpen = place.querySelector(".emjAllSmiles")?.checkVisibility({ visibilityProperty: true });
  if (isOpen && !ovService.IM(authorOf(message))) place.onpointerleave = redraw;
  else place.outerHTML = drawReactions(change.Reactions, context).text;
}

/**
 * Returns the index of the changed message, if the change applies here: type 0 is for everybody, type 1 only for its
 * author.
 */
function targetOf({ Idx, Type }: { Idx: number; Type: number }, message: ChatMessageRecord): number | undefined {
  return Type === 0 || (Type === 1 && ovService.IM(authorOf(message))) ? Idx : undefined;
}
