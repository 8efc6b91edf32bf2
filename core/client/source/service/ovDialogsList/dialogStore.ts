import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { DialogType } from "../dialogIds.ts";
import type { Timeline } from "./timeline.ts";

interface HeldDialog {
  readonly info: { IDMsgRead: number };
  readonly messages: Timeline;
}

/** The user's dialogs of one kind by number, and how far he has read them: the rules for that are those of both kinds. */
export abstract class DialogStore<T extends HeldDialog> {
  readonly root: RootScope;
  protected readonly held = new Map<number, T>();
  readonly #type: DialogType;

  constructor(root: RootScope, type: DialogType) {
    this.root = root;
    this.#type = type;
  }

  /** The number of the newest message; 0 or less without one. */
  protected abstract newest(info: T["info"]): number;

  /** Tells the server how far the dialog was read. */
  abstract tellRead(info: T["info"]): void;

  get(id: number | undefined): T | undefined {
    return id === undefined ? undefined : this.held.get(id);
  }

  /** All of them, the lowest number first. */
  all(): T[] {
    return [...this.held].sort(([a], [b]) => a - b).map(([, dialog]) => dialog);
  }

  /** It is the open dialog, also while a page lies over it. The search in its history has the same name with an "H". */
  isCurrent(id: number): boolean {
    return this.root.GetChatTypeID().replace(/^H/, "") === `${this.#type}-${id}`;
  }

  hasMessage(id: number | undefined, index: number): boolean {
    return this.get(id)?.messages.has(index) ?? false;
  }

  getReadIdx(id: number): number {
    return this.get(id)?.info.IDMsgRead ?? -1;
  }

  /** What came before the message is there to be seen, if it was not read: a mark covers that, too. */
  isCaughtUp(id: number, index: number): boolean {
    const dialog = this.get(id);
    if (!dialog) return false;
    const { info, messages } = dialog;
    return messages.showsSince(info.IDMsgRead, Math.min(this.newest(info), index - 1));
  }

  /** The user sees the dialog, and so has read all of it, once it is there. */
  readToEnd(id: number, isThere = false): void {
    const dialog = this.get(id);
    if (!dialog) return;
    const { info, messages } = dialog;
    const newest = this.newest(info);
    if (newest <= Math.max(info.IDMsgRead, 0)) return;
    if (!isThere && !messages.showsSince(info.IDMsgRead, newest)) return;
    info.IDMsgRead = newest;
    this.tellRead(info);
  }
}
