/**
 * Draws the content of a bundle as a small file browser inside its message. The open folder and the path of the
 * download are kept in memory until the page is reloaded.
 */
import { type Markup, markup } from "../../../source/ui/markup.ts";
import { text } from "../../../source/ui/texts.ts";
import type { BundleDownload } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { tellHost } from "../other/askHost.ts";
import type { DrawContext } from "../ovRenderer/drawing.ts";
import type { BundledFile, BundleFilesRecord } from "../ovRenderer/messageBodies.ts";
import { ovService } from "../ovService/ovServices.ts";
import { isSafeRelPath } from "./ovPathSecurity.ts";

interface OpenBundle {
  bundle: BundleFilesRecord;
  author: Pick<DrawContext, "uin" | "nick">;
  /** The displayed folder. Empty for the top level. */
  folder: string;
  isExpanded: boolean;
  /** Whether a download was requested, also after it has ended. */
  isDownloadRequested: boolean;
  /** Path of the download on this computer. */
  downloadedTo: string;
}

/**
 * By author and message as well as bundle ID. Otherwise a message that reuses the ID could replace the files of another
 * one.
 */
const bundles = new Map<string, OpenBundle>();

const previewRows = 10;
/** How many rows of a long list are drawn at a time. More are added when the user scrolls down. */
const rowsPerStep = 500;

export function drawBundleFiles(bundle: BundleFilesRecord, { msgIdx, uin, nick }: DrawContext): Markup {
  const key = `${uin}-${msgIdx}-${bundle.BundleID}`;
  const initial = { folder: "", isDownloadRequested: false, downloadedTo: "" };
  // The history search may draw the same message a second time.
  bundles.set(key, { ...initial, ...bundles.get(key), isExpanded: false, bundle, author: { uin, nick } });
  const { Caption, FailedFileCount, TotalBytes } = bundle;
  const failed =
    FailedFileCount > 0 &&
    markup` <i class="fa fa-exclamation-triangle bundleFilesFailed" title="${text("bundle.notSent", FailedFileCount)}"></i>`;
  return markup`<div class="bundleFilesMessage" bundlekey="${key}">${
    Caption && markup`<div class="bundleFilesCaption">${displayName(Caption)}</div>`
  }<div class="bundleFilesSummary"><i class="fa fa-folder-open-o"></i><b>${countsOf(bundle)}</b><span
    class="bundleFilesTotalSize">${ovService.formatFileSize(TotalBytes)}</span>${failed}</div><div
    class="bundleFilesBody">${drawBody(key)}</div></div>`;
}

export function countsOf({ Files, Folders, TotalFiles, TotalFolders }: BundleFilesRecord): string {
  return text("bundle.content", TotalFolders || Folders?.length || 0, TotalFiles || Files?.length || 0);
}

/** Click handlers, by the class of the clicked element. */
export const bundleClicks = {
  bundleFilesDir: (element: Element) => navigate(element),
  bundleFilesCrumb: (element: Element) => navigate(element),
  bundleFilesToggle: (element: Element) =>
    updateBundle(element, (open) => {
      open.isExpanded = !open.isExpanded;
    }),
  bundleFilesShowInFolder: (element: Element) =>
    updateBundle(element, ({ downloadedTo }) => {
      if (downloadedTo) tellHost(CMD.ce_bundlefiles_show_in_folder, downloadedTo);
    }),
};

/** Called when the host has finished a download of this bundle. */
export function onBundleDownloaded(bundleId: string, downloadedTo: string): void {
  for (const [key, open] of bundles) {
    if (open.bundle.BundleID !== bundleId || !open.isDownloadRequested) continue;
    open.downloadedTo = downloadedTo;
    redraw(key);
  }
}

function navigate(element: Element): void {
  updateBundle(element, (open) => {
    open.folder = element.getAttribute("dirpath") ?? "";
    open.isExpanded = false;
  });
}

