import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { MessageRelation } from "./pendingMessages.ts";
import type { UserStorage } from "./userStorage.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /**
     * The draft of a dialog was changed by the outbox, not by typing. `relation`: the relation of a single returned
     * text.
     */
    draftChanged(dialog: string, relation?: MessageRelation): void;
  }
}

/** A pending edit: the new text for the message with this index. */
export interface DraftEdit {
  index: number;
  text: string;
}

/** The unsent text and edits of one dialog. */
interface DialogDraft {
  text: string;
  edits: readonly DraftEdit[];
  /** Whether the stored draft has been merged. Until then nothing is written, which would overwrite it. */
  isLoaded: boolean;
  loading: Promise<void>;
}

/**
 * The unsent texts of each dialog ("UIN-12"): the one for a new message, and those of messages being edited. They are
 * persisted in the user's profile.
 */
export class Drafts {
  readonly #root: RootScope;
  readonly #storage: UserStorage;
  readonly #drafts = new Map<string, DialogDraft>();

  constructor(root: RootScope, storage: UserStorage) {
    this.#root = root;
    this.#storage = storage;
  }

  /** Loads the draft lazily: returns what is known now, and `draftChanged` follows if the profile holds more. */
  text(dialog: string): string {
    return this.#draftOf(dialog).text;
  }

  edits(dialog: string): readonly DraftEdit[] {
    return this.#draftOf(dialog).edits;
  }

  whenLoaded(dialog: string): Promise<void> {
    return this.#draftOf(dialog).loading;
  }

  /** Called while the user types. */
  setText(dialog: string, text: string): void {
    const draft = this.#draftOf(dialog);
    if (draft.text === text) return;
    draft.text = text;
    if (draft.isLoaded) this.#storage.set(textKey(dialog), text);
  }

  /** Replaces the edit `old` with `edit`. Without `edit`, the user has cancelled the edit. */
  replaceEdit(dialog: string, old: DraftEdit | undefined, edit?: DraftEdit): void {
    if (!old && !edit) return;
    const draft = this.#draftOf(dialog);
    const others = draft.edits.filter((other) => other !== old);
    draft.edits = edit ? [edit, ...others] : others;
    if (draft.isLoaded) this.#storage.set(editsKey(dialog), draft.edits.length ? draft.edits : "");
  }

  /** Puts a text above what the user is writing. */
  prependText(dialog: string, text: string, relation?: MessageRelation): void {
    this.setText(dialog, joinLines(text, this.text(dialog)));
    this.#notify(dialog, relation);
  }

  /** Adds an edit that the user isn't writing at the moment, such as one that was not delivered. */
  addEdit(dialog: string, edit: DraftEdit): void {
    this.replaceEdit(dialog, undefined, edit);
    this.#notify(dialog);
  }

  /** Removes a returned text if the user has left it unchanged. */
  removeText(dialog: string, text: string): void {
    const lines = `\n${this.text(dialog)}\n`;
    const at = lines.indexOf(`\n${text}\n`);
    if (at < 0) return;
    this.setText(dialog, `${lines.slice(0, at)}${lines.slice(at + text.length + 1)}`.slice(1, -1));
    this.#notify(dialog);
  }

  removeEdit(dialog: string, { index, text }: DraftEdit): void {
    const found = this.edits(dialog).find((edit) => edit.index === index && edit.text === text);
    if (!found) return;
    this.replaceEdit(dialog, found);
    this.#notify(dialog);
  }

  /** Called when another user logs in. */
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

  /** Merges the stored draft with what the user has typed while it was loading. */
  async #load(dialog: string, draft: DialogDraft): Promise<void> {
    const stored = await Promise.all([textKey, editsKey].map((name) => this.#storage.read(name(dialog))));
    if (this.#drafts.get(dialog) !== draft) return;
    const [text, edits] = stored as [string | null, DraftEdit[] | null];
    const { text: typed, edits: typedEdits } = draft;
    Object.assign(draft, { text: text ?? "", edits: edits ?? [], isLoaded: true } satisfies Partial<DialogDraft>);
    if (typed) this.setText(dialog, joinLines(text ?? "", typed));
    for (const edit of typedEdits) this.replaceEdit(dialog, undefined, edit);
    if (text || edits) this.#notify(dialog);
  }

  #notify(dialog: string, relation: MessageRelation = {}): void {
    this.#root.$broadcast("draftChanged", [dialog, relation]);
  }
}

export function joinLines(...texts: (string | undefined)[]): string {
  return texts.filter(Boolean).join("\n");
}

/** The key of the draft in the source code editor of a dialog. */
export const codeDraftKey = (dialog: string) => `${dialog}-code`;

const textKey = (dialog: string) => `_templ_${dialog}-`;
const editsKey = (dialog: string) => `_change_${dialog}-`;
