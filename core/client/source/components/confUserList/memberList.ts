import { html, type TemplateResult } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { LongList } from "../../ui/longList.ts";
import { findOnly, searchKey } from "../../ui/searchKey.ts";

interface Member {
  readonly UIN: number;
  readonly DisplayName: string;
}

interface MemberListOptions<M extends Member> {
  root: RootScope;
  label: string;
  fieldId: string;
  /** Prefix of the row IDs, before the ID of the member. */
  rowId: string;
  /** Draws the content of a row. */
  row(member: M): TemplateResult;
  isAbsent?(member: M): boolean;
  openMenu?(member: M, at: Element): void;
  /** Called when the search text has changed. */
  changed(): void;
}

const rowHeight = 40;
const { adown, enter } = ovConst.keyCodes;

/**
 * The members of a conference, sorted by name, with a search field. A click or Enter opens the dialog with a member.
 * The list may contain the whole organisation and changes all the time, so it is only sorted again after a change of
 * names.
 */
export class MemberList<M extends Member> {
  readonly field: HTMLElement;
  /** Clears the search field: a search in one conference would hide the members of the next. */
  readonly showAll: () => void;
  readonly #options: MemberListOptions<M>;
  readonly #list: LongList<M>;
  readonly #members = new Map<number, M>();
  #byName: { name: string; uin: number }[] | undefined;
  #searchText = "";
  /** Index of the row that is selected by keyboard. */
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
    this.element.addEventListener("keydown", (event) => this.#onKeydown(event));
    const { element: field, clearFilter } = ovService.FilterFiled({
      id: options.fieldId,
      filter: (typed) => {
        this.#searchText = typed;
        this.restart();
        options.changed();
      },
      noClearBtn: true,
      keyEvents: {
        [adown]: () => {
          this.element.focus();
          return true;
        },
        // The results must be drawn first.
        [enter]: (isListed) => queueMicrotask(() => this.#openChosen(isListed)),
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

  /** Moves the keyboard selection to the top. */
  restart(): void {
    this.#active = 0;
  }

  /** Draws the members whose names contain the search text. Returns false if a search has no results. */
  draw(arrange = (members: M[], _isSearch: boolean) => members): boolean {
    this.#byName ??= [...this.#members.values()]
      .sort((a, b) => ovService.sortAB(a.DisplayName, b.DisplayName))
      .map(({ UIN, DisplayName }) => ({ name: searchKey(DisplayName), uin: UIN }));
    const found = this.#byName.flatMap(({ name, uin }) => (name.includes(this.#searchText) && this.get(uin)) || []);
    const items = arrange(found, this.#searchText !== "");
    // When the list changes, the selection stays with the person, not with the position.
    const chosen = this.#list.items[this.#active]?.UIN;
    const at = items.findIndex(({ UIN }) => UIN === chosen);
    if (this.#active) this.#active = Math.max(at, 0);
    this.#list.items = items;
    return this.#list.items.length > 0 || !this.#searchText;
  }

  #row(member: M, index: number): TemplateResult {
    const { rowId, row, isAbsent, openMenu } = this.#options;
    return html`<div
      id="${rowId}-${member.UIN}"
      class="ov-item ov-person-row"
      role="option"
      ?data-active=${index === this.#active}
      ?data-absent=${isAbsent?.(member)}
      @click=${({ target }: Event) => (target as Element).closest("button") || this.#openDialog(member)}
      @contextmenu=${(event: Event) => {
        event.preventDefault();
        openMenu?.(member, event.currentTarget as Element);
      }}
    >
      ${row(member)}
    </div>`;
  }

  #openDialog({ UIN }: M): void {
    if (!ovService.IM(UIN)) this.#options.root.$broadcast("OpenPrivate", [UIN]);
  }

  #openChosen(isListed = true): void {
    const { items } = this.#list;
    const member = isListed ? items[this.#active] : findOnly(items, this.#searchText);
    if (member) this.#openDialog(member);
  }

  #onKeydown(event: KeyboardEvent): void {
    // Buttons in the rows handle their own keys.
    if (event.target !== this.element) return;
    const member = this.#list.items[this.#active];
    const next = this.#list.step(event.key, this.#active);
    if (next !== undefined) {
      this.#active = next;
      this.#list.reveal(next);
    } else if (event.key === "Enter") {
      this.#openChosen();
    } else if ((event.key === "ContextMenu" || (event.key === "F10" && event.shiftKey)) && member) {
      this.#options.openMenu?.(member, this.element.querySelector("[data-active]") ?? this.element);
    } else {
      return;
    }
    event.preventDefault();
  }
}