const keyOf = (element: Element): string => element.closest(".bundleFilesMessage")?.getAttribute("bundlekey") ?? "";

function updateBundle(element: Element, update: (open: OpenBundle) => void): void {
  const key = keyOf(element);
  const open = bundles.get(key);
  if (!open) return;
  update(open);
  redraw(key);
}

function redraw(key: string): void {
  const messages = document.querySelectorAll(`.bundleFilesMessage[bundlekey="${CSS.escape(key)}"]`);
  for (const message of messages) redrawIn(message, key);
}

function redrawIn(message: Element, key: string): void {
  const body = message.querySelector(".bundleFilesBody");
  const open = bundles.get(key);
  if (!body || !open) return;
  // Keeps the keyboard focus on a button of the same kind, or else moves it to the files.
  const kind = body.querySelector(":focus-visible")?.classList.item(0);
  body.innerHTML = drawBody(key).text;
  const next = kind && [`.${kind}`, ".openOrDownloadFile", "button"].map((one) => body.querySelector<HTMLElement>(one));
  if (next) next.find(Boolean)?.focus();
  const list = body.querySelector(".expanded");
  if (!list) return;
  const content = contentOf(open);
  list.addEventListener("scroll", () => {
    const { scrollHeight, scrollTop, clientHeight, childElementCount } = list;
    if (scrollHeight - scrollTop > 3 * clientHeight) return;
    const rows = rowsOf(open, content, childElementCount, childElementCount + rowsPerStep);
    list.insertAdjacentHTML("beforeend", markup`${rows}`.text);
  });
}

/**
 * Returns what the message's download button requests: all files in the displayed folder that were uploaded. The
 * message will then show the path of the download.
 */
export function bundleToDownload(button: Element): BundleDownload | undefined {
  const open = bundles.get(keyOf(button));
  if (!open) return undefined;
  const { bundle, folder } = open;
  const below = (path: string): string | undefined =>
    !folder ? path : path === folder ? "" : path.startsWith(`${folder}/`) ? path.slice(folder.length + 1) : undefined;
  open.isDownloadRequested = true;
  return {
    BundleID: bundle.BundleID,
    Caption: folder ? lastPart(folder) : bundle.Caption,
    Folders: (bundle.Folders ?? []).flatMap(({ Path }) => {
      const path = below(Path);
      return path ? [{ Path: path }] : [];
    }),
    Files: (bundle.Files ?? []).flatMap(({ Name, Path, Size, Hash, LastWriteTimeUTC, Failed }) => {
      const path = below(Path);
      if (path === undefined || Failed || (Size > 0 && !Hash)) return [];
      const Url = Hash && ovService.getFileDownloadUrl(Hash, Name);
      return [{ Name, Path: path, Size, Hash, LastWriteTimeUTC, Url }];
    }),
  };
}

function drawBody(key: string): Markup {
  const open = bundles.get(key);
  if (!open) return markup``;
  const { bundle, folder, downloadedTo } = open;
  const download = markup`<button type="button" class="bundleFilesDownloadAll"><i
    class="fa fa-download"></i>${text(folder ? "bundle.downloadFolder" : "bundle.downloadAll")}</button>`;
  const show = markup`<button type="button" class="bundleFilesShowInFolder"><i
    class="fa fa-folder-open-o"></i>${text("files.showInFolder")}</button>`;
  return markup`${drawBrowser(open)}${
    bundle.BundleID && markup`<div class="bundleFilesButtons">${download}${downloadedTo && show}</div>`
  }`;
}

function drawBrowser(open: OpenBundle): Markup {
  const { bundle, folder, isExpanded } = open;
  const content = contentOf(open);
  const count = content.folders.length + content.files.length;
  const isLong = count > previewRows;
  const rows = rowsOf(open, content, 0, isExpanded ? rowsPerStep : previewRows);
  const toggle = isExpanded
    ? markup`<i class="fa fa-compress"></i>${text("bundle.collapse")}`
    : markup`<i class="fa fa-list"></i>${text("bundle.showAll")} (${count})`;
  return markup`<div class="bundleFilesBrowser">${folder && crumbs(folder, bundle.Caption)}<div
    class="bundleFilesList${isExpanded && " expanded"}">${rows}</div>${
      isLong && markup`<button type="button" class="bundleFilesToggle">${toggle}</button>`
    }</div>`;
}

