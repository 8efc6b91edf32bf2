import { html, type TemplateResult } from "lit";
import type { ContactNode, ContactUser } from "../../../modules/ovtools/ovService/ovServiceChatTools.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { icon } from "../../ui/elements.ts";
import { LongList } from "../../ui/longList.ts";
import { type MenuPlace, openMenu } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { type Filtered, filterContacts } from "../contacts/contactLists.ts";

/** A list of people from which recipients are chosen. Most are fetched when they are first opened. */
export interface Source {
  name: string;
  nodes: readonly ContactNode[];
  load?: () => void;
  /** The search goes through it also while it is closed. */
  isSearched?: boolean;
}

const nobody: readonly ContactNode[] = [];

interface Row {
  id: string;
  level: number;
  name: string;
  user?: ContactUser;
  /** Of a group. */
  nodes?: readonly ContactNode[];
  isOpen?: boolean;
}

const rowHeight = 32;

/** The people whom a broadcast can go to, in the lists where the sender knows them. Each is chosen once, wherever he stands. */
export class Recipients {
  readonly element: HTMLElement;
  readonly chosen = new Set<number>();
  readonly #list: LongList<Row>;
  readonly #changed: () => void;
  readonly #open = new Set<string>();
  /** How many are chosen in each group: to count thousands at each step of the wheel would take too long. */
  readonly #counts = new Map<readonly ContactNode[], number>();
  #sources: readonly Source[] = [];
  #wanted = "";
  #onlyChosen = false;
  #active = 0;

  constructor(changed: () => void) {
    this.#changed = changed;
    this.#list = new LongList<Row>(
      rowHeight,
      (row, index) => this.#draw(row, index),
      ({ id }) => id,
    );
    this.element = this.#list.element;
    this.element.role = "tree";
    this.element.ariaLabel = text("broadcast.recipients");
    this.element.ariaMultiSelectable = "true";
    this.element.addEventListener("keydown", (event) => this.#press(event));
    this.element.addEventListener("contextmenu", (event) => {
      event.preventDefault();
      // The menu key means the row that the keys have reached.
      const reached = event.button < 0 && this.element.querySelector("[data-active]");
      const row = reached || (event.target as HTMLElement).closest(".ov-recipient");
      this.#menu(reached || event, this.#list.items[Number(row?.id.replace("recipient-", ""))]);
    });
  }

  set sources(sources: readonly Source[]) {
    this.#sources = sources;
    // What was open the last time still is.
    for (const { name, load, isSearched } of sources) if (isSearched || this.#open.has(name)) load?.();
    this.refresh();
  }

  open(name: string): void {
    this.#open.add(name);
  }

  filter(text: string): void {
    this.#wanted = text;
    this.#active = -1;
    this.refresh();
  }

  get isEmpty(): boolean {
    return this.#list.items.length === 0;
  }

  get onlyChosen(): boolean {
    return this.#onlyChosen;
  }

  /** Leaves out who is not chosen. */
  set onlyChosen(only: boolean) {
    this.#onlyChosen = only;
    this.refresh();
  }

  refresh(): void {
    this.#counts.clear();
    const rows = this.#rows();
    const active = this.#list.items[this.#active]?.id;
    const isInView = this.#list.isInView(this.#active);
    // The keys stay with whom they have reached, also when a list comes in above him.
    this.#active = Math.max(
      rows.findIndex(({ id }) => id === active),
      0,
    );
    this.#list.items = rows;
    if (isInView && this.element.matches(":focus-visible")) this.#list.reveal(this.#active);
    this.#changed();
  }

  /** For the arrow down in the field above. Who searches looks for a person. */
  focusRows(): void {
    const firstPerson = this.#list.items.findIndex(({ user }) => user);
    if (this.#wanted) this.#active = Math.max(firstPerson, 0);
    this.element.focus();
    this.#list.reveal(this.#active);
  }

  #rows(isFiltered = this.#wanted !== "" || this.#onlyChosen): Row[] {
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
    // The robot, and whoever has no number, can't get any.
    const isShown = ({ UIN = 0 }: ContactUser) => UIN > 0 && (!this.#onlyChosen || this.chosen.has(UIN));
    return filterContacts(nodes, { words: this.#wanted.split(/\s+/).filter(Boolean), isShown }).left;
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

  /** Whoever stands there more than once gets it once. */
  #chosenIn(nodes: readonly ContactNode[], found = new Set<number>()): Set<number> {
    if (!this.chosen.size) return found;
    for (const node of nodes) {
      if (node.IsGroup) this.#chosenIn(node.data, found);
      else if (this.chosen.has(Number(node.UIN))) found.add(Number(node.UIN));
    }
    return found;
  }

  #draw({ id, level, name, user, nodes = nobody, isOpen }: Row, index: number): TemplateResult {
    const isChosen = user && this.chosen.has(Number(user.UIN));
    // Nobody is chosen unseen, be it in a closed group.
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
        this.#choose({ id, level, name, ...(user && { user }) });
      }}
    >
      ${icon(`${sign} fa-fw`)}<span class="ov-cut" ?data-lead=${Boolean(user?.TeamLead)}>${name}</span>
      ${user ? html`<span class="ov-item-time">${user.UIN}</span>` : ""}
      ${inside ? html`<span class="ov-item-time">${icon("check-square")} ${inside}</span>` : ""}
    </div>`;
  }

  /** A click on a person chooses him or no longer; one on a group opens or closes it. */
  #choose({ id, user }: Row): void {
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

  #press(event: KeyboardEvent): void {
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

  /** All that are there, wherever they stand, or all of a group; of a search all that were found. */
  #everybody(group?: Row): Set<number> {
    const inside = this.#rows(true).filter(({ id, user }) => user && (!group || id.startsWith(`${group.id}/`)));
    return new Set(inside.map(({ user }) => Number(user?.UIN)));
  }

  /** On a group it is about the people in there. */
  #menu(place: MenuPlace, row?: Row): void {
    const group = row?.user ? undefined : row;
    const meant = this.#everybody(group);
    // Its people are still to be fetched.
    if (group && !meant.size) {
      this.#choose(group);
      return;
    }
    const inView = new Set(this.#list.items.map(({ user }) => Number(user?.UIN)));
    const list = {
      // Nobody is chosen unseen: whoever means a closed group, too, has its own menu for that.
      all: () => [...meant].filter((uin) => group || inView.has(uin) || this.chosen.has(uin)),
      selected: () => [...this.chosen].filter((uin) => meant.has(uin)),
      select: (uins: readonly number[]) => {
        // Whom a search leaves out stays as he is.
        for (const uin of meant) this.chosen.delete(uin);
        for (const uin of uins) this.chosen.add(uin);
        this.refresh();
      },
    };
    openMenu(ovService.ContextMenu(list), place);
  }
}
