import { html, render, type TemplateResult } from "lit";
import type { ContactGroup, ContactNode, ContactUser } from "../../../modules/ovtools/ovService/ovServiceChatTools.ts";
import { type Content, icon } from "../../ui/elements.ts";
import { LongList } from "../../ui/longList.ts";
import type { MenuPlace } from "../../ui/overlays.ts";
import { personPicture } from "../../ui/person.ts";
import { findOnly } from "../../ui/searchKey.ts";
import { type Filtered, filterContacts, indexOfNamed } from "./contactLists.ts";

/** The stored state of a tree: the IDs of its open groups. */
export interface TreeState {
  open?: string[];
}

/** A tree with up to this many rows is fully open when it is shown for the first time. */
const maxInitiallyOpenRows = 100;
/** In pixels, as in contacts.css. */
const rowHeight = 34;

interface TreeOptions {
  id: string;
  label: string;
  stateOf(uin: number): number;
  /** Whether to hide offline people. A search finds them nevertheless. */
  onlyOnline?(): boolean;
  openPrivate(uin: number): void;
  /** Called for the row that was just selected. */
  openMenu?(node: ContactNode, place: MenuPlace): void;
  /** Called when the user has opened or closed a group. */
  changeState(): void;
  /** Called when the user types while the tree has the focus. */
  find(): void;
  /** Returns what is shown instead of an empty tree. */
  emptyContent(): Content;
}

interface Row {
  node: ContactNode;
  level: number;
}

/**
 * A tree of people and groups, for organisations with tens of thousands of people. Presence marks update themselves
 * through their CSS class.
 */
export class ContactTree {
  readonly element = document.createElement("div");
  readonly #options: TreeOptions;
  readonly #list: LongList<Row>;
  readonly #emptyContent = document.createElement("div");
  #roots: ContactNode[] = [];
  /** IDs of the open groups: in the whole tree, and in search results. */
  #open = new Set<string>();
  #openFound = new Set<string>();
  #words: string[] = [];
  #filtered: Filtered | undefined;
  #selected: ContactNode | undefined;

