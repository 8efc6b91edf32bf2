import { CMD } from "../../../modules/cmd/cmd.ts";
import { readTextModify } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { isOfKind } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";

/** So many messages are kept that stand in no frame any more. */
const mostGone = 1000;

/** The messages of each dialog as they came, for whoever answers to one. Texts take less memory than records. */
export class MessageCache {
  readonly #dialogs = new Map<number, Map<number, string>>();
  /** Those that have left their frames, as "dialog-index", the longest gone first. */
  readonly #gone = new Set<string>();

  /**
   * Nobody answers to a reaction, and they can be many. An edit changes the message that it names: an answer quotes what
   * stands there now.
   */
  keep(dialog: number, message: ChatMessageRecord): void {
    const messages = this.#dialogs.get(dialog) ?? new Map<number, string>();
    this.#dialogs.set(dialog, messages);
    if (!isOfKind(message.MsgType, "change")) {
      messages.set(message.Idx, JSON.stringify(message));
      this.#gone.delete(`${dialog}-${message.Idx}`);
    }
    const edit = message.MsgType === CMD.msgType.TEXT_MODIFY ? readTextModify(message.Msg) : null;
    const edited = edit && this.get(dialog, edit.Idx);
    const Mod = CMD.msgMods.MODIFIED;
    if (edited) messages.set(edit.Idx, JSON.stringify({ ...edited, Msg: edit.MsgNew, Mod }));
  }

  /** A message that stands in no frame of its dialog: somebody has found it in the history. */
  keepFound(dialog: number, message: ChatMessageRecord): void {
    if (this.get(dialog, message.Idx)) return;
    this.keep(dialog, message);
    this.release(dialog, [message.Idx]);
  }

  /** Messages have left their frame; without indexes, all of a dialog. Somebody may be answering one of them just now. */
  release(dialog: number, indexes: Iterable<number> = this.#dialogs.get(dialog)?.keys() ?? []): void {
    for (const index of indexes) if (this.#dialogs.get(dialog)?.has(index)) this.#gone.add(`${dialog}-${index}`);
    for (const gone of this.#gone) {
      if (this.#gone.size <= mostGone) break;
      const [from = 0, index = 0] = gone.split("-").map(Number);
      this.#gone.delete(gone);
      this.#dialogs.get(from)?.delete(index);
    }
  }

  get(dialog: number, index: number): ChatMessageRecord | null {
    return JSON.parse(this.#dialogs.get(dialog)?.get(index) ?? "null");
  }
}
