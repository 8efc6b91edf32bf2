import { within } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import type { HistoryDialog } from "./records.ts";

/** A save without an answer must not hold up the next one. */
const patience = 15_000;

/** With whom the user has talked, and when last. The list outlives the dialogs that he closes. */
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
    // Who wrote while the list was on its way is newer than what it says.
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
    // What is saved is added to what is stored, so a user leaves only with the whole list.
    const { historyDialogs } = this.#root.Storage;
    await Promise.all([historyDialogs.remove(), historyDialogs.save(this.getHistoryList())]);
  }

  getHistoryList(): Record<string, HistoryDialog> {
    return Object.fromEntries([...this.#dialogs].map(([uin, dialog]) => [uin, { ...dialog }]));
  }

  /** One save at a time, however fast people write. */
  async #save(): Promise<void> {
    if (this.#isSaving) return;
    this.#isSaving = true;
    while (this.#changed.size) {
      const entries = this.#changed;
      this.#changed = new Map();
      await within(patience, this.#root.Storage.historyDialogs.save(Object.fromEntries(entries)));
      for (const key of entries.keys()) {
        // The user may have removed him meanwhile.
        const dialog = this.#dialogs.get(key);
        if (dialog) this.#root.$broadcast("dListAddOrModifyUser", [{ ...dialog }]);
      }
    }
    this.#isSaving = false;
  }
}
