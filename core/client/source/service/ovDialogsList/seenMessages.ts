import type { Numeric } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { readTextModify } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";

/** The messages of each dialog as they came, for whoever answers to one. Texts take less memory than records. */
export class SeenMessages {
  readonly #dialogs = new Map<number, Map<number, string>>();

  /** An edit changes the message that it names: an answer quotes what stands there now. */
  keep(dialog: number, message: ChatMessageRecord): void {
    const messages = this.#dialogs.get(dialog) ?? new Map<number, string>();
    this.#dialogs.set(dialog, messages);
    messages.set(message.Idx, JSON.stringify(message));
    const edit = message.MsgType === CMD.msgType.TEXT_MODIFY ? readTextModify(message.Msg) : null;
    const edited = edit && this.get(dialog, edit.Idx);
    const Mod = CMD.msgMods.MODIFIED;
    if (edited) messages.set(edit.Idx, JSON.stringify({ ...edited, Msg: edit.MsgNew, Mod }));
  }

  get(dialog: Numeric, index: Numeric): ChatMessageRecord | null {
    return JSON.parse(this.#dialogs.get(Number(dialog))?.get(Number(index)) ?? "null");
  }
}
