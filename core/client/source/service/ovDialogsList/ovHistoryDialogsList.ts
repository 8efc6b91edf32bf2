import { within } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import type { HistoryDialog } from "./records.ts";

/** If the storage doesn't answer by then, the next write starts anyway. */
const saveTimeoutMs = 15_000;

/**
 * Everyone the user has had a private dialog with, and the time of the last message. Closing a dialog doesn't remove
 * the entry.
 */
export class OVHistoryDialogsList {
  readonly #root: RootScope;
  #dialogs = new Map<string, HistoryDialog>();
  /** Entries that are not stored yet. */
  #changed = new Map<string, HistoryDialog>();
  #isSaving = false;

  constructor(root: RootScope) {
    this.#root = root;
  }

  async load(): Promise<void> {
    const stored = ovService.StringToObj(await this.#root.Storage.historyDialogs.load());
    if (!ovService.isObject(stored) || ovService.isObjectEmpty(stored)) return;
    // Entries that were added while the list was loading are newer.
    this.#dialogs = new Map([...Object.entries(stored as Record<string, HistoryDialog>), ...this.#dialogs]);
    this.#root.$broadcast("dListFillHistory", [this.getHistoryList()]);
  }

  /** `time` is local. */
  addOrUpdateUser({ UIN, DisplayName }: { UIN: number; DisplayName: string }, time: string): void {
    const key = String(UIN);
    const dialog = { DisplayName, UIN, ...this.#dialogs.get(key), dtLastMessage: time };
    this.#dialogs.set(key, dialog);
    this.#changed.set(key, dialog);
    void this.#save();
  }

  async removeUser(uin: number): Promise<void> {
    const key = String(uin);
    this.#changed.delete(key);
    if (!this.#dialogs.delete(key)) console.error(`History list has't UIN: ${uin}`);
    this.#root.$broadcast("dListHistoryRemoveUser", [uin]);
    // `save` merges with the stored list, so removing a user takes a complete rewrite.
    const { historyDialogs } = this.#root.Storage;
    await Promise.all([historyDialogs.remove(), historyDialogs.save(this.getHistoryList())]);
  }

  getHistoryList(): Record<string, HistoryDialog> {
    return Object.fromEntries([...this.#dialogs].map(([uin, dialog]) => [uin, { ...dialog }]));
  }

  /** Writes one batch at a time. Changes made in the meantime form the next one. */
  async #save(): Promise<void> {
    if (this.#isSaving) return;
    this.#isSaving = true;
    while (this.#changed.size) {
      const entries = this.#changed;
      this.#changed = new Map();
      await within(saveTimeoutMs, this.#root.Storage.historyDialogs.save(Object.fromEntries(entries)));
      for (const key of entries.keys()) {
        // The user may have removed the entry in the meantime.
        const dialog = this.#dialogs.get(key);
        if (dialog) this.#root.$broadcast("dListAddOrModifyUser", [{ ...dialog }]);
      }
    }
    this.#isSaving = false;
  }
}
