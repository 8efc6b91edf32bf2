/** Menus, rows of buttons and other places of the window that units add to; what stands there fits the moment. */
import type { HotkeyBinding } from "../../modules/ovtools/ovService/hotkeyManager.ts";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { keyName } from "../service/keyCodes.ts";
import type { MenuEntry } from "./overlays.ts";

/** What a unit adds. The subject is what the place belongs to: a message, a person, the open dialog. */
export interface Contribution<Subject, Group extends string = string> {
  /** Its name, and the id of its button. */
  readonly id: string;
  /** What belongs together stands together: a place says which groups it has, and in which order. */
  readonly group: Group;
  /** Its place in the group: the lowest first, 0 without one; equal ones stand as they were added. */
  readonly order?: number;
  /** Who lacks the right does not see it. */
  readonly right?: number | ((subject: Subject) => number);
  /** Whether it makes sense for the subject just now. */
  fits?(subject: Subject): boolean;
}

/** Something to do with the subject: an entry of a menu, or a button. */
export type Action<Subject, Group extends string = string> = Contribution<Subject, Group> & {
  readonly icon: string;
  readonly danger?: boolean;
  /** The key that does the same, while the action is offered. */
  readonly key?: Omit<HotkeyBinding, "func">;
  label(subject: Subject): string;
  /** Words beside the icon of its button. */
  caption?(subject: Subject): string;
  isDisabled?(subject: Subject): boolean;
} & (
    | {
        /** Without a button, a menu or a key has asked for it. */
        run(subject: Subject, button?: Element): void;
        choices?: undefined;
      }
    | {
        /** The entries of a submenu. */
        choices(subject: Subject): MenuEntry[];
        run?: undefined;
      }
  );

/** One place, and what was added to it. Whoever draws it listens for "change". */
export class ContributionPoint<Subject, Item extends Contribution<Subject>> extends EventTarget {
  readonly #groups: readonly Item["group"][];
  #items: readonly Item[] = [];

  constructor(groups: readonly Item["group"][]) {
    super();
    this.#groups = groups;
  }

  /** What comes and goes gives a signal, which takes it away again when it is aborted. */
  add(item: Item, { signal }: { signal?: AbortSignal } = {}): void {
    if (signal?.aborted) return;
    const place = ({ group }: Item) => this.#groups.indexOf(group);
    this.#items = [...this.#items, item].toSorted((a, b) => place(a) - place(b) || (a.order ?? 0) - (b.order ?? 0));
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

  /** Something fits, or reads, in another way than before. */
  changed(): void {
    this.dispatchEvent(new Event("change"));
  }

  /** What the user can have for the subject, in its order. */
  offered(subject: Subject, group?: Item["group"]): Item[] {
    return this.#items.filter((item) => {
      const right = typeof item.right === "function" ? item.right(subject) : item.right;
      const isAllowed = right === undefined || ovService.checkRights(right);
      return isAllowed && (group === undefined || item.group === group) && (item.fits?.(subject) ?? true);
    });
  }

  /** All that may be offered some time. */
  get items(): readonly Item[] {
    return this.#items;
  }
}

/** A place for actions: `actionsFor<Person>()("talk", "leave")`, with its groups in their order. */
export const actionsFor =
  <Subject>() =>
  <Group extends string>(...groups: Group[]) =>
    new ContributionPoint<Subject, Action<Subject, Group>>(groups);

/** The entries of a menu, with a line between the groups. */
export function menuEntries<Subject>(
  point: ContributionPoint<Subject, Action<Subject>>,
  subject: Subject,
  run = (action: Action<Subject>) => action.run?.(subject),
): MenuEntry[] {
  return point.offered(subject).map((action, i, all) => ({
    label: action.label(subject),
    icon: action.icon,
    ...(action.key && { key: keyName(action.key) }),
    apart: i > 0 && action.group !== all[i - 1]?.group,
    danger: action.danger ?? false,
    disabled: action.isDisabled?.(subject) ?? false,
    ...(action.choices ? { children: action.choices(subject) } : { run: () => run(action) }),
  }));
}
