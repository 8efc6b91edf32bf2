import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import type { UserStorage } from "./outbox/userStorage.ts";

/** The text that a page's user has written and not sent yet. It outlives the page, and the program. */
export class PersistedText {
  text = "";
  readonly #stored: UserStorage;
  readonly #name: string;
  #loading: Promise<void> | undefined;

  constructor(root: RootScope, name: string) {
    this.#stored = root.userStorage;
    this.#name = `_text_${name}`;
  }

  /** Reads what was kept, once. What was typed meanwhile stays, in its place or after it. */
  load(typed: "instead" | "after" = "instead"): Promise<void> {
    this.#loading ??= this.#read(typed);
    return this.#loading;
  }

  async #read(typed: "instead" | "after"): Promise<void> {
    const stored = await this.#stored.read(this.#name);
    if (typeof stored !== "string" || !stored) return;
    if (this.text && typed === "after") this.keep(stored + this.text);
    else this.text ||= stored;
  }

  keep(text: string): void {
    this.text = text;
    this.#stored.set(this.#name, text);
  }

  /** It has arrived. What was typed since is the next one. */
  removeSent(sent: string): void {
    const typed = this.text.trimStart();
    if (typed.startsWith(sent)) this.keep(typed.slice(sent.length).trimStart());
  }

  /** For what is sent next: the disk has this before the server has that. */
  keepAtOnce(text: string): void {
    this.keep(text);
    void this.#stored.flush();
  }
}

/** The same for what is more than a text. */
export class PersistedRecord<T extends object> {
  readonly #text: PersistedText;

  constructor(root: RootScope, name: string) {
    this.#text = new PersistedText(root, name);
  }

  get value(): T | undefined {
    const { text } = this.#text;
    return text ? (JSON.parse(text) as T) : undefined;
  }

  load(): Promise<void> {
    return this.#text.load();
  }

  keep(value: T): void {
    this.#text.keep(JSON.stringify(value));
  }

  keepAtOnce(value: T): void {
    this.#text.keepAtOnce(JSON.stringify(value));
  }

  forget(): void {
    this.#text.keep("");
  }
}
