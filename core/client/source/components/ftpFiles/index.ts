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
import { FileArea, isFolder, type Place } from "./fileArea.ts";

const { RS } = CMD;

const places: { place: Place; right: number; icon: string; label: TextKey }[] = [
  { place: "public", right: RS.QFTPPublic, icon: "users", label: "area.everybody" },
  { place: "private", right: RS.QFTPPersonal, icon: "user", label: "area.own" },
];

/** As in ftpFiles.css. */
const rowHeight = 34;

/** The files that lie on the server for everybody, and the user's own ones. */
export function createView(root: RootScope): View<"CommonFiles"> {
  let element: HTMLElement | undefined;
  let wanted = "";
  const draw = scheduleDraw(() => element && render(panel(), element));
  const area = new FileArea(root, draw);
  const download = new AreaDownload(root, area, draw, () => {
    // Nobody looks any more, and nothing is under way.
    if (!element) area.leave();
  });
  /** Where the keys stand. */
  let active = 0;
  const list = new LongList<FtpEntry>(rowHeight, entryRow, ({ name }) => name);
  const rows = list.element;
  rows.id = "areaFiles";
  rows.classList.add("ov-area-rows");
  rows.role = "listbox";
  rows.addEventListener("keydown", press);
  const field = ovService.FilterFiled({
    filter: (found) => {
      wanted = found;
      active = 0;
      draw();
    },
    keyEvents: {
      [ovConst.keyCodes.adown]: () => rows.focus(),
      // What was found is drawn first.
      [ovConst.keyCodes.enter]: () => queueMicrotask(() => wanted && list.items[0] && open(list.items[0])),
    },
  });

  const pathOf = ({ name }: FtpEntry) => (area.path === "/" ? `/${name}` : `${area.path}/${name}`);

  function open(entry: FtpEntry): void {
    if (area.isBusy) return;
    if (isFolder(entry)) go(() => area.open(pathOf(entry)));
    else download.start(pathOf(entry), entry);
  }

  /** The connection is busy while a file comes over it. */
  function go(step: () => void): void {
    if (download.isRunning) return;
    field.clearFilter();
    active = 0;
    step();
  }

  function press(event: KeyboardEvent): void {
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
    else go(() => area.open(path.slice(0, path.lastIndexOf("/")) || "/"));
  }

  function enter(place: Place | undefined): void {
    go(() => area.enter(place));
    focusSoon(() => (place ? rows : element?.querySelector<HTMLElement>(".ov-area-place > button")), 0);
  }

  function panel(): TemplateResult {
    return html`<div class="ov-panel">
      ${area.place ? html`${field.element}${head(area.place)}${content()}` : choice()}${download.strip()}
    </div>`;
  }

  function choice(): Content {
    const allowed = places.filter(({ right }) => ovService.checkRights(right));
    return html`<div class="ov-area-places">
      ${allowed.map(
        (row) => html`<div class="ov-area-place">
          <button type="button" class="ov-area-row" @click=${() => enter(row.place)}>
            ${icon(row.icon)}<span class="ov-cut">${text(row.label)}</span>
          </button>
          ${toolButton({
            icon: "external-link",
            label: ovService.Lang(705),
            run: ({ detail }) => detail < 2 && area.showOutside(row.place),
          })}
        </div>`,
      )}
    </div>`;
  }

  function head(place: Place): Content {
    const label = text(places.find((row) => row.place === place)?.label ?? "area.everybody");
    const path = ovService.readableFileName(area.path);
    const { currentDownloadFolder: downloads } = ovConst;
    const showDownloads = () => tellHost(CMD.ce_file_open_folder, downloads);
    return html`<div class="ov-area-head">
      ${toolButton({ icon: "arrow-left", label: ovService.Lang(63), disabled: download.isRunning, run: back })}
      <span class="ov-cut" title=${path}>${path === "/" ? label : path.slice(path.lastIndexOf("/") + 1)}</span>
      ${downloads ? toolButton({ icon: "folder-open-o", label: ovService.Lang(684), run: showDownloads }) : nothing}
    </div>`;
  }

  function content(): Content {
    const found = area.entries.filter(({ name }) => searchKey(name).includes(wanted));
    active = Math.max(Math.min(active, found.length - 1), 0);
    list.items = found;
    rows.ariaDisabled = `${download.isRunning}`;
    rows.ariaBusy = `${area.isBusy}`;
    // The list stays in its place: the keys may be in it.
    return html`<div class="ov-area-content">${rows}${found.length ? nothing : area.isBusy ? loadingState() : nobody()}</div>`;
  }

  function nobody(): Content {
    if (!area.problem) return emptyState("folder-open-o", text(wanted ? "area.notFound" : "area.empty"));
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
        // The second half of a double click would meet what the folder shows by then.
        if (detail < 2) open(entry);
      }}
    >
      ${icon(isFolder(entry) ? "folder" : "file-o")}<span class="ov-cut">${name}</span>
      ${size ? html`<small>${size}</small>${icon("download")}` : nothing}
    </div>`;
  }

  return {
    show(place) {
      element = place;
      draw();
      if (!download.isRunning) void area.refresh();
    },
    hide() {
      element = undefined;
      if (!download.isRunning) area.leave();
    },
  };
}
