import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { BundleDownload } from "../../client/modules/cmd/channelRecords.ts";
import { WriteFile } from "../files.ts";
import { DownloadRefusal } from "./fetchFile.ts";
import { makeFolderInside, placeInside, plainName } from "./safeNames.ts";

/** Gets one file from the server into a place on the disk, whole or not at all. */
export type FetchFile = (url: string, target: string, onBytes: (bytes: number) => void) => Promise<void>;

export interface BundleProgress {
  name: string;
  done: number;
  total: number;
}

/**
 * Fills a folder with the files of a bundle and the folders that they lie in, and tells where it is. What is there under
 * the same name is replaced. Entries whose paths lead out of it are left out; the first file that can't be got ends it.
 */
export async function downloadBundleFiles(
  bundle: BundleDownload,
  parent: string,
  fetchFile: FetchFile,
  onProgress: (progress: BundleProgress) => void,
): Promise<string> {
  const root = rootOf(bundle, parent);
  await mkdir(root, { recursive: true });
  for (const { Path } of bundle.Folders) {
    const folder = placeInside(root, Path);
    if (folder) await makeFolderInside(root, folder);
  }
  const total = bundle.Files.reduce((sum, { Size }) => sum + Size, 0);
  let done = 0;
  for (const { Name, Path, Size, Url } of bundle.Files) {
    const target = Name && placeInside(root, Path ? `${Path}/${Name}` : Name);
    if (!target) continue;
    await makeFolderInside(root, dirname(target));
    const report = (bytes: number): void => onProgress({ name: Name, total, done: done + bytes });
    if (Size) await patiently(() => fetchFile(Url, target, report));
    else if (!(await WriteFile(target, ""))) throw new Error(`${target} can't be written`);
    done += Size;
    report(0);
  }
  return root;
}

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
