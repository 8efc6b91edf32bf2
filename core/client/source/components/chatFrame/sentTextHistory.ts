const maxTexts = 5;

/** The texts that the user has sent last in each dialog, to be recalled into the input. */
export class SentTextHistory {
  readonly #texts = new Map<string, string[]>();
  /** Index of the next newer text of the open dialog. The next older one is before it. */
  #position = maxTexts;

  add(dialogId: string, text: string): void {
    const others = (this.#texts.get(dialogId) ?? []).filter((other) => other !== text).slice(1 - maxTexts);
    this.#texts.set(dialogId, [...others, text]);
    this.start();
  }

  /** Makes `recall` begin with the newest text again. */
  start(): void {
    this.#position = maxTexts;
  }

  /** Returns the next older or newer text that differs from the shown one. Starts again after the last one. */
  recall(dialogId: string, shown: string, older: boolean): string | undefined {
    const texts = this.#texts.get(dialogId) ?? [];
    for (let step = 0; step < maxTexts; step++) {
      if (!older && this.#position === maxTexts) this.#position = 0;
      const text = texts[older ? this.#position - 1 : this.#position];
      this.#position += older ? -1 : 1;
      if (this.#position === 0) this.#position = maxTexts;
      if (text && text !== shown) return text;
    }
    return undefined;
  }
}
