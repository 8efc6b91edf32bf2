/**
 * Hashes and uploads the files of a bundle. Files on the disk are handled by the host, thousands in one request. Files
 * that exist only in the page are handled one by one.
 */
import type { BundleFile, HashedFile, ListedFile } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { askHost, HostRefusal } from "../other/askHost.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { hashContent, runHostTask, type TaskOptions, uploadContent, uploadHashedFiles } from "./ovFileUploading.ts";

export interface BundleSource {
  /** Returns the SHA-1 of each file, or an empty text if it can't be read. */
  hash(files: readonly BundleFile[], work: TaskOptions): Promise<string[]>;
  /** Returns for each file whether it was uploaded. */
  upload(files: readonly BundleFile[], work: TaskOptions): Promise<boolean[]>;
}

/** Returns the files and folders at the given paths, with everything in them. */
export const listPlaces = (root: RootScope, places: readonly string[], signal: AbortSignal): Promise<ListedFile[]> =>
  runHostTask(root, { signal, onPercent: () => {} }, (owner) => askHost(CMD.ce_bundlefiles_list, places, owner));

/** Creates a source for files on the disk, by their `ItemID`. */
export function diskSource(root: RootScope, sources: ReadonlyMap<string, ListedFile>): BundleSource {
  const found = (files: readonly BundleFile[]): HashedFile[] =>
    files.flatMap(({ ItemID, Hash: hash }) => {
      const source = sources.get(ItemID);
      return source ? [{ path: source.path, size: source.size, lastModified: source.lastModified, hash }] : [];
    });
  return {
    hash: (files, work) => runHostTask(root, work, (owner) => askHost(CMD.ce_bundlefiles_hash, found(files), owner)),
    upload: (files, work) => uploadHashedFiles(root, found(files), work),
  };
}

/** Creates a source for files that exist only in the page, by their `ItemID`. */
export function pageSource(root: RootScope, sources: ReadonlyMap<string, File>): BundleSource {
  async function forEachFile<Result>(
    files: readonly BundleFile[],
    { signal, onPercent }: TaskOptions,
    failed: Result,
    handle: (source: File, work: TaskOptions, item: BundleFile) => Promise<Result>,
  ): Promise<Result[]> {
    const total = sizeOf(files);
    const results: Result[] = [];
    let done = 0;
    for (const item of files) {
      const report = (percent: number) => onPercent((done * 100 + item.Size * percent) / total);
      const source = sources.get(item.ItemID);
      try {
        results.push(source ? await handle(source, { signal, onPercent: report }, item) : failed);
      } catch (failure) {
        signal.throwIfAborted();
        // The cause affects all files, such as a full disk or a lost connection, so the rest would fail as well.
        if (failure instanceof HostRefusal) throw failure;
        console.warn(`A file stays out of its bundle: ${failure}`);
        results.push(failed);
      }
      done += item.Size;
    }
    return results;
  }

  return {
    hash: (files, work) => forEachFile(files, work, "", hashContent),
    upload: (files, work) =>
      forEachFile(files, work, false, async (source, each, { Hash }) => {
        await uploadContent(root, Hash, source, each);
        return true;
      }),
  };
}

export const sizeOf = (files: readonly BundleFile[]): number => files.reduce((sum, { Size }) => sum + Size, 0);
