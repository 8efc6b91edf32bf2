import { mkdir, rm, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { getProfilePath } from "../Profile.ts";
import { fetchFile } from "./fetchFile.ts";

/** By which a picture is kept: its hash and its ending. Nothing for an address that names no content. */
function parseCacheKey(url: string): string | undefined {
  const [, hash, name] = /\/([\da-f]{40})\/([^/]+)$/i.exec(URL.parse(url)?.pathname ?? "") ?? [];
  const ending = /\.[\w-]+$/.exec(name ?? "")?.[0];
  return hash && ending && hash + ending.toLowerCase();
}

/** Pictures that were looked at stay on the disk: to see or save one again takes no request. */
export class ImageCache {
  readonly #folder: () => string;
  readonly #coming = new Map<string, Promise<string>>();

  constructor(folder = () => `${getProfilePath()}/cache/images`) {
    this.#folder = folder;
  }

  /** Gives the path of the picture, which is fetched when it is not there yet: once, however many ask for it. */
  async ensureCached(url: string): Promise<string> {
    const key = parseCacheKey(url);
    if (!key) throw new Error("this address names no content");
    const path = join(this.#folder(), key);
    const status = await stat(path).catch(() => undefined);
    if (status?.isFile()) return path;
    const coming = this.#coming.get(key) ?? this.#fetch(url, path).finally(() => this.#coming.delete(key));
    this.#coming.set(key, coming);
    return coming;
  }

  async #fetch(url: string, path: string): Promise<string> {
    await mkdir(this.#folder(), { recursive: true });
    const [hash] = basename(path).split(".", 1);
    const options = { hash, signal: new AbortController().signal, onProgress: () => {} };
    await fetchFile(url, path, options).catch(async (failure) => {
      // What is kept is never asked for again, so it has to be the right one.
      await rm(path, { force: true });
      throw failure;
    });
    return path;
  }
}
