/**
 * The actions of a list whose items the user adds, renames and deletes: as buttons beside the list and as entries of
 * its menu. Adding and renaming ask for a name, deleting asks once more.
 */
import "@vaadin/button";
import { html, type TemplateResult } from "lit";
import { icon } from "../../../../source/ui/elements.ts";
import { askConfirmation, askText, type MenuEntry } from "../../../../source/ui/overlays.ts";
import { ovService } from "../../ovService/ovServices.ts";

interface CommonAction {
  /** For `emitAction`. */
  name: string;
  label: string;
  icon?: string;
  /** Shown as a button beside the list, and in the list's menu; both unless switched off. */
  showedInList?: boolean;
  addToContext?: boolean;
}

interface ItemAction<T> extends CommonAction {
  /** Whether the menu lets the selected item have it. */
  isAllowed?: (item: T | undefined) => boolean;
}

interface NameAction<T> extends ItemAction<T> {
  type: "add" | "edit";
  /** What is asked for. */
  editTitle: string;
  /** The present name of an item, for a change. */
  nameOf?: (item: T) => string;
  /** Gets the name and the item that is selected; true, or what is wrong, asks again for a name that won't do. */
  confirm: (name: string, item?: T) => string | boolean | undefined;
}

interface DeleteAction<T> extends ItemAction<T> {
  type: "del";
  /** The question; its "%s" is filled with the names of the items. */
  title: string;
  nameOf: (item: T) => string;
  confirm: (items: readonly T[]) => void;
}

type ListAction<T> = NameAction<T> | DeleteAction<T>;

interface ButtonsList {
  /** The row of buttons; empty when no action is shown there. */
  btnList(): TemplateResult;
  /** The entries of the list's menu. */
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
          ...(action.icon && { icon: action.icon }),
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
    confirm: ovService.Lang({ id: 367, from: "common" }),
    cancel: ovService.Lang({ id: 369, from: "common" }),
    refuse: (name) => action.confirm(name.trim(), item),
  });
}

async function remove<T>(action: DeleteAction<T>, items: readonly T[]): Promise<void> {
  if (!items.length) return;
  // The wording breaks its lines with markup; the names, which others chose, are text.
  const [before, after] = action.title.replace(/\s*<br>\s*/g, "\n").split("%s");
  const confirmed = await askConfirmation({
    message:
      after === undefined ? html`${before}` : html`${before}<b>${items.map(action.nameOf).join(", ")}</b>${after}`,
    confirm: ovService.Lang({ id: 368, from: "common" }),
    cancel: ovService.Lang({ id: 369, from: "common" }),
    danger: true,
  });
  if (confirmed) action.confirm(items);
}
