import type { OfferedContent, OfferedFile } from "../../client/modules/cmd/channelRecords.ts";
import { normalizePath } from "./receivedFiles.ts";

/**
 * Limits the empty folders that a sender can create, because an offer doesn't list those inside a chosen folder. High
 * enough for archives and mailboxes, since refusing a folder ends the transfer. Each offered file raises it by one.
 */
const maxEmptyFolders = 10_000;

/** What a sender may store here: each accepted file once, and the folders that belong to them. */
export class OfferedFiles {
  /** The received files with their real sizes. */
  readonly arrived: OfferedFile[] = [];
  /**
   * The offered sizes of each path, in reverse order. Different paths of the offer can become the same one on this disk;
   * their files are sent in the order of the offer.
   */
  readonly #missing = new Map<string, number[]>();
  /** Sorted, for the binary search in `#containsFile`. */
  readonly #filePaths: string[];
  readonly #chosenFolders: Set<string>;
  readonly #emptyFolders = new Set<string>();

  constructor({ files, folders }: OfferedContent) {
    for (const { path, size } of files.toReversed()) {
      const plain = normalizePath(path);
      const sizes = this.#missing.get(plain);
      if (sizes) sizes.push(size);
      else this.#missing.set(plain, [size]);
    }
    this.#filePaths = [...this.#missing.keys()].sort();
    this.#chosenFolders = new Set(folders.map((folder) => getTopFolder(normalizePath(folder))));
  }

  get isComplete(): boolean {
    return this.#missing.size === 0;
  }

  /** Returns the offered size of a file, or undefined if it was not offered or has arrived already. */
  sizeOf(path: string): number | undefined {
    return this.#missing.get(normalizePath(path))?.at(-1);
  }

  /** Whether a folder may be created: it holds an offered file, or is one of a limited number of empty ones. */
  allowsFolder(path: string): boolean {
    let folder = normalizePath(path);
    if (this.#containsFile(folder)) return true;
    if (!this.#chosenFolders.has(getTopFolder(folder))) return false;
    // Its missing parents are created with it, so they count as well.
    while (folder && !this.#emptyFolders.has(folder) && !this.#containsFile(folder)) {
      if (this.#emptyFolders.size >= maxEmptyFolders + this.#filePaths.length) return false;
      this.#emptyFolders.add(folder);
      folder = folder.slice(0, Math.max(folder.lastIndexOf("/"), 0));
    }
    return true;
  }

  add(path: string, size: number): void {
    const plain = normalizePath(path);
    const sizes = this.#missing.get(plain);
    sizes?.pop();
    if (!sizes?.length) this.#missing.delete(plain);
    this.arrived.push({ path, size });
  }

  #containsFile(folder: string): boolean {
    const start = `${folder}/`;
    let [low, high] = [0, this.#filePaths.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((this.#filePaths[middle] ?? "") < start) low = middle + 1;
      else high = middle;
    }
    return this.#filePaths[low]?.startsWith(start) === true;
  }
}

const getTopFolder = (path: string): string => path.split("/", 1)[0] ?? "";
