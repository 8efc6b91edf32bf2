import type { BigIntStats } from "node:fs";
import { lstat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { BundleDownload } from "../../client/modules/cmd/channelRecords.ts";
import { makeFolder } from "../files.ts";
import { causeText } from "../textTables.ts";
import { writeAtomically } from "./atomicWrite.ts";
import { DamagedFile, DownloadRefusal } from "./fetchFile.ts";
import { makeFolderInside, placeInside, sanitizeFileName } from "./safeNames.ts";
import { findFreeName } from "./uniquePath.ts";

/** Downloads one file to a path, completely or not at all. */
export type FetchFile = (file: BundleFile, target: string, onBytes: (bytes: number) => void) => Promise<void>;

export interface BundleProgress {
  name: string;
  done: number;
  total: number;
}

type BundleFile = BundleDownload["Files"][number];

/** Some files could not be downloaded. All others are saved. */
export class MissingFiles extends Error {
  constructor(names: string[], cause: string) {
    const others = names.length > maxNames ? ` (+${names.length - maxNames})` : "";
    super(`${names.slice(0, maxNames).join(", ")}${others}: ${cause}`);
  }
}
const maxNames = 3;

/**
 * Downloads the files and folders of a bundle into one folder. Replaces files of an earlier download. If two files of
 * the bundle have the same name on this disk, the second gets a free name. Entries whose paths lead out of the folder
 * are skipped.
 */
export class BundleFiles {
  /** The folder that the bundle is saved in. */
  readonly root: string;
  readonly #bundle: BundleDownload;
  /** The files that are still to be downloaded, with their target paths. */
  readonly #missing = new Map<BundleFile, string>();
  readonly #written = new WrittenFiles();

  constructor(bundle: BundleDownload, parent: string) {
    this.#bundle = bundle;
    this.root = getBundleFolder(bundle, parent);
    for (const file of bundle.Files) {
      const { Name, Path } = file;
      const wantedPath = Name && placeInside(this.root, Path ? `${Path}/${Name}` : Name);
      if (wantedPath) this.#missing.set(file, wantedPath);
    }
  }

  /**
   * Downloads the missing files. Continues after damaged ones and throws `MissingFiles` at the end; any other error
   * stops it at once. Can be called again after either.
   */
  async fetch(fetchFile: FetchFile, onProgress: (progress: BundleProgress) => void): Promise<void> {
    const { root } = this;
    await makeFolder(root);
    for (const { Path } of this.#bundle.Folders) {
      const folder = placeInside(root, Path);
      if (folder) await makeFolderInside(root, folder);
    }
    const total = sizeOf(this.#bundle.Files);
    let done = total - sizeOf([...this.#missing.keys()]);
    const damaged: string[] = [];
    let cause = "";
    for (const [file, wantedPath] of this.#missing) {
      const { Name, Size } = file;
      const report = (bytes: number): void => onProgress({ name: Name, total, done: done + bytes });
      try {
        await this.#fetchOne(file, wantedPath, (target) => fetchFile(file, target, report));
      } catch (failure) {
        if (!(failure instanceof DamagedFile)) throw failure;
        damaged.push(sanitizeFileName(Name));
        cause ||= causeText(failure);
        continue;
      }
      this.#missing.delete(file);
      done += Size;
      report(0);
    }
    if (damaged.length) throw new MissingFiles(damaged, cause);
  }

  async #fetchOne({ Size }: BundleFile, wantedPath: string, fetch: (target: string) => Promise<void>): Promise<void> {
    await makeFolderInside(this.root, dirname(wantedPath));
    const target = await this.#written.findFreePath(wantedPath);
    if (Size) await retryAfterNetworkErrors(() => fetch(target));
    else await writeAtomically(target, async (stream) => void stream.end());
    await this.#written.add(target);
  }
}

const sizeOf = (files: BundleFile[]): number => files.reduce((sum, { Size }) => sum + Size, 0);

/**
 * The files that this download has written. They are compared by inode, because the disk decides which names are equal:
 * many ignore case, and some how an accent is encoded.
 */
class WrittenFiles {
  readonly #ids = new Set<string>();

  async add(path: string): Promise<void> {
    const status = await statusOf(path);
    // A virus scanner may have removed it.
    if (status) this.#ids.add(idOf(status));
  }

  /** Returns the path itself, or the next free one if it is a folder or one of these files. */
  async findFreePath(wantedPath: string): Promise<string> {
    const folder = dirname(wantedPath);
    const name = await findFreeName(basename(wantedPath), async (candidate) => {
      const status = await statusOf(join(folder, candidate));
      return status !== undefined && (status.isDirectory() || this.#ids.has(idOf(status)));
    });
    return join(folder, name);
  }
}

const statusOf = (path: string) => lstat(path, { bigint: true }).catch(() => undefined);
const idOf = ({ dev, ino }: BigIntStats): string => `${dev} ${ino}`;

/** Returns the folder of a bundle, always directly inside `parent`. */
export function getBundleFolder({ Caption, BundleID }: BundleDownload, parent: string): string {
  const name = Caption !== "." && Caption !== ".." && sanitizeFileName(Caption, "");
  return join(parent, name || sanitizeFileName(`bundle_${BundleID}`));
}

/** Delays before each retry of a file. */
const retryDelaysMs = [1000, 3000, 10_000];
const networkErrorCodes =
  "ECONNRESET ECONNREFUSED EPIPE ETIMEDOUT EHOSTUNREACH ENETUNREACH ERR_STREAM_PREMATURE_CLOSE".split(" ");

function isTemporary(failure: NodeJS.ErrnoException): boolean {
  const code = failure.code || (failure.cause as NodeJS.ErrnoException | undefined)?.code;
  return failure instanceof DownloadRefusal || networkErrorCodes.includes(String(code));
}

/** Retries after network errors, so that one broken connection doesn't end a download of thousands of files. */
async function retryAfterNetworkErrors(work: () => Promise<void>): Promise<void> {
  for (const delayMs of retryDelaysMs) {
    try {
      return await work();
    } catch (failure) {
      if (!isTemporary(failure as NodeJS.ErrnoException)) throw failure;
      await wait(delayMs);
    }
  }
  return work();
}
