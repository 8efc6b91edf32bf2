/** Makes one message of many files: from a chosen folder, or from what was dropped. */
import type { BundleFile, BundleFolder, BundleRecord, ListedFile } from "../../cmd/channelRecords.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";
import { type BundleSource, diskSource, listPlaces, pageSource } from "./bundleSources.ts";
import { normalizePath, toSafeRelPath } from "./ovPathSecurity.ts";

/** Files and folders that belong together, and the way of their contents to the server. */
export interface Collected {
  files: BundleFile[];
  folders: BundleFolder[];
  road: BundleSource;
  /** Where all of it can be found again. */
  places?: Places;
}

/** Files and folders on the disk. */
export interface Places {
  paths: readonly string[];
  /** What was there when they were chosen, folders with their content: what came later was not. */
  known?: readonly string[];
}

const folderAttribute = 16;
/** So long the page may be busy without a break, in milliseconds. */
const longestWork = 20;

/** What lies at the places now, as the host finds it. */
export async function collectPlaces(root: RootScope, places: Places, signal: AbortSignal): Promise<Collected> {
  const listed = await listPlaces(root, places.paths, signal);
  const known = places.known ?? listed.map(({ path }) => path);
  const chosen = new Set(known);
  const collection = new Collection<ListedFile>();
  await inSlices(listed, (found) => {
    if (!chosen.has(found.path)) return;
    if (found.isFolder) collection.addFolder(found.inside);
    else collection.addFile(found, found.inside, found);
  });
  signal.throwIfAborted();
  return { ...collection.collected(diskSource(root, collection.sources)), places: { ...places, known } };
}

/** Where a chosen folder lies, by one of its files and that one's path inside. */
export function placeOfFolder(file: string, inside: string): string {
  const isThere = normalizePath(file).endsWith(`/${normalizePath(inside)}`);
  return isThere ? file.slice(0, file.length - inside.length + inside.indexOf("/")) : "";
}

/** The files of a field, each with its path inside the chosen folder. */
export async function collectFileList(root: RootScope, files: Iterable<File>): Promise<Collected> {
  const collection = new Collection<File>();
  await inSlices(files, (file) => collection.addFile(file, file.webkitRelativePath || file.name, file));
  return collection.collected(pageSource(root, collection.sources));
}

/** What was dropped, folders with everything in them. What can't be read is left out. */
export async function collectDataTransferItems(root: RootScope, items: Iterable<DataTransferItem>): Promise<Collected> {
  const collection = new Collection<File>();

  async function add(entry: FileSystemEntry, path: string): Promise<void> {
    if (entry.isFile) {
      const file = await read<File>((take, fail) => (entry as FileSystemFileEntry).file(take, fail));
      if (file) collection.addFile(file, path, file);
    } else if (entry.isDirectory) {
      collection.addFolder(path);
      const reader = (entry as FileSystemDirectoryEntry).createReader();
      // It gives some at a time, and none at the end.
      for (;;) {
        const entries = await read<FileSystemEntry[]>((take, fail) => reader.readEntries(take, fail));
        if (!entries?.length) break;
        for (const inner of entries) await add(inner, `${path}/${inner.name}`);
      }
    }
  }

  // They can be read only while the event runs.
  const dropped = [...items].flatMap((item) =>
    item.kind === "file" ? [item.webkitGetAsEntry() ?? item.getAsFile()] : [],
  );
  for (const entry of dropped) {
    if (entry instanceof File) collection.addFile(entry, entry.name, entry);
    else if (entry) await add(entry, entry.name);
  }
  return collection.collected(pageSource(root, collection.sources));
}

async function inSlices<Item>(items: Iterable<Item>, work: (item: Item) => void): Promise<void> {
  let begin = performance.now();
  for (const item of items) {
    work(item);
    if (performance.now() - begin < longestWork) continue;
    await new Promise((resolve) => setTimeout(resolve));
    begin = performance.now();
  }
}

class Collection<Source> {
  readonly files: BundleFile[] = [];
  readonly folders: BundleFolder[] = [];
  /** What lies behind the files, by their ids. */
  readonly sources = new Map<string, Source>();
  /** The paths of the folders, and of the files. */
  readonly #known = new Set<string>();
  readonly #taken = new Set<string>();

  collected(road: BundleSource): Collected {
    return { files: this.files, folders: this.folders, road };
  }

  /** The browser looks the facts of its files up each time somebody asks, and the page waits: so once. */
  addFile(source: Source, relativePath: string, { size, lastModified }: Pick<File, "size" | "lastModified">): void {
    const parts = toSafeRelPath(relativePath).split("/");
    let Name = parts.pop() ?? "";
    const Path = parts.join("/");
    // Names that differed here may have become the same.
    while (this.#taken.has(`${Path}/${Name}`)) Name = `_${Name}`;
    this.#taken.add(`${Path}/${Name}`);
    this.#addFolder(Path);
    const item: BundleFile = {
      ItemID: ovService.RandomHash(12),
      Name,
      Path,
      Size: size,
      Hash: "",
      LastWriteTimeUTC: ovService.fileTimeStamp(lastModified || undefined),
      ...(Path && { HasDirectory: true }),
    };
    this.files.push(item);
    this.sources.set(item.ItemID, source);
  }

  addFolder(path: string): void {
    if (path) this.#addFolder(toSafeRelPath(path));
  }

  /** Adds a folder with those above it, each once. */
  #addFolder(path: string): void {
    if (!path || this.#known.has(path)) return;
    const at = path.lastIndexOf("/");
    this.#addFolder(path.slice(0, Math.max(at, 0)));
    this.#known.add(path);
    this.folders.push({
      ItemID: ovService.RandomHash(12),
      Name: path.slice(at + 1),
      Path: path,
      Attributes: folderAttribute,
    });
  }
}

const read = <T>(start: (take: (value: T) => void, fail: () => void) => void): Promise<T | undefined> =>
  new Promise((resolve) => start(resolve, () => resolve(undefined)));

export function buildBundleFiles({ files, folders }: Collected, caption = ""): BundleRecord {
  const bytes = files.reduce((sum, { Size }) => sum + Size, 0);
  return {
    BundleID: ovService.RandomHash(32),
    Caption: caption,
    TotalBytes: bytes,
    OriginalFileCount: files.length,
    FolderCount: folders.length,
    FailedFileCount: 0,
    Files: files.map((file) => ({ ...file })),
    Folders: folders.map((folder) => ({ ...folder })),
    TotalFiles: files.length,
    TotalFolders: folders.length,
    TotalSize: bytes,
  };
}
