import type { BigIntStats } from "node:fs";
import { lstat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { BundleDownload } from "../../client/modules/cmd/channelRecords.ts";
import { makeFolder } from "../files.ts";
import { DownloadRefusal } from "./fetchFile.ts";
import { findFreeName } from "./freePlace.ts";
import { makeFolderInside, placeInside, plainName } from "./safeNames.ts";
import { writeWhole } from "./writeWhole.ts";

/** Gets one file from the server into a place on the disk, whole or not at all. */
export type FetchFile = (
  file: BundleDownload["Files"][number],
  target: string,
  onBytes: (bytes: number) => void,
) => Promise<void>;

export interface BundleProgress {
  name: string;
  done: number;
  total: number;
}

/**
 * Fills a folder with the files of a bundle and the folders that they lie in, and tells where it is. What an earlier download
 * has left there is replaced; of two files whose names are one on this disk the second gets a free one. Entries whose paths
 * lead out of it are left out; the first file that can't be got ends it.
 */
export async function downloadBundleFiles(
  bundle: BundleDownload,
  parent: string,
  fetchFile: FetchFile,
  onProgress: (progress: BundleProgress) => void,
): Promise<string> {
  const root = rootOf(bundle, parent);
  await makeFolder(root);
  for (const { Path } of bundle.Folders) {
    const folder = placeInside(root, Path);
    if (folder) await makeFolderInside(root, folder);
  }
  const total = bundle.Files.reduce((sum, { Size }) => sum + Size, 0);
  const own = new OwnFiles();
  let done = 0;
  for (const file of bundle.Files) {
    const { Name, Path, Size } = file;
    const place = Name && placeInside(root, Path ? `${Path}/${Name}` : Name);
    if (!place) continue;
    await makeFolderInside(root, dirname(place));
    const target = await own.freePlace(place);
    const report = (bytes: number): void => onProgress({ name: Name, total, done: done + bytes });
    if (Size) await patiently(() => fetchFile(file, target, report));
    else await writeWhole(target, async (stream) => void stream.end());
    await own.add(target);
    done += Size;
    report(0);
  }
  return root;
}

/**
 * The files that one download has put in their places. Which names are the same is asked of the disk: on many "A.txt" is
 * "a.txt", and on some it also doesn't matter how an accent is written.
 */
class OwnFiles {
  readonly #ids = new Set<string>();

  async add(path: string): Promise<void> {
    const status = await statusOf(path);
    // A virus scanner may have taken it away.
    if (status) this.#ids.add(idOf(status));
  }

  /** The place itself, unless one of these files lies there, or a folder, which no file can replace; else one beside it. */
  async freePlace(place: string): Promise<string> {
    const folder = dirname(place);
    const name = await findFreeName(basename(place), async (candidate) => {
      const status = await statusOf(join(folder, candidate));
      return status !== undefined && (status.isDirectory() || this.#ids.has(idOf(status)));
    });
    return join(folder, name);
  }
}

const statusOf = (path: string) => lstat(path, { bigint: true }).catch(() => undefined);
const idOf = ({ dev, ino }: BigIntStats): string => `${dev} ${ino}`;

/** Always a folder directly inside the chosen one. */
export function rootOf({ Caption, BundleID }: BundleDownload, parent: string): string {
  const name = Caption !== "." && Caption !== ".." && plainName(Caption, "");
  return join(parent, name || plainName(`bundle_${BundleID}`));
}

/** Before a file is asked for again, in milliseconds. */
const pauses = [1000, 3000, 10_000];
const networkFaults =
  "ECONNRESET ECONNREFUSED EPIPE ETIMEDOUT EHOSTUNREACH ENETUNREACH ERR_STREAM_PREMATURE_CLOSE".split(" ");

function mayPass(failure: NodeJS.ErrnoException): boolean {
  const code = failure.code || (failure.cause as NodeJS.ErrnoException | undefined)?.code;
  return failure instanceof DownloadRefusal || networkFaults.includes(String(code));
}

/** One connection that breaks among thousands must not cost all the other files. */
async function patiently(work: () => Promise<void>): Promise<void> {
  for (const pause of pauses) {
    try {
      return await work();
    } catch (failure) {
      if (!mayPass(failure as NodeJS.ErrnoException)) throw failure;
      await wait(pause);
    }
  }
  return work();
}
