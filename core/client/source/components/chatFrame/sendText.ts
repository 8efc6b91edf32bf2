import { CMD } from "../../../modules/cmd/cmd.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import type { OvEmojiList } from "../../../modules/ovtools/ovRenderer/ovEmojiList.ts";
import { ovConst } from "../../service/ovConst.ts";
import { ownUin, partnerOf } from "../../service/ovMessageRender/items.ts";
import { authorOf } from "../../service/ovMessageRender/nodes.ts";
import { type Body, bodyOf, heldMessage, replyTo, writtenText } from "./messageBodies.ts";
import type { Conversation, OpenDialog } from "./openDialog.ts";
import { type Manner, SentTexts } from "./sentTexts.ts";

export interface Sender {
  /** Sends what was written to the open dialog; false when it can't be sent now. */
  sendText(text: string, manner?: Manner): boolean;
  /** Sends a message that is ready, such as that of a file. */
  sendBody(dialog: Pick<OpenDialog, "isConference" | "number">, body: Body): void;
  readonly sent: SentTexts;
}

export function sender(conversation: Conversation, emojiList: Pick<OvEmojiList, "trackEmojisInText">): Sender {
  const { root } = conversation;
  const sent = new SentTexts();

  function sendBody({ isConference, number }: Pick<OpenDialog, "isConference" | "number">, body: Body): void {
    const place = isConference ? { UIN: ownUin(), UID: number } : { UIN: number };
    const command = isConference ? CMD.cs_put_msg2txt_channel : CMD.cs_private_msg;
    root.SendCMDToServer([command, ovConst.SessionID, JSON.stringify({ ...place, ...body })]);
  }

  function change({ isConference, number }: OpenDialog, ID: number, Msg: string): void {
    const place = isConference ? { UID: number } : { UIN: number };
    const command = isConference ? CMD.cs_try_to_change_conf_message : CMD.cs_try_to_change_private_message;
    root.SendCMDToServer([command, ovConst.SessionID, JSON.stringify({ ...place, ID, Msg })]);
  }

  function sendText(written: string, { reply, edit }: Manner = {}): boolean {
    const { dialog } = conversation;
    const text = written.trim();
    if (!dialog || !ovConst.LoggedIn) return false;
    if (!text) return true;
    const answered = reply ? heldMessage(root, dialog, reply) : undefined;
    if (edit) change(dialog, edit, text.replace(/\r?\n/g, "\r\n"));
    else sendBody(dialog, answered ? replyTo(answered, text, dialog) : bodyOf(text));
    const manner = { ...(reply && { reply }), ...(edit && { edit }) };
    emojiList.trackEmojisInText(text);
    if (Number(ovConst.ClientSettings.SoundsSndChatRet)) root.$broadcast("playSound", ["EnterBtn"]);
    sent.add(dialog.id, { text, session: ovConst.SessionID, ...manner });
    return true;
  }

  root.$on("addChatMessage", (_event, [message]) => {
    if (message.History || message.Mod === CMD.msgMods.DELETED || authorOf(message) !== ownUin()) return;
    sent.confirm(dialogOf(root, message), writtenText(message));
  });

  return { sendText, sendBody, sent };
}

function dialogOf(root: Conversation["root"], message: ChatMessageRecord): string {
  return message.UID === undefined ? root.createUIN(partnerOf(message)) : root.createUID(message.UID);
}
