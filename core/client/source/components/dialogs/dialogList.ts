import { html, nothing, type TemplateResult } from "lit";
import { guard } from "lit/directives/guard.js";
import { repeat } from "lit/directives/repeat.js";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { conferencePicture, isWebVisitor, nameWithoutMark, personPicture } from "../../ui/person.ts";
import { type Content, icon, itemContent } from "../../ui/pieces.ts";
import { rowKeys } from "../../ui/rowKeys.ts";
import { text } from "../../ui/texts.ts";
import { shortTime } from "../../ui/times.ts";
import type { ConferenceItem, DialogItem, DialogRows, PrivateItem } from "./dialogRows.ts";
import { previewText } from "./preview.ts";

/** What can be done with a row, by its id. */
export interface RowActions {
  open(id: string): void;
  openMenu?(id: string, event: MouseEvent): void;
  doubleClick?(id: string): void;
}

interface List<T extends DialogItem> {
  id: string;
  label: string;
  items: readonly T[];
  selected: string;
  /** Dialogs in which something waits that could not be sent, by the ids of their rows. */
  unsent: ReadonlySet<string>;
  actions: RowActions;
  content(item: T): TemplateResult;
  hidden?: boolean;
  draggable?: boolean;
}

/** A list of dialogs. Only rows whose item has changed are drawn again. */
export function dialogList<T extends DialogItem>(list: List<T>): TemplateResult {
  const { items, selected, unsent, actions } = list;
  const focusable = items.some(({ id }) => id === selected) ? selected : items[0]?.id;
  const today = new Date().toDateString();
  const on = (action: ((id: string, event: MouseEvent) => void) | undefined) => (event: MouseEvent) => {
    const row = (event.target as Element).closest("[role=option]");
    if (row) action?.(row.id, event);
  };
  const row = (item: T) => html`<div
    class="ov-item"
    role="option"
    id=${item.id}
    aria-selected=${item.id === selected}
    tabindex=${item.id === focusable ? 0 : -1}
    title=${tooltip(item)}
    draggable=${list.draggable ? "true" : nothing}
  >
    ${list.content(item)}${unsent.has(item.id) ? unsentMark() : nothing}
  </div>`;
  return html`<div
    id=${list.id}
    class="ov-rows"
    role="listbox"
    aria-label=${list.label}
    ?hidden=${list.hidden}
    @click=${on(actions.open)}
    @dblclick=${on(actions.doubleClick)}
    @contextmenu=${on(actions.openMenu)}
    @dragstart=${dragPerson}
    @keydown=${rowKeys}
  >
    ${repeat(
      items,
      ({ id }) => id,
      (item) => {
        const { id } = item;
        const state = [id === selected, id === focusable, unsent.has(id), list.draggable, today];
        return guard([item, ...state], () => row(item));
      },
    )}
  </div>`;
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
  if (ovService.IM(uin)) return ovService.Lang(670);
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
    line: html`${ovService.IM(Speaker) ? ovService.Lang(670) : nothing}${previewText(MsgType, MsgCut)}`,
    time: writtenTime(item),
    count: Badge,
  });
}

function tooltip(item: DialogItem): string {
  if ("UID" in item) return item.Name;
  const offline = item.onlineState === ovConst.states.offline ? `, ${ovService.Lang(29)}` : "";
  return `${nameWithoutMark(item.Name)}, UIN: ${item.UIN}${offline}`;
}

function writtenTime({ time }: DialogItem): string {
  return time ? shortTime(new Date(time)) : "";
}

/** Only rows that may be dragged start a drag. */
function dragPerson(event: DragEvent): void {
  const row = (event.target as Element).closest("[role=option]");
  if (row) event.dataTransfer?.setData("text/plain", row.id.replace(/^d/, ""));
}
