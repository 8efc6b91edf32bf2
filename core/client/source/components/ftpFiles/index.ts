import "@vaadin/button";
import { html, nothing, render, type TemplateResult } from "lit";
import type { FtpEntry } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { View } from "../../service/views.ts";
import { type Content, emptyState, icon, loadingState, toolButton } from "../../ui/elements.ts";
import { focusSoon } from "../../ui/focusSoon.ts";
import { LongList } from "../../ui/longList.ts";
import { scheduleDraw } from "../../ui/scheduleDraw.ts";
import { searchKey } from "../../ui/searchKey.ts";
import { type TextKey, text } from "../../ui/texts.ts";
import { AreaDownload } from "./areaDownload.ts";
import { FileArea, isFolder, type Section } from "./fileArea.ts";

const { RS } = CMD;

const sections: { section: Section; right: number; icon: string; label: TextKey }[] = [
  { section: "public", right: RS.QFTPPublic, icon: "users", label: "area.everybody" },
  { section: "private", right: RS.QFTPPersonal, icon: "user", label: "area.own" },
];

/** In pixels, as in ftpFiles.css. */
const rowHeight = 34;

/** The server's file area: files that are shared with everyone, and the user's own. */
export function createView(root: RootScope): View<"CommonFiles"> {
  let element: HTMLElement | undefined;
  let filterText = "";
  const draw = scheduleDraw(() => element && render(panel(), element));
  const area = new FileArea(root, draw);
  const download = new AreaDownload(root, area, draw, () => {
    // The view was closed during the download, so the connection is no longer needed.
    if (!element) area.leave();
  });
  /** Index of the row that the keyboard acts on. */
  let active = 0;
  const list = new LongList<FtpEntry>(rowHeight, entryRow, ({ name }) => name);
  const rows = list.element;
  rows.id = "areaFiles";
  rows.classList.add("ov-area-rows");
  rows.role = "listbox";
  rows.addEventListener("keydown", onKeydown);
  const field = ovService.FilterFiled({
    filter: (found) => {
      filterText = found;
      active = 0;
      draw();
    },
    keyEvents: {
      [ovConst.keyCodes.adown]: () => rows.focus(),
      // Waits until the filtered list has been drawn.
      [ovConst.keyCodes.enter]: () => queueMicrotask(() => filterText && list.items[0] && open(list.items[0])),
    },
  });

  const pathOf = ({ name }: FtpEntry) => (area.path === "/" ? `/${name}` : `${area.path}/${name}`);

  function open(entry: FtpEntry): void {
    if (area.isBusy) return;
    if (isFolder(entry)) navigate(() => area.open(pathOf(entry)));
    else download.start(pathOf(entry), entry);
  }

  /** Opens another folder. Does nothing during a download, which occupies the connection. */
  function navigate(step: () => void): void {
    if (download.isRunning) return;
    field.clearFilter();
    active = 0;
    step();
  }

  function onKeydown(event: KeyboardEvent): void {
    if (event.ctrlKey || event.altKey || event.metaKey) return;
    const next = list.step(event.key, active);
    const entry = list.items[active];
    if (next !== undefined) {
      active = next;
      list.reveal(active);
    } else if (event.key === "Enter" && entry) open(entry);
    else if (event.key === "Backspace") back();
    else return;
    event.preventDefault();
  }

  function back(): void {
    const { path } = area;
    if (path === "/") enter(undefined);
    else navigate(() => area.open(path.slice(0, path.lastIndexOf("/")) || "/"));
  }

  function enter(section: Section | undefined): void {
    navigate(() => area.enter(section));
    focusSoon(() => (section ? rows : element?.querySelector<HTMLElement>(".ov-area-place > button")), 0);
  }

  function panel(): TemplateResult {
    return html`<div class="ov-panel">
      ${area.section ? html`${field.element}${head(area.section)}${content()}` : choice()}${download.strip()}
    </div>`;
  }

  function choice(): Content {
    const allowed = sections.filter(({ right }) => ovService.checkRights(right));
    return html`<div class="ov-area-places">
      ${allowed.map(
        (row) => html`<div class="ov-area-place">
          <button type="button" class="ov-area-row" @click=${() => enter(row.section)}>
            ${icon(row.icon)}<span class="ov-cut">${text(row.label)}</span>
          </button>
          ${toolButton({
            icon: "external-link",
            label: text("area.fileManager"),
            run: ({ detail }) => detail < 2 && area.showOutside(row.section),
          })}
        </div>`,
      )}
    </div>`;
  }

  function head(section: Section): Content {
    const label = text(sections.find((row) => row.section === section)?.label ?? "area.everybody");
    const path = ovService.readableFileName(area.path);
    const { currentDownloadFolder: downloads } = ovConst;
    const showDownloads = () => tellHost(CMD.ce_file_open_folder, downloads);
    return html`<div class="ov-area-head">
      ${toolButton({ icon: "arrow-left", label: text("back"), disabled: download.isRunning, run: back })}
      <span class="ov-cut" title=${path}>${path === "/" ? label : path.slice(path.lastIndexOf("/") + 1)}</span>
      ${downloads ? toolButton({ icon: "folder-open-o", label: text("area.showFolder"), run: showDownloads }) : nothing}
    </div>`;
  }

  function content(): Content {
    const found = area.entries.filter(({ name }) => searchKey(name).includes(filterText));
    active = Math.max(Math.min(active, found.length - 1), 0);
    list.items = found;
    rows.ariaDisabled = `${download.isRunning}`;
    rows.ariaBusy = `${area.isBusy}`;
    // The list is rendered even if it is empty: removing it would lose the focus.
    return html`<div class="ov-area-content">${rows}${found.length ? nothing : area.isBusy ? loadingState() : emptyContent()}</div>`;
  }

  function emptyContent(): Content {
    if (!area.problem) return emptyState("folder-open-o", text(filterText ? "area.notFound" : "area.empty"));
    const retry = () => {
      void area.refresh();
      focusSoon(() => rows, 0);
    };
    const again = html`<vaadin-button @click=${retry}>${text("area.retry")}</vaadin-button>`;
    return emptyState("chain-broken", area.problem, again);
  }

  function entryRow(entry: FtpEntry, index: number): TemplateResult {
    const name = ovService.readableFileName(entry.name);
    const size = isFolder(entry) ? "" : ovService.formatFileSize(entry.size);
    return html`<div
      class="ov-area-row"
      role="option"
      id="areaFile${index}"
      ?data-active=${index === active}
      title=${size ? `${name}, ${size}` : name}
      @click=${({ detail }: MouseEvent) => {
        // The second click of a double click would open an entry of the folder that the first one has opened.
        if (detail < 2) open(entry);
      }}
    >
      ${icon(isFolder(entry) ? "folder" : "file-o")}<span class="ov-cut">${name}</span>
      ${size ? html`<small>${size}</small>${icon("download")}` : nothing}
    </div>`;
  }

  return {
    show(container) {
      element = container;
      draw();
      if (!download.isRunning) void area.refresh();
    },
    hide() {
      element = undefined;
      if (!download.isRunning) area.leave();
    },
  };
}
