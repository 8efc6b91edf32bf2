import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import type { UserStorage } from "./outbox/userStorage.ts";

/** A draft on a page, such as an unsent broadcast. It is persisted in the user's profile. */
export class PersistedText {
  text = "";
  readonly #stored: UserStorage;
  readonly #name: string;
  #loading: Promise<void> | undefined;

  constructor(root: RootScope, name: string) {
    this.#stored = root.userStorage;
    this.#name = `_text_${name}`;
  }

  /**
   * Loads the stored text once. If the user has typed in the meantime, that replaces the stored text or is appended to
   * it.
   */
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

  /** Removes the text that was sent, and keeps what the user has typed since. */
  removeSent(sent: string): void {
    const typed = this.text.trimStart();
    if (typed.startsWith(sent)) this.keep(typed.slice(sent.length).trimStart());
  }

  /** Writes without the usual delay. Called before sending, so that the text is on disk before the server gets it. */
  keepAtOnce(text: string): void {
    this.keep(text);
    void this.#stored.flush();
  }
}

/** Like `PersistedText`, for an object. */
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
