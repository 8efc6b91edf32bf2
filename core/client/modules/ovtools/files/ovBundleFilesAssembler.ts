/** Collects files and folders, chosen or dropped by the user, for one message (a "bundle"). */
import type { BundleFile, BundleFolder, BundleRecord, ListedFile } from "../../cmd/channelRecords.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";
import { type BundleSource, diskSource, listPlaces, pageSource } from "./bundleSources.ts";
import { normalizePath, toSafeRelPath } from "./ovPathSecurity.ts";

/** The content of a bundle, and the source that hashes and uploads its files. */
export interface Collected {
  files: BundleFile[];
  folders: BundleFolder[];
  source: BundleSource;
  /** The paths on the disk, from which the bundle can be collected again. */
  places?: Places;
}

/** Files and folders on the disk. */
export interface Places {
  paths: readonly string[];
  /**
   * All paths that existed when the user made the choice, including those inside folders. Files added later are left
   * out.
   */
  known?: readonly string[];
}

const folderAttribute = 16;
/** Maximum time for which the page may be blocked. */
const maxBlockingMs = 20;

/** Collects the files and folders as they are now on the disk. */
export async function collectPlaces(root: RootScope, places: Places, signal: AbortSignal): Promise<Collected> {
  const listed = await listPlaces(root, places.paths, signal);
  const known = places.known ?? listed.map(({ path }) => path);
  const wanted = new Set(known);
  const collection = new Collection<ListedFile>();
  await forEachWithoutBlocking(listed, (found) => {
    if (!wanted.has(found.path)) return;
    if (found.isFolder) collection.addFolder(found.inside);
    else collection.addFile(found, found.inside, found);
  });
  signal.throwIfAborted();
  return { ...collection.collected(diskSource(root, collection.sources)), places: { ...places, known } };
}

/**
 * Returns the path of a chosen folder, given the path of one of its files and that file's path relative to the folder.
 */
export function placeOfFolder(file: string, inside: string): string {
  const isThere = normalizePath(file).endsWith(`/${normalizePath(inside)}`);
  return isThere ? file.slice(0, file.length - inside.length + inside.indexOf("/")) : "";
}

/** Collects the files of an `<input>`, with their paths inside the chosen folder. */
export async function collectFileList(root: RootScope, files: Iterable<File>): Promise<Collected> {
  const collection = new Collection<File>();
  await forEachWithoutBlocking(files, (file) => collection.addFile(file, file.webkitRelativePath || file.name, file));
  return collection.collected(pageSource(root, collection.sources));
}

/** Collects dropped files and folders. Unreadable ones are left out. */
export async function collectDataTransferItems(root: RootScope, items: Iterable<DataTransferItem>): Promise<Collected> {
  const collection = new Collection<File>();

  async function add(entry: FileSystemEntry, path: string): Promise<void> {
    if (entry.isFile) {
      const file = await toPromise<File>((take, fail) => (entry as FileSystemFileEntry).file(take, fail));
      if (file) collection.addFile(file, path, file);
    } else if (entry.isDirectory) {
      collection.addFolder(path);
      const reader = (entry as FileSystemDirectoryEntry).createReader();
      // `readEntries` returns the entries in batches, and an empty one at the end.
      for (;;) {
        const entries = await toPromise<FileSystemEntry[]>((take, fail) => reader.readEntries(take, fail));
        if (!entries?.length) break;
        for (const inner of entries) await add(inner, `${path}/${inner.name}`);
      }
    }
  }

  // The items are only readable while the event is being handled.
  const dropped = [...items].flatMap((item) =>
    item.kind === "file" ? [item.webkitGetAsEntry() ?? item.getAsFile()] : [],
  );
  for (const entry of dropped) {
    if (entry instanceof File) collection.addFile(entry, entry.name, entry);
    else if (entry) await add(entry, entry.name);
  }
  return collection.collected(pageSource(root, collection.sources));
}

async function forEachWithoutBlocking<Item>(items: Iterable<Item>, work: (item: Item) => void): Promise<void> {
  let startedAt = performance.now();
  for (const item of items) {
    work(item);
    if (performance.now() - startedAt < maxBlockingMs) continue;
    await new Promise((resolve) => setTimeout(resolve));
    startedAt = performance.now();
  }
}

class Collection<Source> {
  readonly files: BundleFile[] = [];
  readonly folders: BundleFolder[] = [];
  /** The file behind each entry, by its `ItemID`. */
  readonly sources = new Map<string, Source>();
  /** The paths of the folders that were added. */
  readonly #addedFolders = new Set<string>();
  readonly #usedPaths = new Set<string>();

  collected(source: BundleSource): Collected {
    return { files: this.files, folders: this.folders, source };
  }

  /**
   * Size and time are parameters, because the browser reads them from the disk on each access and blocks the page
   * meanwhile.
   */
  addFile(source: Source, relativePath: string, { size, lastModified }: Pick<File, "size" | "lastModified">): void {
    const parts = toSafeRelPath(relativePath).split("/");
    let Name = parts.pop() ?? "";
    const Path = parts.join("/");
    // Names that differed on this computer may be equal after their forbidden characters were replaced.
    while (this.#usedPaths.has(`${Path}/${Name}`)) Name = `_${Name}`;
    this.#usedPaths.add(`${Path}/${Name}`);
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

  /** Adds a folder and its parent folders, each only once. */
  #addFolder(path: string): void {
    if (!path || this.#addedFolders.has(path)) return;
    const at = path.lastIndexOf("/");
    this.#addFolder(path.slice(0, Math.max(at, 0)));
    this.#addedFolders.add(path);
    this.folders.push({
      ItemID: ovService.RandomHash(12),
      Name: path.slice(at + 1),
      Path: path,
      Attributes: folderAttribute,
    });
  }
}

const toPromise = <T>(start: (take: (value: T) => void, fail: () => void) => void): Promise<T | undefined> =>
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
