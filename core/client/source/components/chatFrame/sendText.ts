import type { OvEmojiList } from "../../../modules/ovtools/ovRenderer/ovEmojiList.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";
import { type Body, bodyOf, plainBody, replyTo } from "../../service/outbox/bodies.ts";
import type { Outbox } from "../../service/outbox/outbox.ts";
import type { Manner } from "../../service/outbox/sentMessages.ts";
import { heldMessage } from "../../service/outbox/serverCopy.ts";
import type { Conversation } from "./openDialog.ts";

/** Sends what was written to the open dialog; false when it can't be sent now. */
type SendText = (text: string, manner: Manner) => boolean;

export function sender(
  conversation: Conversation,
  outbox: Outbox,
  emojiList: Pick<OvEmojiList, "trackEmojisInText">,
): SendText {
  const { root } = conversation;

  function bodyFor(dialog: OpenDialog, text: string, { reply, edit }: Manner): Body {
    if (edit) return plainBody(text);
    const answered = reply ? heldMessage(root, dialog.id, reply) : undefined;
    return answered ? replyTo(answered, text) : bodyOf(text);
  }

  return (text, manner) => {
    const { dialog } = conversation;
    if (!dialog || !outbox.sendText(dialog.id, text, bodyFor(dialog, text, manner), manner)) return false;
    emojiList.trackEmojisInText(text);
    root.$broadcast("playSound", ["EnterBtn"]);
    return true;
  };
}
