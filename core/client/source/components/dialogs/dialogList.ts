import { html, nothing, type TemplateResult } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { draggedDialog } from "../../service/dialogIds.ts";
import { ovConst } from "../../service/ovConst.ts";
import { type Content, icon, itemContent } from "../../ui/elements.ts";
import { LongList } from "../../ui/longList.ts";
import type { MenuPlace } from "../../ui/overlays.ts";
import { conferencePicture, isWebVisitor, nameWithoutMark, personPicture } from "../../ui/person.ts";
import { scheduleIdleDraw } from "../../ui/scheduleDraw.ts";
import { text } from "../../ui/texts.ts";
import { shortTime } from "../../ui/times.ts";
import { isMouseMoving } from "../../ui/userActivity.ts";
import type { ConferenceItem, DialogItem, DialogRows, PrivateItem } from "./dialogRows.ts";
import { previewText } from "./preview.ts";

/** In pixels, as in dialogs.css. */
export const rowHeight = 52;

interface ListOptions<T extends DialogItem> {
  id: string;
  label: string;
  content(item: T): TemplateResult;
  open(item: T): void;
  openMenu?(item: T, place: MenuPlace): void;
  /** Whether the dialog is visible to the user. */
  isSeen?(item: T): boolean;
  doubleClick?(item: T): void;
}

/** State of the list as a whole. */
interface ListState<T> {
  items: readonly T[];
  selected: string;
  /** Row IDs of dialogs with content that could not be sent. */
  unsent: ReadonlySet<string>;
  canDrag?: boolean;
}

/** A list of dialogs. The arrow keys go through it without opening any; Enter or Space opens one. */
export class DialogList<T extends DialogItem> {
  readonly element: HTMLElement;
  readonly #list: LongList<T>;
  readonly #options: ListOptions<T>;
  #state: ListState<T> = { items: [], selected: "", unsent: new Set() };
  /**
   * Row IDs: the one that the user has selected by keyboard, and the active one, which is at first that of the open
   * dialog.
   */
  #wanted = "";
  #active = "";
  readonly #arrangeWhenIdle = scheduleIdleDraw(() => this.#arrange(), 0);

  constructor(options: ListOptions<T>) {
    this.#options = options;
    this.#list = new LongList(
      rowHeight,
      (item) => this.#row(item),
      ({ id }) => id,
    );
    const { element } = this.#list;
    this.element = element;
    element.id = options.id;
    element.classList.add("ov-rows");
    element.role = "listbox";
    element.ariaLabel = options.label;
    const on = (name: "click" | "dblclick", act: (item: T) => void) =>
      element.addEventListener(name, (event) => {
        const item = this.#itemAt(event);
        if (item) act(item);
      });
    let wasSeen = false;
    element.addEventListener("click", (event) => {
      const item = this.#itemAt(event);
      if (event.detail < 2) wasSeen = item !== undefined && options.isSeen?.(item) === true;
    });
    on("click", options.open);
    // If the first click has opened the dialog, that was all the user wanted.
    on("dblclick", (item) => wasSeen && options.doubleClick?.(item));
    element.addEventListener("contextmenu", (event) => this.#openMenu(event));
    element.addEventListener("dragstart", dragPerson);
    element.addEventListener("keydown", (event) => this.#press(event));
    // When the focus returns, the keys start at the open dialog.
    element.addEventListener("focusout", ({ relatedTarget }) => {
      // The menu of a row returns the focus to it.
      if ((relatedTarget as Element | null)?.matches("vaadin-context-menu-item")) return;
      this.#wanted = "";
      this.draw(this.#state);
    });
  }

  draw(state: ListState<T>): void {
    const { items, selected } = state;
    const isThere = (wanted: string) => items.some(({ id }) => id === wanted);
    this.#active = [this.#wanted, selected].find(isThere) ?? items[0]?.id ?? "";
    this.#state = state;
    // A dialog that the user has just found elsewhere moves to the top at once.
    const isFound = isThere(selected) && !this.#list.items.some(({ id }) => id === selected);
    if (isMouseMoving() && !isFound) {
      this.#arrangeWhenIdle();
      this.#list.items = this.#keepOrder(items);
    } else this.#arrange();
  }

  #arrange(): void {
    const { items, selected } = this.#state;
    // The browser keeps the visible rows of a scrolled list in place, so a new first row would be out of view.
    const [first] = items;
    const before = this.#list.items.findIndex(({ id }) => id === first?.id);
    // The list follows the open dialog to the top when the user answers there. Messages of others don't scroll a list
    // that the user is looking through.
    const isAnswer = first?.id === selected && ovService.IM("UID" in first ? first.LastSpeaker : first.Speaker);
    const isSeen = this.#list.isInView(0) || (isAnswer && this.#list.isInView(before));
    this.#list.items = items;
    if (before !== 0 && isSeen) this.#list.toTop();
  }

  /**
   * Keeps the order of the rows while the mouse moves. If a message moved another dialog under the mouse before a
   * click, the next text would go to the wrong people.
   */
  #keepOrder(items: readonly T[]): readonly T[] {
    const positions = new Map(this.#list.items.map(({ id }, position) => [id, position]));
    const positionOf = ({ id }: T) => positions.get(id) ?? positions.size;
    return items.toSorted((a, b) => positionOf(a) - positionOf(b));
  }

  reveal(id: string): void {
    const index = this.#list.items.findIndex((item) => item.id === id);
    if (index >= 0) this.#list.reveal(index);
  }

  #itemAt({ target }: Event): T | undefined {
    const row = (target as Element).closest("[role=option]");
    return this.#state.items.find(({ id }) => id === row?.id);
  }

