import { CMD } from "../../../modules/cmd/cmd.ts";
import { readTextModify } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { isOfKind } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";

/** The number of messages kept after they were removed from the window. */
const maxRemovedMessages = 1000;

/**
 * The messages of each dialog as they were received, to be quoted in replies. Stored as JSON, which takes less memory
 * than objects.
 */
export class MessageCache {
  readonly #dialogs = new Map<number, Map<number, string>>();
  /** Messages that were removed from the window, as "dialog-index", oldest first. */
  readonly #removed = new Set<string>();

  /**
   * Reactions aren't stored: there can be many, and users can't reply to them. An edit updates the stored message, so
   * that replies quote its current text.
   */
  keep(dialog: number, message: ChatMessageRecord): void {
    const messages = this.#dialogs.get(dialog) ?? new Map<number, string>();
    this.#dialogs.set(dialog, messages);
    if (!isOfKind(message.MsgType, "change")) {
      messages.set(message.Idx, JSON.stringify(message));
      this.#removed.delete(`${dialog}-${message.Idx}`);
    }
    const edit = message.MsgType === CMD.msgType.TEXT_MODIFY ? readTextModify(message.Msg) : null;
    const edited = edit && this.get(dialog, edit.Idx);
    // An edit makes any message a plain text.
    const change = { MsgType: CMD.msgType.TEXT, Mod: CMD.msgMods.MODIFIED };
    if (edited) messages.set(edit.Idx, JSON.stringify({ ...edited, ...change, Msg: edit.MsgNew }));
  }

  /** Caches a message that is shown outside its dialog, such as a search result. */
  keepFound(dialog: number, message: ChatMessageRecord): void {
    if (this.get(dialog, message.Idx)) return;
    this.keep(dialog, message);
    this.release(dialog, [message.Idx]);
  }

  /**
   * Called when messages are removed from the window; without indexes, all of a dialog. They are kept for a while,
   * because the user may be replying to one.
   */
  release(dialog: number, indexes: Iterable<number> = this.#dialogs.get(dialog)?.keys() ?? []): void {
    for (const index of indexes) if (this.#dialogs.get(dialog)?.has(index)) this.#removed.add(`${dialog}-${index}`);
    for (const key of this.#removed) {
      if (this.#removed.size <= maxRemovedMessages) break;
      const [from = 0, index = 0] = key.split("-").map(Number);
      this.#removed.delete(key);
      this.#dialogs.get(from)?.delete(index);
    }
  }

  get(dialog: number, index: number): ChatMessageRecord | null {
    return JSON.parse(this.#dialogs.get(dialog)?.get(index) ?? "null");
  }
}
