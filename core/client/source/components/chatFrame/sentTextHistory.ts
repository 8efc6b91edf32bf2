const recalled = 5;

/** The texts that the user has sent last in each dialog, to be written again. */
export class SentTextHistory {
  readonly #texts = new Map<string, string[]>();
  /** In the texts of the open dialog: the next newer one stands here, the next older one before it. */
  #position = recalled;

  add(dialogId: string, text: string): void {
    const others = (this.#texts.get(dialogId) ?? []).filter((other) => other !== text).slice(1 - recalled);
    this.#texts.set(dialogId, [...others, text]);
    this.start();
  }

  start(): void {
    this.#position = recalled;
  }

  /** The next older or newer text that differs from the shown one; after the last comes the first. */
  recall(dialogId: string, shown: string, older: boolean): string | undefined {
    const texts = this.#texts.get(dialogId) ?? [];
    for (let step = 0; step < recalled; step++) {
      if (!older && this.#position === recalled) this.#position = 0;
      const text = texts[older ? this.#position - 1 : this.#position];
      this.#position += older ? -1 : 1;
      if (this.#position === 0) this.#position = recalled;
      if (text && text !== shown) return text;
    }
    return undefined;
  }
}
