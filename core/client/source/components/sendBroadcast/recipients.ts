import { html, type TemplateResult } from "lit";
import type { ContactNode, ContactUser } from "../../../modules/ovtools/ovService/ovServiceChatTools.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { icon } from "../../ui/elements.ts";
import { LongList } from "../../ui/longList.ts";
import { type MenuPlace, openMenu } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { type Filtered, filterContacts, indexOfNamed } from "../contacts/contactLists.ts";

/** A list of people from which recipients are chosen. Most lists are loaded when they are first opened. */
export interface Source {
  name: string;
  nodes: readonly ContactNode[];
  load?: () => void;
  /** Whether a search includes the list while it is closed. */
  isSearched?: boolean;
}

const noNodes: readonly ContactNode[] = [];

interface Row {
  id: string;
  level: number;
  name: string;
  user?: ContactUser;
  /** Content of a group. */
  nodes?: readonly ContactNode[];
  isOpen?: boolean;
}

const rowHeight = 32;

/**
 * The people to whom a broadcast can be sent, in the lists in which the sender knows them. Someone who is in several
 * lists is chosen in all of them.
 */
export class Recipients {
  readonly element: HTMLElement;
  readonly chosen = new Set<number>();
  readonly #list: LongList<Row>;
  readonly #changed: () => void;
  readonly #applySearch: () => void;
  readonly #open = new Set<string>();
  /** Number of chosen people in each group. Cached, as counting thousands with each scroll step would be slow. */
  readonly #counts = new Map<readonly ContactNode[], number>();
  #sources: readonly Source[] = [];
  #filterText = "";
  #onlyChosen = false;
  #active = 0;

  /** `applySearch` applies a search text that was just typed. */
  constructor(changed: () => void, applySearch: () => void) {
    this.#changed = changed;
    this.#applySearch = applySearch;
    this.#list = new LongList<Row>(
      rowHeight,
      (row, index) => this.#draw(row, index),
      ({ id }) => id,
    );
    this.element = this.#list.element;
    this.element.role = "tree";
    this.element.ariaLabel = text("broadcast.recipients");
    this.element.ariaMultiSelectable = "true";
    this.element.addEventListener("keydown", (event) => this.#onKeydown(event));
    this.element.addEventListener("contextmenu", (event) => {
      event.preventDefault();
      const clicked = (event.target as HTMLElement).closest(".ov-recipient");
      const row = this.#list.items[Number(clicked?.id.replace("recipient-", ""))];
      // The menu applies to the people who are listed when it opens, not to a list that arrives later.
      this.#applySearch();
      // The menu key opens the menu of the active row.
      const reached = event.button < 0 && this.element.querySelector("[data-active]");
      if (reached) this.#menu(reached, this.#list.items[this.#active]);
      else this.#menu(event, row);
    });
  }

  set sources(sources: readonly Source[]) {
    this.#sources = sources;
    // Lists that were open the last time still are.
    for (const { name, load, isSearched } of sources) if (isSearched || this.#open.has(name)) load?.();
    this.refresh();
  }

  open(name: string): void {
    this.#open.add(name);
  }

  filter(text: string): void {
    this.#filterText = text;
    this.#active = -1;
    this.refresh();
  }

  get isEmpty(): boolean {
    return this.#list.items.length === 0;
  }

  get onlyChosen(): boolean {
    return this.#onlyChosen;
  }

  /** Whether only chosen people are listed. */
  set onlyChosen(only: boolean) {
    this.#onlyChosen = only;
    this.refresh();
  }

  refresh(): void {
    this.#counts.clear();
    const rows = this.#rows();
    const active = this.#list.items[this.#active]?.id;
    const isInView = this.#list.isInView(this.#active);
    // The same row stays active, even if a list is inserted above it.
    this.#active = Math.max(
      rows.findIndex(({ id }) => id === active),
      0,
    );
    this.#list.items = rows;
    if (isInView && this.element.matches(":focus-visible")) this.#list.reveal(this.#active);
    this.#changed();
  }

  /**
   * Called for the arrow down key in the search field. After a search, the first person becomes active, not a group.
   */
  focusRows(): void {
    const people = this.#list.items.map(({ user }) => user);
    if (this.#filterText) this.#active = Math.max(indexOfNamed(people, this.#filterText), 0);
    this.element.focus();
    this.#list.reveal(this.#active);
  }

  #rows(isFiltered = this.#filterText !== "" || this.#onlyChosen): Row[] {
    const rows: Row[] = [];
    for (const { name, nodes, load } of this.#sources) {
      const left = this.#filter(nodes);
      const found = left.get(undefined) ?? [];
      if (isFiltered && !found.length) continue;
      const isOpen = isFiltered || this.#open.has(name);
      rows.push({ id: name, level: 0, name, nodes, isOpen });
      if (isOpen && !load) this.#add(rows, name, found, left, 1, isFiltered);
    }
    return rows;
  }

