import type { OfferedContent, OfferedFile } from "../../client/modules/cmd/channelRecords.ts";
import { plainPath } from "./receivedFiles.ts";

/** What a sender may bring, as the user has seen it before he agreed: each file once, and folders in the offered ones. */
export class OfferedFiles {
  /** What has come, with its real sizes. */
  readonly arrived: OfferedFile[] = [];
  /** Offered sizes by path. Several paths may be one on this disk: their files come in the order of the offer. */
  readonly #missing = new Map<string, number[]>();
  readonly #folders: Set<string>;

  constructor({ files, folders }: OfferedContent) {
    for (const { path, size } of files) {
      const plain = plainPath(path);
      this.#missing.set(plain, [...(this.#missing.get(plain) ?? []), size]);
    }
    const inFolders = [...this.#missing.keys()].filter((path) => path.includes("/"));
    this.#folders = new Set([...folders.map(plainPath), ...inFolders].map(topOf));
  }

  get isComplete(): boolean {
    return this.#missing.size === 0;
  }

  /** The offered size of a file; nothing for one that was not offered, or is here already. */
  sizeOf(path: string): number | undefined {
    return this.#missing.get(plainPath(path))?.[0];
  }

  /** Offers name the chosen folders, but none inside them. */
  hasFolder(path: string): boolean {
    return this.#folders.has(topOf(plainPath(path)));
  }

  add(path: string, size: number): void {
    const plain = plainPath(path);
    const [, ...others] = this.#missing.get(plain) ?? [];
    if (others.length) this.#missing.set(plain, others);
    else this.#missing.delete(plain);
    this.arrived.push({ path, size });
  }
}

const topOf = (path: string): string => path.split("/", 1)[0] ?? "";
