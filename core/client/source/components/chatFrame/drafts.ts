import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";

/** Not every key is worth a write. */
const saveDelay = 300;

/** What was written in each dialog and not sent. It outlives the page. */
export class Drafts {
  readonly #root: RootScope;
  readonly #texts = new Map<string, string>();
  readonly #unsaved = new Map<string, ReturnType<typeof setTimeout>>();

  constructor(root: RootScope) {
    this.#root = root;
  }

  keep(dialogId: string, text: string): void {
    // Nothing was written as long as the draft is not even loaded.
    if ((this.#texts.get(dialogId) ?? "") === text) return;
    this.#texts.set(dialogId, text);
    clearTimeout(this.#unsaved.get(dialogId));
    this.#unsaved.set(
      dialogId,
      setTimeout(() => this.#save(dialogId), saveDelay),
    );
  }

  /** Calls back at once with a draft that is known, or once it is loaded. */
  find(dialogId: string, found: (text: string) => void): void {
    const known = this.#texts.get(dialogId);
    if (known !== undefined) {
      found(known);
      return;
    }
    void this.#root.Storage.COMMON.load("", "", nameOf(dialogId)).then((stored) => {
      // Something may have been written meanwhile.
      if (!this.#texts.has(dialogId)) this.#texts.set(dialogId, typeof stored === "string" ? stored : "");
      found(this.#texts.get(dialogId) ?? "");
    });
  }

  /** The page is about to go. */
  saveAll(): void {
    for (const [dialogId, timer] of this.#unsaved) {
      clearTimeout(timer);
      this.#save(dialogId);
    }
  }

  #save(dialogId: string): void {
    this.#unsaved.delete(dialogId);
    void this.#root.Storage.COMMON.save("", "", nameOf(dialogId), this.#texts.get(dialogId));
  }
}

/** The storage keeps the servers apart by itself. */
function nameOf(dialogId: string): string {
  return `_templ_${dialogId}-`;
}
