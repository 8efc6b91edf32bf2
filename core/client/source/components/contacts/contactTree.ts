import "@vaadin/grid";
import type { Grid, GridItemModel } from "@vaadin/grid";
import type { GridColumn } from "@vaadin/grid/vaadin-grid-column.js";
import { html, render, type TemplateResult } from "lit";
import type { ContactGroup, ContactNode, ContactUser } from "../../../modules/ovtools/ovService/ovServiceChatTools.ts";
import { personPicture } from "../../ui/person.ts";
import { type Content, icon } from "../../ui/pieces.ts";
import { type Filtered, filterContacts } from "./contactLists.ts";

/** What is kept of a tree: the groups that are open, by the ids of their rows. */
export interface TreeState {
  open?: string[];
}

/** So few rows are seen at once; who comes for the first time finds such a tree open. */
const fewRows = 100;

export interface TreeOptions {
  id: string;
  label: string;
  stateOf(uin: number): number;
  /** Leaves out who is not there. */
  onlyOnline?(): boolean;
  openPrivate(uin: number): void;
  /** For the row that was just selected. */
  openMenu?(node: ContactNode, event: MouseEvent): void;
  /** The user has opened or closed a group. */
  changeState(): void;
  /** Somebody types while the tree has the focus. */
  find(): void;
  /** What stands in place of an empty tree. */
  nobody(): Content;
}

/**
 * People in their groups. Only the rows in view are drawn, so that an organisation of tens of thousands opens as fast as
 * a small one. The marks of the presence change by themselves, through their class.
 */
export class ContactTree {
  readonly element: Grid<ContactNode> = document.createElement("vaadin-grid") as Grid<ContactNode>;
  readonly #options: TreeOptions;
  readonly #nobody = document.createElement("div");
  #roots: ContactNode[] = [];
  /** Groups by the id of their row. */
  readonly #groups = new Map<string, ContactGroup>();
  #open = new Set<string>();
  #words: string[] = [];
  #filtered: Filtered | undefined;

