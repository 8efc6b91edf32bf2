import { within } from "../../../modules/ovtools/other/askHost.ts";
import type { PlainRecord } from "../../../modules/ovtools/ovService/base/data.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../ovConst.ts";
import type { OVPrivatesList } from "./ovPrivatesList.ts";

/** Dialogs in one block, which each message in one of them rewrites. */
const maxBlockSize = 20;
/** Blocks in one transaction, each of which waits for the disk. */
const maxBlocksPerWrite = 5;
const saveDelay = 500;
/** A save without an answer must not hold up the next one. */
const patience = 15_000;

interface Block {
  /** Of two lists that were stored one after the other, the blocks don't fit together. */
  Of?: number;
  Data?: PlainRecord[];
}

interface FirstBlock extends Block {
  /** The version of the server's list. */
  DlgIdx?: number;
  Blocks?: number;
}

/**
 * The private dialogs as the profile keeps them, in the order in which they came about. They lie in blocks: a message
 * rewrites that of its dialog, not thousands. The first block is written last, and the others are worth nothing without it.
 */
export class StoredDialogs {
  readonly #list: OVPrivatesList;
  #made = 0;
  #version = 0;
  #blocks: number[][] = [[]];
  readonly #blockOf = new Map<number, number>();
  readonly #changed = new Set<number>();
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isWriting = false;

  constructor(list: OVPrivatesList) {
    this.#list = list;
  }

  /** What is stored, if it is a list of this version. */
  async load(version: number): Promise<PlainRecord[] | undefined> {
    const first: FirstBlock = await this.#read(0);
    if (!version || Number(first.DlgIdx) !== version || !first.Of) return undefined;
    const others = Array.from({ length: Number(first.Blocks) - 1 }, (_, index) => this.#read(index + 1));
    const blocks: Block[] = [first, ...(await Promise.all(others))];
    if (blocks.some(({ Of, Data }) => Of !== first.Of || !Array.isArray(Data))) return undefined;
    this.#made = first.Of;
    this.#arrange(blocks.map(({ Data = [] }) => Data.map(({ UIN }) => Number(UIN))));
    return blocks.flatMap(({ Data = [] }) => Data);
  }

  /** Stores the dialogs of these people in place of all others. */
  replace(uins: readonly number[], version: number): void {
    this.#made = Date.now();
    this.#version = version;
    const count = Math.max(Math.ceil(uins.length / maxBlockSize), 1);
    this.#arrange(Array.from({ length: count }, (_, at) => uins.slice(at * maxBlockSize, (at + 1) * maxBlockSize)));
    for (const block of this.#blocks.keys()) this.#change(block);
  }

  /** The dialog has changed, or is new. */
  change(uin: number, version: number): void {
    if (version !== this.#version) this.#change(0);
    this.#version = version;
    if (!this.#blockOf.has(uin)) {
      if ((this.#blocks.at(-1)?.length ?? 0) >= maxBlockSize) {
        this.#blocks.push([]);
        this.#change(0);
      }
      this.#blocks.at(-1)?.push(uin);
      this.#blockOf.set(uin, this.#blocks.length - 1);
    }
    const block = this.#blockOf.get(uin) ?? 0;
    // Earlier versions stored larger blocks.
    if ((this.#blocks[block]?.length ?? 0) > maxBlockSize) this.replace(this.#blocks.flat(), version);
    else this.#change(block);
  }

  /** The dialogs may be another user's from now on. */
  forget(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#changed.clear();
    this.#arrange([[]]);
  }

  #arrange(blocks: number[][]): void {
    this.#blocks = blocks;
    this.#blockOf.clear();
    for (const [block, uins] of blocks.entries()) for (const uin of uins) this.#blockOf.set(uin, block);
  }

  #change(block: number): void {
    this.#changed.add(block);
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      void this.#write();
    }, saveDelay);
  }

  /** Writes a few blocks at a time, so that the page can handle input in between. */
  async #write(): Promise<void> {
    if (this.#isWriting) return;
    this.#isWriting = true;
    while (this.#changed.size) {
      const blocks = [...this.#changed].sort((a, b) => b - a).slice(0, maxBlocksPerWrite);
      for (const block of blocks) this.#changed.delete(block);
      const texts = Object.fromEntries(blocks.map((block) => [nameOf(block), this.#textOf(block)]));
      await within(patience, this.#list.root.Storage.COMMON.saveTogether(texts));
    }
    this.#isWriting = false;
  }

  #textOf(block: number): string {
    const Data = (this.#blocks[block] ?? []).flatMap((uin) => this.#list.get(uin)?.info ?? []);
    const head = block ? {} : { DlgIdx: this.#version, Blocks: this.#blocks.length };
    return JSON.stringify({ ...head, Of: this.#made, Data });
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