  constructor(options: TreeOptions) {
    this.#options = options;
    this.#list = new LongList(
      rowHeight,
      (row, index) => this.#row(row, index),
      ({ node }) => node,
    );
    const { element: tree } = this.#list;
    tree.id = options.id;
    tree.classList.add("ov-contact-rows");
    tree.role = "tree";
    tree.ariaLabel = options.label;
    tree.addEventListener("click", (event) => this.#activate(this.#nodeAt(event)));
    tree.addEventListener("contextmenu", (event) => this.#openMenu(event));
    tree.addEventListener("keydown", (event) => this.#press(event));
    this.element.className = "ov-contacts";
    this.#emptyContent.className = "ov-contacts-nobody";
    this.element.append(tree, this.#emptyContent);
  }

  get selected(): ContactNode | undefined {
    return this.#selected;
  }

  /** Replaces the whole tree. Open groups stay open unless a state is given. */
  load(roots: ContactNode[], state?: TreeState | "first"): void {
    this.#roots = roots;
    const groups: string[] = [];
    const selected = this.#selected;
    this.#selected = undefined;
    let rows = 0;
    const collect = (nodes: readonly ContactNode[]) => {
      rows += nodes.length;
      for (const node of nodes) {
        if (selected && node.id === selected.id) this.#selected = node;
        if (!node.IsGroup) continue;
        groups.push(idOf(node));
        collect(node.data);
      }
    };
    collect(roots);
    if (state === "first") this.#open = new Set(rows <= maxInitiallyOpenRows ? groups : []);
    else if (state) this.#open = new Set([state.open ?? []].flat().map(String));
    this.refresh();
  }

  /** Shows the people who match the text, which comes from `searchKey`. An empty text shows everyone. */
  filter(text: string): void {
    this.#words = text.split(/\s+/).filter(Boolean);
    this.refresh();
    this.#list.reveal(text ? 0 : Math.max(this.#selectedIndex, 0));
    // Enter opens the person who looks selected, not the one who was opened last.
    if (text) this.#select(Math.max(this.#firstPerson, 0));
  }

  /** Applies the filters again. */
  refresh(): void {
    const { onlyOnline, stateOf, emptyContent } = this.#options;
    const isOnline = (user: ContactUser) => stateOf(user.UIN ?? 0) >= 0;
    const words = this.#words;
    // A search also finds people who are offline.
    const isShown = words.length ? () => true : isOnline;
    this.#filtered = words.length || onlyOnline?.() ? filterContacts(this.#roots, { words, isShown }) : undefined;
    this.#openFound = new Set(this.#filtered?.open.map(idOf));
    this.#listRows();
    this.#emptyContent.hidden = this.#list.items.length > 0;
    render(emptyContent(), this.#emptyContent);
  }

  getState(): TreeState {
    return { open: [...this.#open] };
  }

  /** Opens the person found, or the selected one of several if they were listed. Called for Enter in the search field. */
  openFound(isListed: boolean): void {
    const { items } = this.#list;
    const people = items.flatMap(({ node }) => (node.IsGroup ? [] : node));
    const selected = items[this.#selectedIndex] ?? items[this.#firstPerson];
    this.#activate(isListed ? selected?.node : findOnly(people, this.#words.join(" ")));
  }

  /** Called for the down arrow in the search field. */
  focusRows(): void {
    this.#list.element.focus();
    if (this.#selectedIndex < 0) this.#select(0);
  }

  toggle(group: ContactGroup, open = !this.#isOpen(group)): void {
    // Groups that were opened in search results aren't stored.
    const groups = this.#words.length ? this.#openFound : this.#open;
    if (open) groups.add(idOf(group));
    else groups.delete(idOf(group));
    this.#listRows();
    if (groups === this.#open) this.#options.changeState();
  }

  #listRows(): void {
    const rows: Row[] = [];
    const add = (nodes: readonly ContactNode[], level: number) => {
      for (const node of nodes) {
        rows.push({ node, level });
        if (node.IsGroup && this.#isOpen(node)) add(this.#inside(node), level + 1);
      }
    };
    add(this.#inside(undefined), 0);
    this.#list.items = rows;
  }

  #isOpen(group: ContactGroup): boolean {
    return (this.#words.length ? this.#openFound : this.#open).has(idOf(group));
  }

  #inside(group: ContactGroup | undefined): readonly ContactNode[] {
    return this.#filtered ? (this.#filtered.left.get(group) ?? []) : (group?.data ?? this.#roots);
  }

  get #firstPerson(): number {
    const people = this.#list.items.map(({ node }) => (node.IsGroup ? undefined : node));
    return indexOfNamed(people, this.#words.join(" "));
  }

  get #selectedIndex(): number {
    return this.#list.items.findIndex(({ node }) => node === this.#selected);
  }

  #select(index: number): void {
    this.#selected = this.#list.items[index]?.node;
    this.#list.reveal(index);
  }

  #activate(node: ContactNode | undefined): void {
    if (!node) return;
    this.#selected = node;
    this.#list.draw();
    if (node.IsGroup) this.toggle(node);
    else if (node.UIN !== undefined) this.#options.openPrivate(node.UIN);
  }

  #nodeAt({ target }: Event): ContactNode | undefined {
    const row = (target as Element).closest<HTMLElement>(".ov-contact");
    return row ? this.#list.items[Number(row.dataset.index)]?.node : undefined;
  }

  #openMenu(event: MouseEvent): void {
    event.preventDefault();
    const node = this.#nodeAt(event);
    // The menu key refers to the selected row, wherever the mouse is.
    const row = node ? undefined : this.#list.element.querySelector(".ov-contact[aria-selected=true]");
    if (node) this.#selected = node;
    this.#list.draw();
    if (this.#selected && (node || row)) this.#options.openMenu?.(this.#selected, row ?? event);
  }

  #press(event: KeyboardEvent): void {
    if (event.ctrlKey || event.altKey || event.metaKey) return;
    const at = this.#selectedIndex;
    const { items } = this.#list;
    const { node, level = 0 } = items[at] ?? {};
    const to = this.#list.step(event.key, at);
    if (to !== undefined) this.#select(to);
    else if (event.key === "Enter" || event.key === " ") this.#activate(node);
    else if (event.key === "ArrowRight") {
      if (node?.IsGroup && !this.#isOpen(node)) this.toggle(node, true);
      else if (node?.IsGroup) this.#select(Math.min(at + 1, items.length - 1));
    } else if (event.key === "ArrowLeft") {
      if (node?.IsGroup && this.#isOpen(node)) this.toggle(node, false);
      else if (level) this.#select(items.findLastIndex((row, index) => index < at && row.level < level));
    } else {
      // This focuses the search field, which then gets the typed character.
      if (event.key.length === 1) this.#options.find();
      return;
    }
    event.preventDefault();
    event.stopPropagation();
  }

  #row({ node, level }: Row, index: number): TemplateResult {
    const name = html`<span class="ov-cut">${node.DisplayName}</span>`;
    const isSelected = node === this.#selected;
    if (node.IsGroup) {
      const isOpen = this.#isOpen(node);
      return html`<div
        class="ov-contact group"
        role="treeitem"
        id="${this.#options.id}-${index}"
        data-index=${index}
        ?data-active=${isSelected}
        style="--level: ${level}"
        aria-level=${level + 1}
        aria-expanded=${isOpen}
        aria-selected=${isSelected}
      >
        ${icon(isOpen ? "angle-down" : "angle-right")}${name}
      </div>`;
    }
    const uin = node.UIN ?? 0;
    return html`<div
      class="ov-contact"
      role="treeitem"
      id="${this.#options.id}-${index}"
      data-index=${index}
      ?data-active=${isSelected}
      style="--level: ${level}"
      title="${node.DisplayName}, UIN: ${uin}"
      aria-level=${level + 1}
      aria-selected=${isSelected}
    >
      ${personPicture(uin, node.DisplayName, this.#options.stateOf(uin), "small")}${name}
    </div>`;
  }
}

function idOf({ id }: ContactNode): string {
  return String(id);
}