  #openMenu(event: MouseEvent): void {
    const clicked = this.#itemAt(event);
    // The menu key refers to the active row, and a click beside the rows to none.
    const row = clicked || event.button === 2 ? null : document.getElementById(this.#active);
    const item = clicked ?? this.#state.items.find(({ id }) => id === row?.id);
    if (item) this.#options.openMenu?.(item, row ?? { x: event.clientX, y: event.clientY });
  }

  #press(event: KeyboardEvent): void {
    if (event.ctrlKey || event.altKey || event.metaKey) return;
    const { items } = this.#list;
    const at = items.findIndex(({ id }) => id === this.#active);
    const to = this.#list.step(event.key, at);
    const item = items[to ?? at];
    if (!item || (to === undefined && event.key !== "Enter" && event.key !== " ")) return;
    event.preventDefault();
    if (to === undefined) {
      this.#options.open(item);
      return;
    }
    this.#wanted = item.id;
    this.#active = item.id;
    this.#list.reveal(to);
  }

  #row(item: T): TemplateResult {
    const { selected, unsent, canDrag } = this.#state;
    return html`<div
      class="ov-item"
      role="option"
      id=${item.id}
      aria-selected=${item.id === selected}
      ?data-active=${item.id === this.#active}
      title=${tooltip(item)}
      draggable=${canDrag ? "true" : nothing}
    >
      ${this.#options.content(item)}${unsent.has(item.id) ? unsentMark() : nothing}
    </div>`;
  }
}

function unsentMark(): TemplateResult {
  const label = text("unsent.mark");
  return html`<span class="ov-unsent" role="img" title=${label} aria-label=${label}>${icon("exclamation-circle")}</span>`;
}

export function conferenceContent(root: RootScope, rows: DialogRows): (item: ConferenceItem) => TemplateResult {
  return (item) => {
    const { Name, State, userCount, LastMsgType, LastSpeaker, Badge } = item;
    const title = html`${State ? icon("microphone") : nothing} ${Name}
      ${userCount ? html`<span class="ov-members" title=${text("members.online", userCount)}>(${userCount})</span>` : nothing}`;
    return itemContent({
      picture: conferencePicture(item.UID),
      title,
      line:
        LastMsgType === -1 ? "" : html`${speaker(root, LastSpeaker)}${previewText(LastMsgType, item.LastMsgCutText)}`,
      time: writtenTime(item),
      count: rows.isRead(item.id) ? 0 : Badge,
    });
  };
}

function speaker(root: RootScope, uin: number): Content {
  if (uin <= 0) return nothing;
  if (ovService.IM(uin)) return text("dialogs.you");
  const name = root.getDisplayName(uin);
  return name ? `${name}: ` : nothing;
}

export function privateContent(item: PrivateItem): TemplateResult {
  const { UIN, Name, Speaker, onlineState, MsgType, MsgCut, Badge } = item;
  const name = nameWithoutMark(Name);
  const isOffline = onlineState === ovConst.states.offline;
  return itemContent({
    picture: html`<span class=${isOffline ? "ov-away" : ""}>${personPicture(UIN, name, onlineState)}</span>`,
    title: html`${isWebVisitor(Name) ? html`<b class="ov-web-mark">W</b> ` : nothing}${name}`,
    line: html`${ovService.IM(Speaker) ? text("dialogs.you") : nothing}${previewText(MsgType, MsgCut)}`,
    time: writtenTime(item),
    count: Badge,
  });
}

function tooltip(item: DialogItem): string {
  if ("UID" in item) return item.Name;
  const offline = item.onlineState === ovConst.states.offline ? `, ${text("state.offline")}` : "";
  return `${nameWithoutMark(item.Name)}, UIN: ${item.UIN}${offline}`;
}

function writtenTime({ time }: DialogItem): string {
  return time ? shortTime(new Date(time)) : "";
}

/** Only called for rows that can be dragged. */
function dragPerson(event: DragEvent): void {
  const row = (event.target as Element).closest("[role=option]");
  if (row) event.dataTransfer?.setData(draggedDialog, row.id.replace(/^d/, ""));
}
