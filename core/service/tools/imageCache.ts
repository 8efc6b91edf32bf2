import { mkdir, rm, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { getProfilePath } from "../Profile.ts";
import { fetchFile } from "./fetchFile.ts";

/**
 * Returns the name of a picture in the cache: its hash and its extension. Returns undefined if the address contains no
 * hash.
 */
function parseCacheKey(url: string): string | undefined {
  const [, hash, name] = /\/([\da-f]{40})\/([^/]+)$/i.exec(URL.parse(url)?.pathname ?? "") ?? [];
  const ending = /\.[\w-]+$/.exec(name ?? "")?.[0];
  return hash && ending && hash + ending.toLowerCase();
}

/** Caches pictures from the server on disk, so that viewing or saving one again needs no request. */
export class ImageCache {
  readonly #folder: () => string;
  readonly #pending = new Map<string, Promise<string>>();

  constructor(folder = () => `${getProfilePath()}/cache/images`) {
    this.#folder = folder;
  }

  /**
   * Returns the path of a cached picture and downloads it first if necessary. Simultaneous calls share one download.
   */
  async ensureCached(url: string): Promise<string> {
    const key = parseCacheKey(url);
    if (!key) throw new Error("this address names no content");
    const path = join(this.#folder(), key);
    const status = await stat(path).catch(() => undefined);
    if (status?.isFile()) return path;
    const download = this.#pending.get(key) ?? this.#fetch(url, path).finally(() => this.#pending.delete(key));
    this.#pending.set(key, download);
    return download;
  }

  async #fetch(url: string, path: string): Promise<string> {
    await mkdir(this.#folder(), { recursive: true });
    const [hash] = basename(path).split(".", 1);
    const options = { hash, signal: new AbortController().signal, onProgress: () => {} };
    await fetchFile(url, path, options).catch(async (failure) => {
      // Cached files are never downloaded again, so a wrong one must not stay.
      await rm(path, { force: true });
      throw failure;
    });
    return path;
  }
}