  constructor(options: TreeOptions) {
    this.#options = options;
    const grid = this.element;
    grid.id = options.id;
    grid.className = "ov-contacts";
    grid.setAttribute("theme", "no-border no-row-borders");
    grid.accessibleName = options.label;
    grid.itemIdPath = "id";
    grid.itemHasChildrenPath = "folder";
    grid.pageSize = 200;
    grid.size = 0;
    const column = document.createElement("vaadin-grid-column") as GridColumn<ContactNode>;
    column.renderer = (cell, _column, model) => render(this.#row(model), cell);
    this.#nobody.slot = "empty-state";
    grid.append(column, this.#nobody);
    grid.dataProvider = ({ page, pageSize, parentItem }, done) => {
      const nodes = this.#inside(parentItem as ContactGroup | undefined);
      done(nodes.slice(page * pageSize, (page + 1) * pageSize), nodes.length);
    };
    grid.addEventListener("click", (event) => this.#activate(this.#nodeAt(event)));
    grid.addEventListener("contextmenu", (event) => this.#openMenu(event));
    grid.addEventListener("keydown", (event) => this.#press(event), { capture: true });
  }

  get selected(): ContactNode | undefined {
    return this.element.selectedItems[0];
  }

  /** Takes a tree in place of the present one. What was open stays open, unless a state says otherwise. */
  load(roots: ContactNode[], state?: TreeState | "first"): void {
    this.#roots = roots;
    this.#groups.clear();
    let rows = 0;
    const collect = (nodes: readonly ContactNode[]) => {
      rows += nodes.length;
      for (const node of nodes) {
        if (!node.IsGroup) continue;
        this.#groups.set(String(node.id), node);
        collect(node.data);
      }
    };
    collect(roots);
    if (state === "first") this.#open = new Set(rows <= fewRows ? this.#groups.keys() : []);
    else if (state) this.#open = new Set([state.open ?? []].flat().map(String));
    this.refresh();
  }

  /** Shows who is found by the text, which is in lower case; all for an empty one. */
  filter(text: string): void {
    this.#words = text.split(/\s+/).filter(Boolean);
    this.refresh();
    this.element.scrollToIndex(0);
  }

  /** Applies the filters again. */
  refresh(): void {
    const { onlyOnline, stateOf } = this.#options;
    const isOnline = (user: ContactUser) => stateOf(Number(user.UIN)) >= 0;
    const isShown = onlyOnline?.() ? isOnline : () => true;
    const words = this.#words;
    this.#filtered = words.length || onlyOnline?.() ? filterContacts(this.#roots, { words, isShown }) : undefined;
    const isOpen = (group: ContactGroup) => this.#open.has(String(group.id));
    this.element.expandedItems =
      this.#filtered && words.length ? this.#filtered.open : [...this.#groups.values()].filter(isOpen);
    this.element.size = this.#inside(undefined).length;
    this.element.clearCache();
    render(this.#options.nobody(), this.#nobody);
  }

  getState(): TreeState {
    return { open: [...this.#open] };
  }

  /** The first person in view, for Enter in the field above. */
  openFirst(): void {
    const first = (nodes: readonly ContactNode[]): ContactNode | undefined => {
      for (const node of nodes) {
        const found = node.IsGroup ? this.#isOpen(node) && first(this.#inside(node)) : node;
        if (found) return found;
      }
      return;
    };
    this.#activate(first(this.#inside(undefined)));
  }

  /** For the arrow down in the field above. */
  focusRows(): void {
    this.element.shadowRoot?.querySelector<HTMLElement>("#items [part~=body-cell][tabindex='0']")?.focus();
  }

  #activate(node: ContactNode | undefined): void {
    if (!node) return;
    this.element.selectedItems = [node];
    if (node.IsGroup) this.toggle(node);
    else if (node.UIN !== undefined) this.#options.openPrivate(Number(node.UIN));
  }

  toggle(group: ContactGroup, open = !this.#isOpen(group)): void {
    if (open) this.element.expandItem(group);
    else this.element.collapseItem(group);
    // What a search has opened closes with it.
    if (this.#words.length) return;
    if (open) this.#open.add(String(group.id));
    else this.#open.delete(String(group.id));
    this.#options.changeState();
  }

  #isOpen(group: ContactGroup): boolean {
    return this.element.expandedItems.some(({ id }) => id === group.id);
  }

  #inside(group: ContactGroup | undefined): readonly ContactNode[] {
    return this.#filtered ? (this.#filtered.left.get(group) ?? []) : (group?.data ?? this.#roots);
  }

  #nodeAt(event: Event): ContactNode | undefined {
    return this.element.getEventContext(event).item;
  }

  #openMenu(event: MouseEvent): void {
    event.preventDefault();
    const node = this.#nodeAt(event);
    if (!node) return;
    this.element.selectedItems = [node];
    this.#options.openMenu?.(node, event);
  }

  #press(event: KeyboardEvent): void {
    if (event.ctrlKey || event.altKey || event.metaKey) return;
    const node = this.#nodeAt(event);
    if (event.key === "Enter") this.#activate(node);
    else if (event.key === "ArrowRight" || event.key === "ArrowLeft") {
      const open = event.key === "ArrowRight";
      if (node?.IsGroup && this.#isOpen(node) !== open) this.toggle(node, open);
    } else {
      // The letter itself still arrives, in the field that has the focus by then.
      if (event.key.length === 1 && event.key !== " ") this.#options.find();
      return;
    }
    event.preventDefault();
    event.stopPropagation();
  }

  #row({ item, level = 0, expanded, selected }: GridItemModel<ContactNode>): TemplateResult {
    const name = html`<span class="ov-cut">${item.DisplayName}</span>`;
    if (item.IsGroup) {
      return html`<div class="ov-contact group" style="--level: ${level}" ?data-selected=${selected}>
        ${icon(expanded ? "angle-down" : "angle-right")}${name}
      </div>`;
    }
    const uin = Number(item.UIN);
    const state = this.#options.stateOf(uin);
    const tooltip = `${item.DisplayName}, UIN: ${uin}`;
    return html`<div class="ov-contact" style="--level: ${level}" title=${tooltip} ?data-selected=${selected}>
      ${personPicture(uin, item.DisplayName, state, "small")}${name}
    </div>`;
  }
}
