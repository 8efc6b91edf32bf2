import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../ovConst.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /** Made by the outbox. */
    stored: Stored;
  }
}

/** Not every key is worth a write. */
const pause = 300;
const shortPause = 10;
/** Before something is tried again. */
const longPause = 1000;

/** Which server was the first one at its address. */
const firstServer = "server-";

/** Values of the user that are written to the profile soon after they changed, those that changed together in one go. */
export class Stored {
  /** Whether the disk has refused the last write: what has changed is with the page alone. */
  isRefused = false;
  readonly #root: Pick<RootScope, "Storage">;
  readonly #changed = new Map<string, unknown>();
  readonly #newest = new Map<string, unknown>();
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** On a clock that nobody sets back: the next write would wait for hours. */
  #written = Number.NEGATIVE_INFINITY;
  /** How many writes the disk has not answered. */
  #underWay = 0;
  /** Kept when nothing is left to write. */
  #promise: PromiseWithResolvers<void> | undefined;
  /** What the names of another server's values end with. */
  #mark = "";
  #marking: Promise<void> | undefined;

  constructor(root: Pick<RootScope, "Storage">) {
    this.#root = root;
    // The page is about to go.
    globalThis.addEventListener?.("beforeunload", () => void this.write());
  }

  /** Whoever took a slow answer for none would overwrite what is stored: so this one waits. */
  async read(name: string): Promise<unknown> {
    this.#marking ??= this.#findMark();
    await this.#marking;
    return this.#read(name + this.#mark);
  }

  /**
   * A server may be set up anew, or another one answer at its address, which gives the same numbers to other people: what was
   * written to the first ones stays theirs.
   */
  async #findMark(): Promise<void> {
    const server = String(ovConst.UserInfo.ServID ?? "");
    if (!server) return;
    const first = await this.#read(firstServer);
    if (first === null) this.change(firstServer, server);
    else if (first !== server) this.#mark = server;
  }

  async #read(name: string): Promise<unknown> {
    for (;;) {
      try {
        return await this.#root.Storage.COMMON.read(name);
      } catch (failure) {
        console.error(`What was written before can't be read yet: ${failure}`);
        await new Promise((resolve) => setTimeout(resolve, longPause));
      }
    }
  }

  /** An empty text removes the value. */
  change(name: string, value: unknown): void {
    this.#changed.set(name + this.#mark, value);
    this.#newest.set(name + this.#mark, value);
    this.#writeIn(Math.max(this.#written + pause - performance.now(), shortPause));
  }

  #writeIn(time: number): void {
    this.#timer ??= setTimeout(() => void this.write(), time);
  }

  /** Writes at once whatever has changed. Resolves when the disk has it, however often that takes. */
  write(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#promise ??= Promise.withResolvers();
    const { promise } = this.#promise;
    void this.#writeChanged();
    return promise;
  }

  async #writeChanged(): Promise<void> {
    const values = Object.fromEntries(this.#changed);
    this.#changed.clear();
    this.#written = performance.now();
    this.#underWay++;
    try {
      await this.#root.Storage.COMMON.saveTogether(values);
      this.isRefused = false;
    } catch (failure) {
      console.error(`What was written can't be kept yet: ${failure}`);
      this.isRefused = true;
      for (const [name, value] of Object.entries(values)) {
        if (this.#newest.get(name) === value) this.#changed.set(name, value);
      }
      this.#writeIn(longPause);
    }
    this.#underWay--;
    if (this.#underWay || this.#changed.size) return;
    this.#promise?.resolve();
    this.#promise = undefined;
  }

  /** Another user logs in: what is left belongs to the one before. */
  forget(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#changed.clear();
    this.#newest.clear();
    this.#promise = undefined;
    this.#marking = undefined;
    this.#mark = "";
    this.isRefused = false;
  }
}
