import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../ovConst.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /** Created by the outbox. */
    userStorage: UserStorage;
  }
}

/** Throttles writes while the user types. */
const writeIntervalMs = 300;
const batchDelayMs = 10;
/** The delay before a failed read or write is retried. */
const retryDelayMs = 1000;

/** Where the ID of the first server at this address is stored. */
const firstServerKey = "server-";

/** Persists values of the user in the profile. Writes are throttled, batched and retried until they succeed. */
export class UserStorage {
  /** Whether the last write failed: recent changes exist only in the page. */
  hasWriteFailed = false;
  readonly #root: Pick<RootScope, "Storage">;
  readonly #dirty = new Map<string, unknown>();
  readonly #latest = new Map<string, unknown>();
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** Monotonic (`performance.now()`). With the wall clock, setting it back would delay the next write for hours. */
  #lastWriteAt = Number.NEGATIVE_INFINITY;
  /** Writes in flight. */
  #activeWrites = 0;
  /** Resolved when everything has been written. */
  #flushed: PromiseWithResolvers<void> | undefined;
  /** Added to the keys of a server other than the first one at its address. */
  #keySuffix = "";
  /**
   * The ID of this server if it is the first one at its address. Written with each value, as the profile stores nothing
   * before the server is saved.
   */
  #firstServer = "";
  #suffixLoaded: Promise<void> | undefined;

  constructor(root: Pick<RootScope, "Storage">) {
    this.#root = root;
    globalThis.addEventListener?.("beforeunload", () => void this.flush());
  }

  /** Retries until the storage answers: a failed read taken for "no value" would overwrite the stored one. */
  async read(name: string): Promise<unknown> {
    this.#suffixLoaded ??= this.#loadSuffix();
    await this.#suffixLoaded;
    return this.#read(name + this.#keySuffix);
  }

  /**
   * If a server is set up anew, or another one gets its address, it gives the same user numbers to other people. A key
   * suffix keeps their texts apart.
   */
  async #loadSuffix(): Promise<void> {
    const server = String(ovConst.UserInfo.ServID ?? "");
    if (!server) return;
    const first = await this.#read(firstServerKey);
    if (first === null) this.#firstServer = server;
    else if (first !== server) this.#keySuffix = server;
  }

  async #read(name: string): Promise<unknown> {
    for (;;) {
      try {
        return await this.#root.Storage.COMMON.read(name);
      } catch (failure) {
        console.error(`What was written before can't be read yet: ${failure}`);
        await new Promise((resolve) => setTimeout(resolve, retryDelayMs));
      }
    }
  }

  /** An empty string removes the value. */
  set(name: string, value: unknown): void {
    this.#change(name + this.#keySuffix, value);
    if (this.#firstServer) this.#change(firstServerKey, this.#firstServer);
    this.#scheduleWrite(Math.max(this.#lastWriteAt + writeIntervalMs - performance.now(), batchDelayMs));
  }

  #change(key: string, value: unknown): void {
    this.#dirty.set(key, value);
    this.#latest.set(key, value);
  }

  #scheduleWrite(time: number): void {
    this.#timer ??= setTimeout(() => void this.flush(), time);
  }

  /** Writes all changes immediately. Resolves when they are on disk, after as many retries as that takes. */
  flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#flushed ??= Promise.withResolvers();
    const { promise } = this.#flushed;
    void this.#writeDirty();
    return promise;
  }

  async #writeDirty(): Promise<void> {
    const values = Object.fromEntries(this.#dirty);
    this.#dirty.clear();
    this.#lastWriteAt = performance.now();
    this.#activeWrites++;
    try {
      await this.#root.Storage.COMMON.saveTogether(values);
      this.hasWriteFailed = false;
    } catch (failure) {
      console.error(`What was written can't be kept yet: ${failure}`);
      this.hasWriteFailed = true;
      for (const [name, value] of Object.entries(values)) {
        if (this.#latest.get(name) === value) this.#dirty.set(name, value);
      }
      this.#scheduleWrite(retryDelayMs);
    }
    this.#activeWrites--;
    if (this.#activeWrites || this.#dirty.size) return;
    this.#flushed?.resolve();
    this.#flushed = undefined;
  }

  /** Called when another user logs in. Unwritten changes of the previous user are dropped. */
  clear(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#dirty.clear();
    this.#latest.clear();
    this.#flushed = undefined;
    this.#suffixLoaded = undefined;
    this.#keySuffix = "";
    this.#firstServer = "";
    this.hasWriteFailed = false;
  }
}
