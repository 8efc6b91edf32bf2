/**
 * Contribution points: menus, rows of buttons and strips of the window to which units add items. An item is shown only
 * while it applies to the current subject.
 */
import type { HotkeyBinding } from "../../modules/ovtools/ovService/hotkeyManager.ts";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { keyName } from "../service/keyCodes.ts";
import type { MenuEntry } from "./overlays.ts";

/**
 * An item that a unit adds. The subject is what the contribution point belongs to: a message, a person, the open
 * dialog.
 */
export interface Contribution<Subject, Group extends string = string> {
  /** Also the id of its button. */
  readonly id: string;
  /** One of the groups that the contribution point declares, in their order. */
  readonly group: Group;
  /** The position in the group, lowest first; 0 by default. Equal ones stay in the order in which they were added. */
  readonly order?: number;
  /** The right that the user needs to see it. */
  readonly right?: number | ((subject: Subject) => number);
  /** Whether it applies to the subject at the moment. */
  fits?(subject: Subject): boolean;
}

/** A command for the subject: an entry of a menu, or a button. */
export type Action<Subject, Group extends string = string> = Contribution<Subject, Group> & {
  readonly icon: string;
  readonly danger?: boolean;
  /** Only for actions of the open dialog: hotKeys.ts binds no others. The hotkey works while the action is offered. */
  readonly key?: Omit<HotkeyBinding, "func">;
  label(subject: Subject): string;
  /** The text beside the icon of its button. */
  caption?(subject: Subject): string;
  isDisabled?(subject: Subject): boolean;
} & (
    | {
        /** `button` is missing if the action was started from a menu or by its hotkey. */
        run(subject: Subject, button?: Element): void;
        choices?: undefined;
      }
    | {
        /** The entries of a submenu. */
        choices(subject: Subject): MenuEntry[];
        run?: undefined;
      }
  );

/** A list of contributed items. Raises "change" when it has to be drawn again. */
export class ContributionPoint<Subject, Item extends Contribution<Subject>> extends EventTarget {
  readonly #groups: readonly Item["group"][];
  #items: readonly Item[] = [];

  constructor(groups: readonly Item["group"][]) {
    super();
    this.#groups = groups;
  }

  /** Adds an item, and removes it when `signal` aborts. */
  add(item: Item, { signal }: { signal?: AbortSignal } = {}): void {
    if (signal?.aborted) return;
    const position = ({ group }: Item) => this.#groups.indexOf(group);
    this.#items = [...this.#items, item].toSorted(
      (a, b) => position(a) - position(b) || (a.order ?? 0) - (b.order ?? 0),
    );
    signal?.addEventListener(
      "abort",
      () => {
        this.#items = this.#items.filter((other) => other !== item);
        this.changed();
      },
      { once: true },
    );
    this.changed();
  }

  /** Call it when the label of an item, or whether it applies, has changed. */
  changed(): void {
    this.dispatchEvent(new Event("change"));
  }

  /** Returns the items that apply to the subject and that the user has the right to use, in order. */
  offered(subject: Subject, group?: Item["group"]): Item[] {
    return this.#items.filter((item) => {
      const right = typeof item.right === "function" ? item.right(subject) : item.right;
      const isAllowed = right === undefined || ovService.checkRights(right);
      return isAllowed && (group === undefined || item.group === group) && (item.fits?.(subject) ?? true);
    });
  }

  /** All items, whether they apply at the moment or not. */
  get items(): readonly Item[] {
    return this.#items;
  }
}

/** Creates a contribution point for actions, with its groups in order: `actionsFor<Person>()("talk", "leave")`. */
export const actionsFor =
  <Subject>() =>
  <Group extends string>(...groups: Group[]) =>
    new ContributionPoint<Subject, Action<Subject, Group>>(groups);

/** Returns the offered actions as menu entries, with a line between the groups. */
export function menuEntries<Subject>(
  point: ContributionPoint<Subject, Action<Subject>>,
  subject: Subject,
  run = (action: Action<Subject>) => action.run?.(subject),
): MenuEntry[] {
  return point.offered(subject).map((action, i, all) => ({
    label: action.label(subject),
    icon: action.icon,
    key: action.key && keyName(action.key),
    apart: i > 0 && action.group !== all[i - 1]?.group,
    danger: action.danger ?? false,
    disabled: action.isDisabled?.(subject) ?? false,
    ...(action.choices ? { children: action.choices(subject) } : { run: () => run(action) }),
  }));
}
