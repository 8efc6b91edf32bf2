import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";

/** Not every key is worth a write. */
const saveDelay = 300;

/** The text that a page's user has written and not sent yet. It outlives the page, and the program. */
export class KeptText {
  text = "";
  readonly #root: RootScope;
  readonly #name: string;
  #saving: ReturnType<typeof setTimeout> | undefined;
  #isLoaded = false;

  constructor(root: RootScope, name: string) {
    this.#root = root;
    this.#name = `_text_${name}`;
  }

  /** Reads what was kept, once; what was typed meanwhile stays. */
  async load(): Promise<void> {
    if (this.#isLoaded) return;
    this.#isLoaded = true;
    const stored = await this.#root.Storage.COMMON.load("", "", this.#name);
    if (typeof stored === "string") this.text ||= stored;
  }

  keep(text: string): void {
    this.text = text;
    clearTimeout(this.#saving);
    this.#saving = setTimeout(() => void this.#root.Storage.COMMON.save("", "", this.#name, text), saveDelay);
  }
}
