import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import type { Stored } from "./outbox/stored.ts";

/** The text that a page's user has written and not sent yet. It outlives the page, and the program. */
export class KeptText {
  text = "";
  readonly #stored: Stored;
  readonly #name: string;
  #loading: Promise<void> | undefined;

  constructor(root: RootScope, name: string) {
    this.#stored = root.stored;
    this.#name = `_text_${name}`;
  }

  /** Reads what was kept, once; what was typed meanwhile stays. */
  load(): Promise<void> {
    this.#loading ??= this.#read();
    return this.#loading;
  }

  async #read(): Promise<void> {
    const stored = await this.#stored.read(this.#name);
    if (typeof stored === "string") this.text ||= stored;
  }

  keep(text: string): void {
    this.text = text;
    this.#stored.change(this.#name, text);
  }

  /** For what is sent next: the disk has this before the server has that. */
  keepAtOnce(text: string): void {
    this.keep(text);
    void this.#stored.write();
  }
}
