import type { PlainRecord } from "../../../modules/ovtools/ovService/base/data.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../ovConst.ts";
import type { OVPrivatesList } from "./ovPrivatesList.ts";

/** Dialogs per block. Each new message rewrites the block of its dialog. */
const maxBlockSize = 20;
/** Blocks per transaction. */
const maxBlocksPerWrite = 5;
const saveDelayMs = 500;
/** The delay before a failed write is retried. The disk may stay full for hours. */
const retryDelayMs = 5000;

interface Block {
  /** Identifies the list that the block belongs to: blocks of different lists don't fit together. */
  Of?: number;
  Data?: PlainRecord[];
}

interface FirstBlock extends Block {
  /** The version of the server's list. */
  DlgIdx?: number;
  /** The server's own ID. Another server may have got its address. */
  Server?: number | string;
  Blocks?: number;
}

/**
 * Persists the private dialogs in the profile, in the order of their creation. They are split into blocks, so that a
 * new message rewrites a few dialogs and not thousands. The first block is written last: without it the others are
 * invalid.
 */
export class StoredDialogs {
  readonly #list: OVPrivatesList;
  #listId = 0;
  #version = 0;
  #blocks: number[][] = [[]];
  readonly #blockOf = new Map<number, number>();
  readonly #changed = new Set<number>();
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isWriting = false;

  constructor(list: OVPrivatesList) {
    this.#list = list;
  }

  /** Returns the stored dialogs if they are of this version. */
  async load(version: number): Promise<PlainRecord[] | undefined> {
    const first: FirstBlock = await this.#read(0);
    if (!version || Number(first.DlgIdx) !== version || !first.Of) return undefined;
    if (first.Server !== ovConst.UserInfo.ServID) return undefined;
    const others = Array.from({ length: Number(first.Blocks) - 1 }, (_, index) => this.#read(index + 1));
    const blocks: Block[] = [first, ...(await Promise.all(others))];
    if (blocks.some(({ Of, Data }) => Of !== first.Of || !Array.isArray(Data))) return undefined;
    this.#listId = first.Of;
    this.#setBlocks(blocks.map(({ Data = [] }) => Data.map(({ UIN }) => Number(UIN))));
    return blocks.flatMap(({ Data = [] }) => Data);
  }

  /** Replaces the whole list. */
  replace(uins: readonly number[], version: number): void {
    this.#listId = Date.now();
    this.#version = version;
    const count = Math.max(Math.ceil(uins.length / maxBlockSize), 1);
    this.#setBlocks(Array.from({ length: count }, (_, at) => uins.slice(at * maxBlockSize, (at + 1) * maxBlockSize)));
    for (const block of this.#blocks.keys()) this.#scheduleWrite(block);
  }

  /** Called when a dialog has changed or is new. */
  change(uin: number, version: number): void {
    if (version !== this.#version) this.#scheduleWrite(0);
    this.#version = version;
    if (!this.#blockOf.has(uin)) {
      if ((this.#blocks.at(-1)?.length ?? 0) >= maxBlockSize) {
        this.#blocks.push([]);
        this.#scheduleWrite(0);
      }
      this.#blocks.at(-1)?.push(uin);
      this.#blockOf.set(uin, this.#blocks.length - 1);
    }
    const block = this.#blockOf.get(uin) ?? 0;
    // Earlier releases stored larger blocks.
    if ((this.#blocks[block]?.length ?? 0) > maxBlockSize) this.replace(this.#blocks.flat(), version);
    else this.#scheduleWrite(block);
  }

  /** Called when another user may have logged in. */
  forget(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#changed.clear();
    this.#setBlocks([[]]);
  }

  #setBlocks(blocks: number[][]): void {
    this.#blocks = blocks;
    this.#blockOf.clear();
    for (const [block, uins] of blocks.entries()) for (const uin of uins) this.#blockOf.set(uin, block);
  }

  #scheduleWrite(block: number, delayMs = saveDelayMs): void {
    this.#changed.add(block);
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      void this.#write();
    }, delayMs);
  }

  /** Writes a few blocks at a time, so that the page can handle input in between. */
  async #write(): Promise<void> {
    if (this.#isWriting) return;
    this.#isWriting = true;
    while (this.#changed.size) {
      const blocks = [...this.#changed].sort((a, b) => b - a).slice(0, maxBlocksPerWrite);
      for (const block of blocks) this.#changed.delete(block);
      const texts = Object.fromEntries(blocks.map((block) => [nameOf(block), this.#textOf(block)]));
      const allBlocks = this.#blocks;
      try {
        await this.#list.root.Storage.COMMON.saveTogether(texts);
      } catch (failure) {
        console.error(`The list of dialogs can't be stored yet: ${failure}`);
        // The list was replaced, or the user has logged out.
        if (this.#blocks !== allBlocks) continue;
        // The first block must not be written before these: it would make their stored versions valid.
        for (const block of blocks) this.#scheduleWrite(block, retryDelayMs);
        break;
      }
    }
    this.#isWriting = false;
  }

  #textOf(block: number): string {
    const Data = (this.#blocks[block] ?? []).flatMap((uin) => this.#list.get(uin)?.info ?? []);
    const Server = ovConst.UserInfo.ServID;
    const head: FirstBlock = block ? {} : { DlgIdx: this.#version, Server, Blocks: this.#blocks.length };
    return JSON.stringify({ ...head, Of: this.#listId, Data });
  }

  async #read(block: number): Promise<Block> {
    const text = await this.#list.root.Storage.COMMON.load("", "", nameOf(block));
    const stored = ovService.StringToObj(text ?? "");
    return ovService.isObject(stored) ? stored : {};
  }
}

function nameOf(block: number): string {
  return `${ovConst.storageOpts.DIALOG_LIST}${block || ""}`;
}
