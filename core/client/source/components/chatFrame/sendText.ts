import { CMD } from "../../../modules/cmd/cmd.ts";
import { authorOf, type ChatMessageRecord, partnerOf } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import type { OvEmojiList } from "../../../modules/ovtools/ovRenderer/ovEmojiList.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { bodyOf, replyTo, withReturns, writtenText } from "../../service/outbox/bodies.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { Conversation, OpenDialog } from "./openDialog.ts";
import { type Manner, SentTexts } from "./sentTexts.ts";

interface Sender {
  /** Sends what was written to the open dialog; false when it can't be sent now. */
  sendText(text: string, manner?: Manner): boolean;
  readonly sent: SentTexts;
}

export function sender(conversation: Conversation, emojiList: Pick<OvEmojiList, "trackEmojisInText">): Sender {
  const { root } = conversation;
  const sent = new SentTexts();

  function change({ isConference, number }: OpenDialog, ID: number, Msg: string): void {
    const place = isConference ? { UID: number } : { UIN: number };
    const command = isConference ? CMD.cs_try_to_change_conf_message : CMD.cs_try_to_change_private_message;
    root.SendCMDToServer([command, ovConst.SessionID, JSON.stringify({ ...place, ID, Msg })]);
  }

  function sendText(written: string, manner: Manner = {}): boolean {
    const { dialog } = conversation;
    const { reply, edit } = manner;
    const text = written.trim();
    if (!dialog || !ovConst.LoggedIn) return false;
    if (!text) return true;
    const answered = reply ? heldMessage(root, dialog, reply) : undefined;
    if (edit) change(dialog, edit, withReturns(text));
    else root.sendMessage(dialog.id, answered ? replyTo(answered, text) : bodyOf(text));
    emojiList.trackEmojisInText(text);
    if (Number(ovConst.ClientSettings.SoundsSndChatRet)) root.$broadcast("playSound", ["EnterBtn"]);
    sent.add(dialog.id, { text, session: ovConst.SessionID, ...manner });
    return true;
  }

  root.$on("addChatMessage", (_event, [message]) => {
    if (message.History || message.Mod === CMD.msgMods.DELETED || !ovService.IM(authorOf(message))) return;
    sent.confirm(dialogOf(root, message), writtenText(message));
  });

  return { sendText, sent };
}

/** The message as the dialog has it; nothing when it is gone. */
function heldMessage(root: Conversation["root"], dialog: OpenDialog, index: number): ChatMessageRecord | undefined {
  const question = dialog.isConference ? "getConfHistoryMsg" : "getPrivatHistoryMsg";
  return root.$broadcast(question, [dialog.number, index]) ?? undefined;
}

function dialogOf(root: Conversation["root"], message: ChatMessageRecord): string {
  return message.UID === undefined ? root.createUIN(partnerOf(message)) : root.createUID(message.UID);
}