  #filter(nodes: readonly ContactNode[]): Filtered["left"] {
    // The built-in robot and people without a number can't receive broadcasts.
    const isShown = ({ UIN = 0 }: ContactUser) => UIN > 0 && (!this.#onlyChosen || this.chosen.has(UIN));
    return filterContacts(nodes, { words: this.#filterText.split(/\s+/).filter(Boolean), isShown }).left;
  }

  #add(
    rows: Row[],
    path: string,
    nodes: readonly ContactNode[],
    left: Filtered["left"],
    level: number,
    isFiltered: boolean,
  ): void {
    for (const [index, node] of nodes.entries()) {
      if (!node.IsGroup) {
        rows.push({ id: `${path}/${index} ${node.UIN}`, level, name: node.DisplayName, user: node });
        continue;
      }
      const id = `${path}/${node.GroupID}`;
      const isOpen = isFiltered || this.#open.has(id);
      rows.push({ id, level, name: node.DisplayName, nodes: node.data, isOpen });
      if (isOpen) this.#add(rows, id, left.get(node) ?? [], left, level + 1, isFiltered);
    }
  }

  /** Returns the chosen people of a group, each of them once. */
  #chosenIn(nodes: readonly ContactNode[], found = new Set<number>()): Set<number> {
    if (!this.chosen.size) return found;
    for (const node of nodes) {
      if (node.IsGroup) this.#chosenIn(node.data, found);
      else if (this.chosen.has(Number(node.UIN))) found.add(Number(node.UIN));
    }
    return found;
  }

  #draw({ id, level, name, user, nodes = noNodes, isOpen }: Row, index: number): TemplateResult {
    const isChosen = user && this.chosen.has(Number(user.UIN));
    // Shows how many people are chosen inside, as the group may be closed.
    const inside = this.#counts.get(nodes) ?? this.#chosenIn(nodes).size;
    this.#counts.set(nodes, inside);
    const sign = user ? (isChosen ? "check-square" : "square-o") : `angle-${isOpen ? "down" : "right"}`;
    return html`<div
      id="recipient-${index}"
      class="ov-item ov-recipient"
      role="treeitem"
      aria-level=${level + 1}
      aria-selected=${isChosen === true}
      ?data-active=${index === this.#active}
      style="padding-inline-start: ${10 + level * 16}px"
      @click=${() => {
        this.#active = index;
        this.#choose({ id, user });
      }}
    >
      ${icon(`${sign} fa-fw`)}<span class="ov-cut" ?data-lead=${Boolean(user?.TeamLead)}>${name}</span>
      ${user ? html`<span class="ov-item-time">${user.UIN}</span>` : ""}
      ${inside ? html`<span class="ov-item-time">${icon("check-square")} ${inside}</span>` : ""}
    </div>`;
  }

  /** A click on a person adds or removes them. A click on a group opens or closes it. */
  #choose({ id, user }: Pick<Row, "id" | "user">): void {
    if (user) {
      const uin = Number(user.UIN);
      if (!this.chosen.delete(uin)) this.chosen.add(uin);
      this.#counts.clear();
      this.#list.draw();
      this.#changed();
      return;
    }
    if (!this.#open.delete(id)) {
      this.#open.add(id);
      this.#sources.find(({ name }) => name === id)?.load?.();
    }
    this.refresh();
  }

  #onKeydown(event: KeyboardEvent): void {
    if (event.ctrlKey || event.altKey || event.metaKey) return;
    const row = this.#list.items[this.#active];
    const next = this.#list.step(event.key, this.#active);
    if (next !== undefined) {
      this.#active = next;
      this.#list.reveal(next);
    } else if ((event.key === " " || event.key === "Enter") && row) {
      this.#choose(row);
    } else {
      return;
    }
    event.preventDefault();
  }

  /** Returns all people in the lists, or in a group. During a search, only those that were found. */
  #peopleIn(group?: Row): Set<number> {
    const inside = this.#rows(true).filter(({ id, user }) => user && (!group || id.startsWith(`${group.id}/`)));
    return new Set(inside.map(({ user }) => Number(user?.UIN)));
  }

  /** Opens the menu that selects several people at once: those of a group, or all. */
  #menu(place: MenuPlace, row?: Row): void {
    const group = row?.user ? undefined : row;
    const affected = this.#peopleIn(group);
    // The people of this group have to be loaded first.
    if (group && !affected.size) {
      this.#choose(group);
      return;
    }
    const inView = new Set(this.#list.items.map(({ user }) => Number(user?.UIN)));
    const list = {
      // Only selects people who are in view. A closed group has its own menu.
      all: () => [...affected].filter((uin) => group || inView.has(uin) || this.chosen.has(uin)),
      selected: () => [...this.chosen].filter((uin) => affected.has(uin)),
      select: (uins: readonly number[]) => {
        // People who don't match the search keep their state.
        for (const uin of affected) this.chosen.delete(uin);
        for (const uin of uins) this.chosen.add(uin);
        this.refresh();
      },
    };
    openMenu(ovService.ContextMenu(list), place);
  }
}
