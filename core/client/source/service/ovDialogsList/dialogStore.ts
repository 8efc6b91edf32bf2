import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { DialogType } from "../dialogIds.ts";
import type { Timeline } from "./timeline.ts";

interface DialogEntry {
  readonly info: { IDMsgRead: number };
  readonly messages: Timeline;
}

/**
 * The private dialogs or the conferences of the user, by number, and the rules for read marks that both have in common.
 */
export abstract class DialogStore<T extends DialogEntry> {
  readonly root: RootScope;
  protected readonly dialogs = new Map<number, T>();
  readonly #type: DialogType;

  constructor(root: RootScope, type: DialogType) {
    this.root = root;
    this.#type = type;
  }

  /** The index of the newest message; 0 or less if there is none. */
  protected abstract newest(info: T["info"]): number;

  /** Sends the read mark to the server. */
  abstract sendReadMark(info: T["info"]): void;

  get(id: number | undefined): T | undefined {
    return id === undefined ? undefined : this.dialogs.get(id);
  }

  /** Sorted by number. */
  all(): T[] {
    return [...this.dialogs].sort(([a], [b]) => a - b).map(([, dialog]) => dialog);
  }

  /**
   * Whether the dialog is open, even if a page covers it. The search in its history has the same ID with an "H" in
   * front.
   */
  isCurrent(id: number): boolean {
    return this.root.GetChatTypeID().replace(/^H/, "") === `${this.#type}-${id}`;
  }

  hasMessage(id: number | undefined, index: number): boolean {
    return this.get(id)?.messages.has(index) ?? false;
  }

  getReadIdx(id: number): number {
    return this.get(id)?.info.IDMsgRead ?? -1;
  }

  /** Whether all unread messages before this one are loaded. A read mark covers them as well. */
  isCaughtUp(id: number, index: number): boolean {
    const dialog = this.get(id);
    if (!dialog) return false;
    const { info, messages } = dialog;
    return messages.showsSince(info.IDMsgRead, Math.min(this.newest(info), index - 1));
  }

  /**
   * Whether nothing is unread. Then the user's own next message counts as read, even if they have left the dialog.
   * Otherwise it doesn't, since its mark would cover the unread ones: a file may finish uploading at any time.
   */
  isAllRead(id: number): boolean {
    const info = this.get(id)?.info;
    return info !== undefined && info.IDMsgRead === this.newest(info);
  }

  /** Marks the whole dialog as read, unless unread messages are still missing. `isLoaded` skips that check. */
  readToEnd(id: number, isLoaded = false): void {
    const dialog = this.get(id);
    if (!dialog) return;
    const { info, messages } = dialog;
    const newest = this.newest(info);
    if (newest <= Math.max(info.IDMsgRead, 0)) return;
    if (!isLoaded && !messages.showsSince(info.IDMsgRead, newest)) return;
    info.IDMsgRead = newest;
    this.sendReadMark(info);
  }
}
