import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../ovConst.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /** Made by the outbox. */
    userStorage: UserStorage;
  }
}

/** Not every key is worth a write. */
const writeIntervalMs = 300;
const batchDelayMs = 10;
/** Before something is tried again. */
const retryDelayMs = 1000;

/** Which server was the first one at its address. */
const firstServerKey = "server-";

/** Values of the user that are written to the profile soon after they changed, those that changed together in one go. */
export class UserStorage {
  /** Whether the disk has refused the last write: what has changed is with the page alone. */
  hasWriteFailed = false;
  readonly #root: Pick<RootScope, "Storage">;
  readonly #dirty = new Map<string, unknown>();
  readonly #latest = new Map<string, unknown>();
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** On a clock that nobody sets back: the next write would wait for hours. */
  #lastWriteAt = Number.NEGATIVE_INFINITY;
  /** How many writes the disk has not answered. */
  #activeWrites = 0;
  /** Kept when nothing is left to write. */
  #flushed: PromiseWithResolvers<void> | undefined;
  /** What the names of another server's values end with. */
  #keySuffix = "";
  #suffixLoaded: Promise<void> | undefined;

  constructor(root: Pick<RootScope, "Storage">) {
    this.#root = root;
    // The page is about to go.
    globalThis.addEventListener?.("beforeunload", () => void this.flush());
  }

  /** Whoever took a slow answer for none would overwrite what is stored: so this one waits. */
  async read(name: string): Promise<unknown> {
    this.#suffixLoaded ??= this.#loadSuffix();
    await this.#suffixLoaded;
    return this.#read(name + this.#keySuffix);
  }

  /**
   * A server may be set up anew, or another one answer at its address, which gives the same numbers to other people: what was
   * written to the first ones stays theirs.
   */
  async #loadSuffix(): Promise<void> {
    const server = String(ovConst.UserInfo.ServID ?? "");
    if (!server) return;
    const first = await this.#read(firstServerKey);
    if (first === null) this.set(firstServerKey, server);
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

  /** An empty text removes the value. */
  set(name: string, value: unknown): void {
    this.#dirty.set(name + this.#keySuffix, value);
    this.#latest.set(name + this.#keySuffix, value);
    this.#scheduleWrite(Math.max(this.#lastWriteAt + writeIntervalMs - performance.now(), batchDelayMs));
  }

  #scheduleWrite(time: number): void {
    this.#timer ??= setTimeout(() => void this.flush(), time);
  }

  /** Writes at once whatever has changed. Resolves when the disk has it, however often that takes. */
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

  /** Another user logs in: what is left belongs to the one before. */
  clear(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#dirty.clear();
    this.#latest.clear();
    this.#flushed = undefined;
    this.#suffixLoaded = undefined;
    this.#keySuffix = "";
    this.hasWriteFailed = false;
  }
}
