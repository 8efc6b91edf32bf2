/**
 * How the contents of a bundle come to the server. The host reads and sends what lies on the disk, thousands of files in
 * one go; what only the page holds goes from here, one file after the other.
 */
import { ovConst } from "../../../source/service/ovConst.ts";
import type { BundleFile, HashedFile } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { askHost, tellHost } from "../other/askHost.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";
import type { Collected, Source } from "./ovBundleFilesAssembler.ts";
import { hashContent, uploadContent } from "./ovFileUploading.ts";
import type { Work } from "./ovHttpUploader.ts";
import { normalizePath } from "./ovPathSecurity.ts";

/** A file of the bundle, its content, and where that lies on the disk: nowhere for what only the page holds. */
export interface Content extends Source {
  item: BundleFile;
  path: string;
}

export interface FileRoad {
  /** The SHA-1 of each content; empty for one that can't be read. */
  hash(contents: readonly Content[], work: Work): Promise<string[]>;
  /** Which of them have come to the server. */
  upload(contents: readonly Content[], work: Work): Promise<boolean[]>;
}

export function hostRoad(root: RootScope): FileRoad {
  const source = ({ path, item, lastModified }: Content): Omit<HashedFile, "hash"> => ({
    path,
    size: item.Size,
    lastModified,
  });

  async function run<Answer>({ signal, onPercent }: Work, ask: (owner: string) => Promise<Answer>): Promise<Answer> {
    const owner = `bundle ${ovConst.UserInfo.UIN} ${ovService.RandomHash(12)}`;
    const end = new AbortController();
    const news = { signal: end.signal };
    root.$on(
      "on_file_upload_prepare_progress",
      (_event, [progress]) => progress.owner === owner && onPercent(Number(progress.percent)),
      news,
    );
    signal.addEventListener("abort", () => tellHost(CMD.ce_file_upload_abort, owner), news);
    try {
      return await ask(owner);
    } finally {
      end.abort();
    }
  }

  return {
    hash: (contents, work) => run(work, (owner) => askHost(CMD.ce_bundlefiles_hash, contents.map(source), owner)),
    upload: (contents, work) =>
      run(work, (owner) => {
        const files = contents.map((content) => ({ ...source(content), hash: content.item.Hash }));
        return askHost(CMD.ce_bundlefiles_upload, files, owner);
      }),
  };
}

async function inTurn<Result>(
  contents: readonly Content[],
  { signal, onPercent }: Work,
  failed: Result,
  move: (content: Content, work: Work) => Promise<Result>,
): Promise<Result[]> {
  const total = sizeOf(contents);
  const results: Result[] = [];
  let done = 0;
  for (const content of contents) {
    const size = content.item.Size;
    const report = (percent: number) => onPercent((done * 100 + size * percent) / total);
    try {
      results.push(await move(content, { signal, onPercent: report }));
    } catch (failure) {
      signal.throwIfAborted();
      console.warn(`A file stays out of its bundle: ${failure}`);
      results.push(failed);
    }
    done += size;
  }
  return results;
}

export const pageRoad: FileRoad = {
  hash: (contents, work) => inTurn(contents, work, "", ({ file }, each) => hashContent(file, each)),
  upload: (contents, work) =>
    inTurn(contents, work, false, async ({ item, file }, each) => {
      await uploadContent(item.Hash, file, "", each);
      return true;
    }),
};

export const sizeOf = (contents: readonly Content[]): number => contents.reduce((sum, { item }) => sum + item.Size, 0);

/** Finds the contents on the disk. Of a folder one file is asked for: the others lie beside it. */
export async function findContents(
  items: readonly BundleFile[],
  sources: Collected["sources"],
  placeOf: (file: File) => Promise<string>,
): Promise<Content[]> {
  const above = new Map<string, string>();
  const contents: Content[] = [];
  for (const item of items) {
    const source = sources.get(item.ItemID);
    if (!source) continue;
    const [top = ""] = item.Path.split("/", 1);
    const inside = item.Path ? `${item.Path}/${item.Name}` : item.Name;
    let base = top ? above.get(top) : undefined;
    if (base === undefined) {
      const place = normalizePath(await placeOf(source.file));
      base = place.endsWith(`/${inside}`) ? place.slice(0, -inside.length) : "";
      above.set(top, base);
    }
    contents.push({ item, ...source, path: base && base + inside });
  }
  return contents;
}
