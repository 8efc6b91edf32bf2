/** What the user has sent in each dialog: to be recalled, and to come back when it did not arrive. */

const recalled = 5;

/** How a text was sent: as a message of its own, as an answer to one, or in the place of one. */
export interface Manner {
  reply?: number;
  edit?: number;
}

export interface Sent extends Manner {
  text: string;
  /** The session in which it was sent. */
  session: string;
}

export class SentTexts {
  readonly #recall = new Map<string, string[]>();
  readonly #onTheWay = new Map<string, Sent[]>();
  /** In the texts of the open dialog: the next newer one stands here, the next older one before it. */
  #position = recalled;

  add(dialogId: string, sent: Sent): void {
    const texts = this.#recall.get(dialogId) ?? [];
    const others = texts.filter((text) => text !== sent.text).slice(1 - recalled);
    this.#recall.set(dialogId, [...others, sent.text]);
    this.#onTheWay.set(dialogId, [...(this.#onTheWay.get(dialogId) ?? []), sent]);
    this.startRecall();
  }

  /** The server has sent the text back. It takes messages in their order, so all before it have arrived too. */
  confirm(dialogId: string, text: string): void {
    const sent = this.#onTheWay.get(dialogId) ?? [];
    const arrived = sent.findIndex((other) => sameText(other.text, text));
    this.#onTheWay.set(dialogId, sent.slice(arrived + 1));
  }

  /** Takes the texts of earlier sessions, of which nothing more can be heard. */
  takeLost(dialogId: string, session: string): Sent[] {
    const sent = this.#onTheWay.get(dialogId) ?? [];
    this.#onTheWay.set(
      dialogId,
      sent.filter((other) => other.session === session),
    );
    return sent.filter((other) => other.session !== session);
  }

  /** All that has not come back yet, by dialog. */
  get onTheWay(): ReadonlyMap<string, readonly Sent[]> {
    return this.#onTheWay;
  }

  startRecall(): void {
    this.#position = recalled;
  }

  /** The next older or newer text that differs from the shown one; after the last comes the first. */
  recall(dialogId: string, shown: string, older: boolean): string | undefined {
    const texts = this.#recall.get(dialogId) ?? [];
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

/** Line ends change on the way. */
function sameText(a: string, b: string): boolean {
  return a.split(/\s+/).join(" ").trim() === b.split(/\s+/).join(" ").trim();
}
