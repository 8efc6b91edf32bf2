import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { MessageRelation } from "./pendingMessages.ts";
import type { UserStorage } from "./userStorage.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** What waits in the input of a dialog has changed, and not by typing. Of what came back alone, how it was sent. */
    draftChanged(dialog: string, back?: MessageRelation): void;
  }
}

/** A new text for a message, by the message's index. */
export interface DraftEdit {
  index: number;
  text: string;
}

/** What the user has at draft in one dialog. */
interface DialogDraft {
  text: string;
  edits: readonly DraftEdit[];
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
  readonly #storage: UserStorage;
  readonly #drafts = new Map<string, DialogDraft>();

  constructor(root: RootScope, stored: UserStorage) {
    this.#root = root;
    this.#storage = stored;
  }

  /** A draft is read from the profile when it is first asked for; `draftChanged` tells when there was one. */
  text(dialog: string): string {
    return this.#draftOf(dialog).text;
  }

  edits(dialog: string): readonly DraftEdit[] {
    return this.#draftOf(dialog).edits;
  }

  whenLoaded(dialog: string): Promise<void> {
    return this.#draftOf(dialog).loading;
  }

  /** The user has written. */
  setText(dialog: string, text: string): void {
    const draft = this.#draftOf(dialog);
    if (draft.text === text) return;
    draft.text = text;
    if (draft.isLoaded) this.#storage.set(textKey(dialog), text);
  }

  /** The user has written on a change: the new one takes the place of the old one. Without a new one it was given up. */
  replaceEdit(dialog: string, old: DraftEdit | undefined, change?: DraftEdit): void {
    if (!old && !change) return;
    const draft = this.#draftOf(dialog);
    const others = draft.edits.filter((other) => other !== old);
    draft.edits = change ? [change, ...others] : others;
    if (draft.isLoaded) this.#storage.set(editsKey(dialog), draft.edits.length ? draft.edits : "");
  }

  /** Adds a text above what is being written. */
  prependText(dialog: string, text: string, manner?: MessageRelation): void {
    this.setText(dialog, joinLines(text, this.text(dialog)));
    this.#notify(dialog, manner);
  }

  /** Adds a change that the user did not write just now. */
  addEdit(dialog: string, change: DraftEdit): void {
    this.replaceEdit(dialog, undefined, change);
    this.#notify(dialog);
  }

  /** Takes a text out that was put in, if it still stands there. */
  removeText(dialog: string, text: string): void {
    const lines = `\n${this.text(dialog)}\n`;
    const at = lines.indexOf(`\n${text}\n`);
    if (at < 0) return;
    this.setText(dialog, `${lines.slice(0, at)}${lines.slice(at + text.length + 1)}`.slice(1, -1));
    this.#notify(dialog);
  }

  removeEdit(dialog: string, { index, text }: DraftEdit): void {
    const found = this.edits(dialog).find((change) => change.index === index && change.text === text);
    if (!found) return;
    this.replaceEdit(dialog, found);
    this.#notify(dialog);
  }

  /** Another user logs in. */
  clear(): void {
    this.#drafts.clear();
  }

  #draftOf(dialog: string): DialogDraft {
    const known = this.#drafts.get(dialog);
    if (known) return known;
    const draft: DialogDraft = { text: "", edits: [], isLoaded: false, loading: Promise.resolve() };
    this.#drafts.set(dialog, draft);
    draft.loading = this.#load(dialog, draft);
    return draft;
  }

  /** Something may have been written meanwhile. */
  async #load(dialog: string, draft: DialogDraft): Promise<void> {
    const stored = await Promise.all([textKey, editsKey].map((name) => this.#storage.read(name(dialog))));
    if (this.#drafts.get(dialog) !== draft) return;
    const [text, edits] = stored as [string | null, DraftEdit[] | null];
    const { text: typed, edits: typedEdits } = draft;
    Object.assign(draft, { text: text ?? "", edits: edits ?? [], isLoaded: true } satisfies Partial<DialogDraft>);
    if (typed) this.setText(dialog, joinLines(text ?? "", typed));
    for (const change of typedEdits) this.replaceEdit(dialog, undefined, change);
    if (text || edits) this.#notify(dialog);
  }

  #notify(dialog: string, back: MessageRelation = {}): void {
    this.#root.$broadcast("draftChanged", [dialog, back]);
  }
}

export function joinLines(...texts: (string | undefined)[]): string {
  return texts.filter(Boolean).join("\n");
}

/** Where the code that is being written for a dialog stands. */
export const codeDraftKey = (dialog: string) => `${dialog}-code`;

const textKey = (dialog: string) => `_templ_${dialog}-`;
const editsKey = (dialog: string) => `_change_${dialog}-`;
