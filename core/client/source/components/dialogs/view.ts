import "@vaadin/tabs";
import { html, nothing, render, type TemplateResult } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { FrameName } from "../../service/views.ts";
import { badge, emptyState, icon, loadingState, toolButton } from "../../ui/elements.ts";
import type { MenuPlace } from "../../ui/overlays.ts";
import { resizer } from "../../ui/resizer.ts";
import { rowKeys } from "../../ui/rowKeys.ts";
import { text } from "../../ui/texts.ts";
import type { FrameButton } from "../openView.ts";
import { conferenceContent, DialogList, privateContent, rowHeight } from "./dialogList.ts";
import type { ConferenceItem, DialogItem, DialogRows, PrivateItem } from "./dialogRows.ts";
import type { DialogsTab } from "./events.ts";
import type { PanelSizes } from "./panelSizes.ts";

/** State of the panel, which is redrawn after each change. */
export interface PanelState {
  mode: "split" | "tabs";
  tab: DialogsTab;
  rows: DialogRows;
  sizes: PanelSizes;
  /** The number of dialogs for which each list has room. */
  room: { conf: number; priv: number };
  pages: readonly FrameButton[];
  /** Name of the open page's frame. */
  openPage: string;
  canFind: boolean;
  canCreate: boolean;
  /** Whether people can be dragged from the list into a new conference. */
  canDrag: boolean;
  updateAvailable: boolean;
}

/** The two lists of dialogs, and that of the pages. */
type Group = "conf" | "priv" | "tool";

export interface PanelActions {
  open(item: DialogItem): void;
  openMenu(item: PrivateItem, place: MenuPlace): void;
  isSeen(item: PrivateItem): boolean;
  doubleClick(item: PrivateItem): void;
  openPage(frame: FrameName): void;
  toggle(group: Group): void;
  showTab(tab: DialogsTab): void;
  /** `height` is the requested one of the conferences, `room` that of both lists. */
  resize(height: number, room: number): void;
  findConference(): void;
  createConference(): void;
  update(): void;
}

interface Drawing {
  state: PanelState;
  actions: PanelActions;
  lists: DialogLists;
}

export interface DialogLists {
  conferences: DialogList<ConferenceItem>;
  privates: DialogList<PrivateItem>;
}

export function dialogLists(root: RootScope, rows: DialogRows, actions: PanelActions): DialogLists {
  return {
    conferences: new DialogList<ConferenceItem>({
      id: "channelsListDialogs",
      label: text("dialogs.conferences"),
      content: conferenceContent(root, rows),
      open: actions.open,
    }),
    privates: new DialogList<PrivateItem>({
      ...actions,
      id: "dialogsListDialogs",
      label: text("dialogs.privates"),
      content: privateContent,
    }),
  };
}

export function drawPanel(host: HTMLElement, drawing: Drawing): void {
  const { state, actions, lists } = drawing;
  const { rows, canDrag } = state;
  const { selected, unsent } = rows;
  render(
    html`<div class="ov-dialogs" @contextmenu=${(event: Event) => event.preventDefault()}>
      ${state.pages.length ? pageGroup(drawing) : nothing}
      ${state.mode === "tabs" ? tabs(drawing) : groups(drawing)}
      <div id="updateBtnWrapper" ?hidden=${!state.updateAvailable}>
        <button type="button" class="ov-update" title=${text("update.install")} @click=${actions.update}>
          ${icon("refresh")} ${text("update.install")}
        </button>
      </div>
    </div>`,
    host,
  );
  // After the panel, because the lists only draw their visible rows.
  lists.conferences.draw({ items: rows.conferences, selected, unsent });
  lists.privates.draw({ items: rows.privates, selected, unsent, canDrag });
}

/** In pixels, as in dialogs.css. */
const groupHeadHeight = 32;
const listEnd = 8;

/** Draws both lists, one above the other, with a movable border between them. */
function groups(drawing: Drawing): TemplateResult {
  const { state, actions } = drawing;
  const { room: lengths, sizes } = state;
  const { confRatio, open } = sizes;
  const unread = state.rows.unread();
  // Height that a short list doesn't need goes to the other one. `flex-grow` must be at least 1 for all of it to be
  // used.
  const share = (ratio: number, length: number) => {
    const isAlone = !open.conf || !open.priv || !(lengths.conf || lengths.priv);
    if (isAlone) return "";
    if (!length) return "flex: 0 1 auto";
    return `flex-grow: ${Math.max(ratio * 100, 1)}; max-height: ${groupHeadHeight + length * rowHeight + listEnd}px`;
  };
  const group = () => document.getElementById("arcChannelsListDialogs");
  const room = () => group()?.parentElement?.clientHeight ?? 0;
  return html`<div class="ov-groups">
    <section id="arcChannelsListDialogs" class="ov-group" ?data-open=${open.conf} style=${share(confRatio, lengths.conf)}>
      ${groupHead(drawing, "conf", text("dialogs.conferences"), unread.conf, conferenceTools(drawing))}
      ${open.conf ? conferences(drawing) : nothing}
    </section>
    ${resizer({
      id: "resizer_2Dialogs",
      axis: "y",
      label: text("dialogs.resize"),
      hidden: !open.conf || !open.priv,
      sized: group,
      resize: (height) => actions.resize(height, room()),
    })}
    <section id="arcDialogsListDialogs" class="ov-group" ?data-open=${open.priv} style=${share(1 - confRatio, lengths.priv)}>
      ${groupHead(drawing, "priv", text("dialogs.privates"), unread.priv)} ${open.priv ? privates(drawing) : nothing}
    </section>
  </div>`;
}

