import { html, type TemplateResult } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { LongList } from "../../ui/longList.ts";
import { searchKey } from "../../ui/searchKey.ts";

interface Member {
  readonly UIN: number;
  readonly DisplayName: string;
}

interface MemberListOptions<M extends Member> {
  root: RootScope;
  label: string;
  fieldId: string;
  /** With the number of a member, the id of his row. */
  rowId: string;
  /** What stands in a row. */
  row(member: M): TemplateResult;
  isAbsent?(member: M): boolean;
  openMenu?(member: M, at: Element): void;
  /** Something else was typed into the field. */
  changed(): void;
}

const rowHeight = 40;
const { adown, enter } = ovConst.keyCodes;

/**
 * The members of a conference, by name, with a field to find them; a click or Enter opens the dialog with one. The whole
 * organisation can be among them, and somebody comes, goes or speaks all the time: they are sorted only for a new name.
 */
export class MemberList<M extends Member> {
  readonly field: HTMLElement;
  /** Empties the field: what was looked for in one conference hides the members of the next. */
  readonly showAll: () => void;
  readonly #options: MemberListOptions<M>;
  readonly #list: LongList<M>;
  readonly #members = new Map<number, M>();
  #byName: { name: string; uin: number }[] | undefined;
  #wanted = "";
  /** Where the keys stand in the list. */
  #active = 0;

  constructor(options: MemberListOptions<M>) {
    this.#options = options;
    this.#list = new LongList<M>(
      rowHeight,
      (member, index) => this.#row(member, index),
      ({ UIN }) => UIN,
    );
    this.element.role = "listbox";
    this.element.ariaLabel = options.label;
    this.element.addEventListener("keydown", (event) => this.#key(event));
    const { element: field, clearFilter } = ovService.FilterFiled({
      id: options.fieldId,
      filter: (typed) => {
        this.#wanted = typed;
        this.restart();
        options.changed();
      },
      noClearBtn: true,
      keyEvents: {
        [adown]: () => {
          this.element.focus();
          return true;
        },
        // Those who were found are drawn first.
        [enter]: () => queueMicrotask(() => this.#talkToChosen()),
      },
    });
    this.field = field;
    this.showAll = clearFilter;
  }

  get element(): HTMLElement {
    return this.#list.element;
  }

  get size(): number {
    return this.#members.size;
  }

  get uins(): Iterable<number> {
    return this.#members.keys();
  }

  get(uin: number): M | undefined {
    return this.#members.get(uin);
  }

  put(member: M): void {
    if (this.#members.get(member.UIN)?.DisplayName !== member.DisplayName) this.#byName = undefined;
    this.#members.set(member.UIN, member);
  }

  remove(uin: number): boolean {
    return this.#members.delete(uin);
  }

  clear(): void {
    this.#members.clear();
    this.#byName = undefined;
  }

  /** The keys begin at the top. */
  restart(): void {
    this.#active = 0;
  }

  /** Shows those whose names hold what was typed. Answers whether there are any. */
  draw(arrange = (members: M[], _isSearch: boolean) => members): boolean {
    this.#byName ??= [...this.#members.values()]
      .sort((a, b) => ovService.sortAB(a.DisplayName, b.DisplayName))
      .map(({ UIN, DisplayName }) => ({ name: searchKey(DisplayName), uin: UIN }));
    const found = this.#byName.flatMap(({ name, uin }) => (name.includes(this.#wanted) && this.get(uin)) || []);
    const items = arrange(found, this.#wanted !== "");
    // Enter means whom the keys have chosen, and not who has come into his place.
    const chosen = this.#list.items[this.#active]?.UIN;
    const at = items.findIndex(({ UIN }) => UIN === chosen);
    if (this.#active) this.#active = Math.max(at, 0);
    this.#list.items = items;
    return this.#list.items.length > 0 || !this.#wanted;
  }

  #row(member: M, index: number): TemplateResult {
    const { rowId, row, isAbsent, openMenu } = this.#options;
    return html`<div
      id="${rowId}-${member.UIN}"
      class="ov-item ov-person-row"
      role="option"
      ?data-active=${index === this.#active}
      ?data-absent=${isAbsent?.(member)}
      @click=${({ target }: Event) => (target as Element).closest("button") || this.#talkTo(member)}
      @contextmenu=${(event: Event) => {
        event.preventDefault();
        openMenu?.(member, event.currentTarget as Element);
      }}
    >
      ${row(member)}
    </div>`;
  }

  #talkTo({ UIN }: M): void {
    if (!ovService.IM(UIN)) this.#options.root.$broadcast("OpenPrivate", [UIN]);
  }

  #talkToChosen(): void {
    const member = this.#list.items[this.#active];
    if (member) this.#talkTo(member);
  }

  #key(event: KeyboardEvent): void {
    // The buttons in the rows have keys of their own.
    if (event.target !== this.element) return;
    const member = this.#list.items[this.#active];
    const next = this.#list.step(event.key, this.#active);
    if (next !== undefined) {
      this.#active = next;
      this.#list.reveal(next);
    } else if (event.key === "Enter") {
      this.#talkToChosen();
    } else if ((event.key === "ContextMenu" || (event.key === "F10" && event.shiftKey)) && member) {
      this.#options.openMenu?.(member, this.element.querySelector("[data-active]") ?? this.element);
    } else {
      return;
    }
    event.preventDefault();
  }
}
