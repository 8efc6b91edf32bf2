import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { Manner } from "./sentMessages.ts";
import type { Stored } from "./stored.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** What waits in the input of a dialog has changed, and not by typing. Of what came back alone, how it was sent. */
    draftChanged(dialog: string, back?: Manner): void;
  }
}

/** A new text for a message, by the message's index. */
export interface Change {
  index: number;
  text: string;
}

/** What the user has at hand in one dialog. */
interface Hand {
  text: string;
  changes: readonly Change[];
  /** What was stored is in it. */
  isLoaded: boolean;
  loading: Promise<void>;
}

/**
 * What the user has written in each dialog ("UIN-12") and not sent: the text of a new message, and new texts for messages
 * that he was changing. It outlives the page.
 */
export class Drafts {
  readonly #root: RootScope;
  readonly #stored: Stored;
  readonly #hands = new Map<string, Hand>();

  constructor(root: RootScope, stored: Stored) {
    this.#root = root;
    this.#stored = stored;
  }

  /** A draft is read from the profile when it is first asked for; `draftChanged` tells when there was one. */
  text(dialog: string): string {
    return this.#hand(dialog).text;
  }

  changes(dialog: string): readonly Change[] {
    return this.#hand(dialog).changes;
  }

  loaded(dialog: string): Promise<void> {
    return this.#hand(dialog).loading;
  }

  /** The user has written. */
  keep(dialog: string, text: string): void {
    const hand = this.#hand(dialog);
    if (hand.text === text) return;
    hand.text = text;
    if (hand.isLoaded) this.#stored.change(textName(dialog), text);
  }

  /** The user has written on a change: the new one takes the place of the old one. Without a new one it was given up. */
  keepChange(dialog: string, old: Change | undefined, change?: Change): void {
    if (!old && !change) return;
    const hand = this.#hand(dialog);
    const others = hand.changes.filter((other) => other !== old);
    hand.changes = change ? [change, ...others] : others;
    if (hand.isLoaded) this.#stored.change(changesName(dialog), hand.changes.length ? hand.changes : "");
  }

  /** Adds a text above what is being written. */
  putBefore(dialog: string, text: string, manner?: Manner): void {
    this.keep(dialog, joined(text, this.text(dialog)));
    this.#tell(dialog, manner);
  }

  /** Adds a change that the user did not write just now. */
  putChange(dialog: string, change: Change): void {
    this.keepChange(dialog, undefined, change);
    this.#tell(dialog);
  }

  /** Takes a text out that was put in, if it still stands there. */
  takeOut(dialog: string, text: string): void {
    const lines = `\n${this.text(dialog)}\n`;
    const at = lines.indexOf(`\n${text}\n`);
    if (at < 0) return;
    this.keep(dialog, `${lines.slice(0, at)}${lines.slice(at + text.length + 1)}`.slice(1, -1));
    this.#tell(dialog);
  }

  takeChange(dialog: string, { index, text }: Change): void {
    const found = this.changes(dialog).find((change) => change.index === index && change.text === text);
    if (!found) return;
    this.keepChange(dialog, found);
    this.#tell(dialog);
  }

  /** Another user logs in. */
  forget(): void {
    this.#hands.clear();
  }

  #hand(dialog: string): Hand {
    const known = this.#hands.get(dialog);
    if (known) return known;
    const hand: Hand = { text: "", changes: [], isLoaded: false, loading: Promise.resolve() };
    this.#hands.set(dialog, hand);
    hand.loading = this.#load(dialog, hand);
    return hand;
  }

  /** Something may have been written meanwhile. */
  async #load(dialog: string, hand: Hand): Promise<void> {
    const stored = await Promise.all([textName, changesName].map((name) => this.#stored.read(name(dialog))));
    if (this.#hands.get(dialog) !== hand) return;
    const [text, changes] = stored as [string | null, Change[] | null];
    const { text: typed, changes: typedChanges } = hand;
    Object.assign(hand, { text: text ?? "", changes: changes ?? [], isLoaded: true });
    if (typed) this.keep(dialog, joined(text ?? "", typed));
    for (const change of typedChanges) this.keepChange(dialog, undefined, change);
    if (text || changes) this.#tell(dialog);
  }

  #tell(dialog: string, back: Manner = {}): void {
    this.#root.$broadcast("draftChanged", [dialog, back]);
  }
}

export function joined(...texts: (string | undefined)[]): string {
  return texts.filter(Boolean).join("\n");
}

/** Where the code that is being written for a dialog stands. */
export const codeDraft = (dialog: string) => `${dialog}-code`;

const textName = (dialog: string) => `_templ_${dialog}-`;
const changesName = (dialog: string) => `_change_${dialog}-`;