function groupHead(
  { state, actions }: Drawing,
  group: Group,
  title: string,
  unread = 0,
  tools: TemplateResult | typeof nothing = nothing,
): TemplateResult {
  const isOpen = state.sizes.open[group];
  return html`<header class="ov-group-head">
    <button type="button" aria-expanded=${isOpen} @click=${() => actions.toggle(group)}>
      ${icon(isOpen ? "angle-down" : "angle-right")}<span class="ov-cut">${title}</span>${badge(unread)}
    </button>
    ${tools}
  </header>`;
}

/** Draws one list at a time, with tabs to choose it. */
function tabs(drawing: Drawing): TemplateResult {
  const { state, actions } = drawing;
  const unread = state.rows.unread();
  const names: DialogsTab[] = ["channels", "privates"];
  const isChannels = state.tab === "channels";
  return html`<vaadin-tabs
      id="dialogsTabsBarDialogs"
      theme="small equal-width-tabs"
      .selected=${names.indexOf(state.tab)}
      @selected-changed=${(event: CustomEvent<{ value: number }>) => {
        const tab = names[event.detail.value];
        if (tab && tab !== state.tab) actions.showTab(tab);
      }}
    >
      ${tab("tabChannelsDialogs", "users", text("dialogs.conferences"), unread.conf)}
      ${tab("tabPrivatesDialogs", "user", text("dialogs.privates"), unread.priv)}
    </vaadin-tabs>
    ${isChannels ? conferences(drawing) : privates(drawing)}
    ${isChannels && (state.canFind || state.canCreate) ? html`<footer class="ov-group-head">${conferenceTools(drawing)}</footer>` : nothing}`;
}

function tab(id: string, sign: string, label: string, unread: number): TemplateResult {
  return html`<vaadin-tab id=${id} title=${label}>
    ${icon(sign)}<span class="ov-cut">${label}</span>${badge(unread)}
  </vaadin-tab>`;
}

function conferences({ state: { rows }, lists }: Drawing): TemplateResult {
  if (rows.conferences.length) return html`${lists.conferences.element}`;
  return rows.areLoaded ? emptyState("users", text("dialogs.noConferences")) : loadingState();
}

function privates({ state: { rows }, lists }: Drawing): TemplateResult {
  if (rows.privates.length) return html`${lists.privates.element}`;
  return rows.areLoaded
    ? emptyState("comments-o", text("dialogs.noPrivates"), text("dialogs.choosePerson"))
    : loadingState();
}

function conferenceTools({ state, actions }: Drawing): TemplateResult {
  return html`${toolButton({ id: "channelManager", icon: "search", label: text("conf.find"), run: actions.findConference, hidden: !state.canFind })}
  ${toolButton({ id: "createChannel", icon: "plus", label: text("conf.create"), run: actions.createConference, hidden: !state.canCreate })}`;
}

/** Draws the pages that the user has a right to. */
function pageGroup(drawing: Drawing): TemplateResult {
  const { state, actions } = drawing;
  // Ignores the second click of a double click, since opening a page again may reload it.
  const open = (frame: FrameName) => (event: MouseEvent) => event.detail > 1 || actions.openPage(frame);
  return html`<section id="arcToolsListDialogs">
    ${groupHead(drawing, "tool", text("dialogs.tools"))}
    ${
      state.sizes.open.tool
        ? html`<div id="toolsListDialogs" role="listbox" aria-label=${text("dialogs.tools")} @keydown=${rowKeys}>
            ${state.pages.map(
              ({ frame, icon: sign, label }, index) =>
                html`<div
                  class="ov-item ov-tool-item"
                  role="option"
                  id="${frame}-tool"
                  tabindex=${index ? -1 : 0}
                  aria-selected=${frame === state.openPage}
                  @click=${open(frame)}
                >
                  ${icon(sign)} ${label}
                </div>`,
            )}
          </div>`
        : nothing
    }
  </section>`;
}
