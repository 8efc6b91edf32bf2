/**
 * How the contents of a bundle come to the server. The host finds, reads and sends what lies on the disk, thousands of
 * files in one go; what only the page holds goes one file after the other.
 */
import type { BundleFile, HashedFile, ListedFile } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { askHost, HostRefusal } from "../other/askHost.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { hashContent, runHostTask, type TaskOptions, uploadContent } from "./ovFileUploading.ts";

export interface BundleSource {
  /** The SHA-1 of each content; empty for one that can't be read. */
  hash(files: readonly BundleFile[], work: TaskOptions): Promise<string[]>;
  /** Which of them have come to the server. */
  upload(files: readonly BundleFile[], work: TaskOptions): Promise<boolean[]>;
}

/** What lies at places on the disk, with everything in them. */
export const listPlaces = (root: RootScope, places: readonly string[], signal: AbortSignal): Promise<ListedFile[]> =>
  runHostTask(root, { signal, onPercent: () => {} }, (owner) => askHost(CMD.ce_bundlefiles_list, places, owner));

/** For files on the disk, by the ids of their items. */
export function diskSource(root: RootScope, sources: ReadonlyMap<string, ListedFile>): BundleSource {
  const found = (files: readonly BundleFile[]): HashedFile[] =>
    files.flatMap(({ ItemID, Hash: hash }) => {
      const source = sources.get(ItemID);
      return source ? [{ path: source.path, size: source.size, lastModified: source.lastModified, hash }] : [];
    });
  return {
    hash: (files, work) => runHostTask(root, work, (owner) => askHost(CMD.ce_bundlefiles_hash, found(files), owner)),
    upload: (files, work) =>
      runHostTask(root, work, (owner) => askHost(CMD.ce_bundlefiles_upload, found(files), owner)),
  };
}

/** For files of the page, by the ids of their items. */
export function pageSource(root: RootScope, sources: ReadonlyMap<string, File>): BundleSource {
  async function inTurn<Result>(
    files: readonly BundleFile[],
    { signal, onPercent }: TaskOptions,
    failed: Result,
    move: (source: File, work: TaskOptions, item: BundleFile) => Promise<Result>,
  ): Promise<Result[]> {
    const total = sizeOf(files);
    const results: Result[] = [];
    let done = 0;
    for (const item of files) {
      const report = (percent: number) => onPercent((done * 100 + item.Size * percent) / total);
      const source = sources.get(item.ItemID);
      try {
        results.push(source ? await move(source, { signal, onPercent: report }, item) : failed);
      } catch (failure) {
        signal.throwIfAborted();
        // A full disk or a lost server takes none of the others, either.
        if (failure instanceof HostRefusal) throw failure;
        console.warn(`A file stays out of its bundle: ${failure}`);
        results.push(failed);
      }
      done += item.Size;
    }
    return results;
  }

  return {
    hash: (files, work) => inTurn(files, work, "", hashContent),
    upload: (files, work) =>
      inTurn(files, work, false, async (source, each, { Hash }) => {
        await uploadContent(root, Hash, source, each);
        return true;
      }),
  };
}

export const sizeOf = (files: readonly BundleFile[]): number => files.reduce((sum, { Size }) => sum + Size, 0);
