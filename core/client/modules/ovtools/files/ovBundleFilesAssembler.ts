/** Makes one message of many files: from a chosen folder, or from what was dropped. */
import type { BundleFile, BundleFolder, BundleRecord } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { ovService } from "../ovService/ovServices.ts";
import { isSafeRelPath, normalizePath } from "./ovPathSecurity.ts";

/** What lies behind an item. The browser looks size and time up each time somebody asks, and the page waits: so once. */
export interface Source {
  file: File;
  lastModified: number;
}

/** Files and folders that belong together, with their contents by the ids of the files. */
export interface Collected {
  files: BundleFile[];
  folders: BundleFolder[];
  sources: Map<string, Source>;
}

const folderAttribute = 16;
/** So long the page may be busy without a break, in milliseconds. */
const longestWork = 20;

/** The files of a field, each with its path inside the chosen folder. */
export async function collectFileList(files: Iterable<File>): Promise<Collected> {
  const collection = new Collection();
  let begin = performance.now();
  for (const file of files) {
    collection.addFile(file, file.webkitRelativePath || file.name);
    if (performance.now() - begin < longestWork) continue;
    await new Promise((resolve) => setTimeout(resolve));
    begin = performance.now();
  }
  return collection;
}

/** What was dropped, folders with everything in them. What can't be read is left out. */
export async function collectDataTransferItems(items: Iterable<DataTransferItem>): Promise<Collected> {
  const collection = new Collection();
  // They can be read only while the event runs.
  const dropped = [...items].flatMap((item) =>
    item.kind === "file" ? [item.webkitGetAsEntry() ?? item.getAsFile()] : [],
  );
  for (const entry of dropped) {
    if (entry instanceof File) collection.addFile(entry, entry.name);
    else if (entry) await collection.addEntry(entry, entry.name);
  }
  return collection;
}

class Collection implements Collected {
  readonly files: BundleFile[] = [];
  readonly folders: BundleFolder[] = [];
  readonly sources = new Map<string, Source>();
  readonly #known = new Set<string>();

  addFile(file: File, relativePath: string): void {
    const parts = normalizePath(relativePath).split("/");
    parts.pop();
    const Path = parts.join("/");
    const { name: Name, size: Size, lastModified } = file;
    // The receivers could not make it on their disks.
    if (!isSafeRelPath(Name) || !isSafeRelPath(Path)) return;
    this.addFolder(Path);
    const item: BundleFile = {
      ItemID: ovService.RandomHash(12),
      Name,
      Path,
      Size,
      Hash: "",
      LastWriteTimeUTC: ovService.fileTimeStamp(lastModified || undefined),
      ...(Path && { HasDirectory: true }),
    };
    this.files.push(item);
    this.sources.set(item.ItemID, { file, lastModified });
  }

  /** Adds a folder with those above it, each once. */
  addFolder(path: string): void {
    if (!path || this.#known.has(path) || !isSafeRelPath(path)) return;
    const at = path.lastIndexOf("/");
    this.addFolder(path.slice(0, Math.max(at, 0)));
    this.#known.add(path);
    this.folders.push({
      ItemID: ovService.RandomHash(12),
      Name: path.slice(at + 1),
      Path: path,
      Attributes: folderAttribute,
    });
  }

  async addEntry(entry: FileSystemEntry, path: string): Promise<void> {
    if (entry.isFile) {
      const file = await read<File>((take, fail) => (entry as FileSystemFileEntry).file(take, fail));
      if (file) this.addFile(file, path);
    } else if (entry.isDirectory) {
      this.addFolder(path);
      const reader = (entry as FileSystemDirectoryEntry).createReader();
      // It gives some at a time, and none at the end.
      for (;;) {
        const entries = await read<FileSystemEntry[]>((take, fail) => reader.readEntries(take, fail));
        if (!entries?.length) break;
        for (const inner of entries) await this.addEntry(inner, `${path}/${inner.name}`);
      }
    }
  }
}

const read = <T>(start: (take: (value: T) => void, fail: () => void) => void): Promise<T | undefined> =>
  new Promise((resolve) => start(resolve, () => resolve(undefined)));

/** One plain file travels as it always does; everything else as a bundle. */
export function routeMsgType({ files, folders, sources }: Collected): number {
  const { BUNDLE_FILES, IMAGE_NEW, FILE_NEW } = CMD.msgType;
  const [file] = files;
  if (folders.length || files.length > 1 || file?.Path) return BUNDLE_FILES;
  return file && sources.get(file.ItemID)?.file.type.startsWith("image/") ? IMAGE_NEW : FILE_NEW;
}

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
