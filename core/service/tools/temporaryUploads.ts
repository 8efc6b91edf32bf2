import { appendFile, mkdir, mkdtemp, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { FileOnDisk } from "../../client/modules/cmd/channelRecords.ts";
import { getProfilePath } from "../Profile.ts";
import { reason, warn } from "../quorlConsole.ts";
import { sanitizeFileName } from "./safeNames.ts";

/** Temporary copies of files that exist only in the page, such as pasted images, for the time of their upload. */
export class TemporaryUploads {
  readonly #folder: string;
  readonly #paths = new Set<string>();
  #cleared = Promise.resolve();

  constructor(folder = `${getProfilePath()}/cache/lent`) {
    this.#folder = folder;
    this.clear();
  }

  /** Deletes all copies. Called when the page that made them is gone, and at start for those of an earlier run. */
  clear(): void {
    this.#paths.clear();
    this.#cleared = rm(this.#folder, { recursive: true, force: true }).catch((failure) => warn(reason(failure)));
  }

  /** Appends to a file, or creates one if there is no `path`. Deletes the file if that fails. */
  async append(piece: Uint8Array, name: string, path?: string): Promise<FileOnDisk> {
    const target = path ?? (await this.#createFile(name));
    if (!this.#paths.has(target)) throw new Error(`${target} is not lent`);
    try {
      await appendFile(target, piece);
      const { size, mtimeMs } = await stat(target);
      return { path: target, size, lastModified: Math.floor(mtimeMs) };
    } catch (failure) {
      await this.remove(target).catch(() => {});
      throw failure;
    }
  }

  async remove(path: string): Promise<void> {
    if (this.#paths.delete(path)) await rm(dirname(path), { recursive: true, force: true });
  }

  async #createFile(name: string): Promise<string> {
    await this.#cleared;
    await mkdir(this.#folder, { recursive: true });
    const path = join(await mkdtemp(join(this.#folder, "file-")), sanitizeFileName(name));
    this.#paths.add(path);
    return path;
  }
}
