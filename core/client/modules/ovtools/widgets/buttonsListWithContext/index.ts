/**
 * Actions for a list whose items users add, rename and delete, as buttons beside the list and as entries in its context
 * menu. Adding and renaming ask for a name, deleting asks for confirmation.
 */
import "@vaadin/button";
import { html, type TemplateResult } from "lit";
import { icon } from "../../../../source/ui/elements.ts";
import { askConfirmation, askText, type MenuEntry } from "../../../../source/ui/overlays.ts";
import { text } from "../../../../source/ui/texts.ts";

interface CommonAction {
  /** Identifies the action for `emitAction`. */
  name: string;
  label: string;
  icon?: string;
  /** Where the action is offered. Both are true by default. */
  showedInList?: boolean;
  addToContext?: boolean;
}

interface ItemAction<T> extends CommonAction {
  /** Whether the menu entry is enabled for the selected item. */
  isAllowed?: (item: T | undefined) => boolean;
}

interface NameAction<T> extends ItemAction<T> {
  type: "add" | "edit";
  /** Label of the field for the name. */
  editTitle: string;
  /** Returns the current name of an item to be renamed. */
  nameOf?: (item: T) => string;
  /**
   * Called with the new name and the selected item. If the name is invalid, returns true or an error text, and the user
   * is asked again.
   */
  confirm: (name: string, item?: T) => string | boolean | undefined;
}

interface DeleteAction<T> extends ItemAction<T> {
  type: "del";
  /** The question to confirm. "%s" is replaced with the names of the items. */
  title: string;
  nameOf: (item: T) => string;
  confirm: (items: readonly T[]) => void;
}

type ListAction<T> = NameAction<T> | DeleteAction<T>;

interface ButtonsList {
  /** The row of buttons. Empty if no action is shown there. */
  btnList(): TemplateResult;
  /** The entries of the context menu. */
  contextEntries(): MenuEntry[];
  emitAction(name: string): Promise<void>;
}

export function ButtonsListWithContext<T>(
  actions: readonly ListAction<T>[],
  selected: () => readonly T[],
): ButtonsList {
  const run = (action: ListAction<T>) =>
    action.type === "del" ? remove(action, selected()) : edit(action, selected());
  return {
    btnList: () =>
      html`${actions
        .filter(({ showedInList }) => showedInList !== false)
        .map(
          (action) => html`<vaadin-button theme="tertiary" @click=${() => run(action)}>
          ${action.icon ? html`<span slot="prefix">${icon(action.icon)}</span>` : ""}${action.label}
        </vaadin-button>`,
        )}`,
    contextEntries: () =>
      actions
        .filter(({ addToContext }) => addToContext !== false)
        .map((action) => ({
          label: action.label,
          icon: action.icon,
          danger: action.type === "del",
          disabled: action.isAllowed?.(selected()[0]) === false,
          run: () => void run(action),
        })),
    async emitAction(name) {
      const action = actions.find((known) => known.name === name);
      if (action) await run(action);
    },
  };
}

async function edit<T>(action: NameAction<T>, [item]: readonly T[]): Promise<void> {
  if (action.type === "edit" && item === undefined) return;
  await askText({
    title: action.label,
    label: action.editTitle,
    value: (action.type === "edit" && item !== undefined && action.nameOf?.(item)) || "",
    confirm: text("save"),
    cancel: text("cancel"),
    refuse: (name) => action.confirm(name.trim(), item),
  });
}

async function remove<T>(action: DeleteAction<T>, items: readonly T[]): Promise<void> {
  if (!items.length) return;
  // The translations contain `<br>`. The names were chosen by users, so they are inserted as text.
  const [before, after] = action.title.replace(/\s*<br>\s*/g, "\n").split("%s");
  const confirmed = await askConfirmation({
    message:
      after === undefined ? html`${before}` : html`${before}<b>${items.map(action.nameOf).join(", ")}</b>${after}`,
    confirm: text("delete"),
    cancel: text("cancel"),
    danger: true,
  });
  if (confirmed) action.confirm(items);
}
