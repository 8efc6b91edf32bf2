import { appendFile, mkdir, mkdtemp, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { FileOnDisk } from "../../client/modules/cmd/channelRecords.ts";
import { getProfilePath } from "../Profile.ts";
import { plainName } from "./safeNames.ts";

/** What only the page has, such as a pasted picture, lies on the disk while the host sends it. */
export class LentFiles {
  readonly #folder: () => string;
  readonly #paths = new Set<string>();
  #ready: Promise<unknown> | undefined;

  constructor(folder = () => `${getProfilePath()}/cache/lent`) {
    this.#folder = folder;
  }

  /** Adds a piece to a file; without its path it is the first one of a new file. */
  async add(piece: Uint8Array, name: string, path?: string): Promise<FileOnDisk> {
    const place = path ?? (await this.#newPlace(name));
    if (!this.#paths.has(place)) throw new Error(`${place} is not lent`);
    await appendFile(place, piece);
    const { size, mtimeMs } = await stat(place);
    return { path: place, size, lastModified: Math.floor(mtimeMs) };
  }

  async drop(path: string): Promise<void> {
    if (this.#paths.delete(path)) await rm(dirname(path), { recursive: true });
  }

  async #newPlace(name: string): Promise<string> {
    const folder = this.#folder();
    // An earlier run may have ended before it was through with its files.
    this.#ready ??= rm(folder, { recursive: true, force: true }).then(() => mkdir(folder, { recursive: true }));
    await this.#ready;
    const path = join(await mkdtemp(join(folder, "file-")), plainName(name));
    this.#paths.add(path);
    return path;
  }
}