/**
 * Returns the direct children of the displayed folder. Folders may be listed themselves, or appear only in paths of
 * files.
 */
function contentOf({ bundle: { Files, Folders }, folder }: OpenBundle) {
  const prefix = folder && `${folder}/`;
  const folders = new Set<string>();
  const files: BundledFile[] = [];
  const addFolder = (path: string): void => {
    const [name] = path.startsWith(prefix) ? path.slice(prefix.length).split("/", 1) : [];
    if (name) folders.add(prefix + name);
  };
  for (const { Path } of Folders ?? []) addFolder(Path);
  for (const file of Files ?? []) {
    if (file.Path === folder) files.push(file);
    else addFolder(file.Path);
  }
  return { folders: [...folders].sort(), files };
}

function rowsOf({ author }: OpenBundle, content: ReturnType<typeof contentOf>, from: number, to: number): Markup[] {
  const { folders, files } = content;
  const fileIndex = (row: number) => Math.max(row - folders.length, 0);
  return [
    ...folders.slice(from, to).map(folderRow),
    ...files.slice(fileIndex(from), fileIndex(to)).map((file) => fileRow(file, author)),
  ];
}

function crumbs(folder: string, caption: string): Markup {
  const parts = folder.split("/");
  const steps = parts.map((part, index) =>
    index === parts.length - 1
      ? markup` / <b>${displayName(part)}</b>`
      : markup` / <button type="button" class="bundleFilesCrumb" dirpath="${parts.slice(0, index + 1).join("/")}">${displayName(part)}</button>`,
  );
  return markup`<div class="bundleFilesCrumbs"><button type="button" class="bundleFilesCrumb" dirpath=""><i
    class="fa fa-home"></i>${caption && displayName(caption)}</button>${steps}</div>`;
}

function folderRow(path: string): Markup {
  return markup`<button type="button" class="bundleFilesDir bundleFilesRow" dirpath="${path}"><i
    class="fa fa-folder-o"></i><span class="ov-cut bundleFilesName">${displayName(lastPart(path))}</span><i
    class="fa fa-angle-right"></i></button>`;
}

function fileRow(file: BundledFile, { uin, nick }: OpenBundle["author"]): Markup {
  const { Name, Path, Size, Hash, LastWriteTimeUTC, Failed } = file;
  const path = Path ? `${Path}/${Name}` : Name;
  if (!isSafeRelPath(path)) {
    return markup`<div class="bundleFilesRow"><i class="fa fa-ban"></i><span class="ov-cut bundleFilesName red">${displayName(Name)}</span></div>`;
  }
  const size = markup`<span class="bundleFilesSize">${ovService.formatFileSize(Size)}</span>`;
  if (!Hash || Failed) {
    return markup`<div class="bundleFilesRow"><i class="fa fa-file-o"></i><span class="ov-cut bundleFilesName${
      Failed && " red"
    }">${displayName(Name)}</span>${size}</div>`;
  }
  return markup`<div class="bundleFilesRow"><i class="fa fa-file-o"></i><a class="ov-cut bundleFilesName openOrDownloadFile" role="button" tabindex="0"
    hash="${Hash}" filepath="${path}" filedt="${LastWriteTimeUTC}" filesize="${Size}" nick="${nick}" uin="${uin}">${displayName(Name)}</a>${size}<i
    class="fa fa-download downloadFile" title="${text("download")}"></i></div>`;
}

const displayName = (name: string): string => ovService.readableFileName(name);
const lastPart = (path: string): string => path.slice(path.lastIndexOf("/") + 1);
