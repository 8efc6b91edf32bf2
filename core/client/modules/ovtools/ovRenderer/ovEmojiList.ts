/** Which emoji there are, and which of them the user likes best. */
import { ovConst } from "../../../source/service/ovConst.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";
import { emojiPackages, emojiWithPicture } from "./emojiCatalogue.ts";

declare module "../other/ovComponents.ts" {
  interface PageEvents {
    /** A user has logged in. */
    loadPopularEmoji(): void;
  }
}

/** How often each character was used; those of equal number stay in the order of their first use. */
type EmojiCounts = Record<string, number>;

interface EmojiStorage {
  save(counts: string): void;
  load(take: (counts: unknown) => void): void;
}

const saveDelay = 2000;
const withPicture = new Set(emojiWithPicture);
const allRows = emojiPackages.flat();

export function hasPicture(codePoint: number): boolean {
  return withPicture.has(codePoint);
}

export class OvEmojiList {
  #counts: EmojiCounts = {};
  #saving = false;
  readonly #storage: EmojiStorage | undefined;

  /** Without a storage the counts end with the page. */
  constructor(storage?: EmojiStorage) {
    this.#storage = storage;
  }

  /** The rows of one of the packages 1 to 7. */
  getPackage(number: number): readonly string[] {
    return emojiPackages[number - 1] ?? [];
  }

  getAllEmoji(): readonly string[] {
    return allRows;
  }

  getPlainList(): readonly number[] {
    return emojiWithPicture;
  }

  /** The rows of the picker that were used most. */
  getFavorites(limit?: number): string[] {
    return Object.entries(this.#counts)
      .sort(([, a], [, b]) => b - a)
      .map(([character]) => rowOf.get(character))
      .filter((row) => row !== undefined)
      .slice(0, limit || 20);
  }

  /** Counts the emoji of a text that was sent. */
  trackEmojisInText(text: string): void {
    for (const character of text) {
      if (withPicture.has(character.codePointAt(0) as number)) this.incPopularSmileCount(character);
    }
  }

  incPopularSmileCount(character: string): void {
    this.#counts[character] = (this.#counts[character] ?? 0) + 1;
    if (!this.#storage || this.#saving) return;
    this.#saving = true;
    setTimeout(() => {
      this.#saving = false;
      this.#storage?.save(JSON.stringify(this.#counts));
    }, saveDelay);
  }

  /** Takes the counts of the user who has logged in. */
  load(): void {
    this.#storage?.load((stored) => {
      if (!stored) return;
      const counts = ovService.StringToObj(stored);
      this.#counts = ovService.isObject(counts) ? (counts as EmojiCounts) : {};
    });
  }
}

const rowOf = new Map(allRows.map((row) => [characterOf(row), row]));

/** The character itself, which a row writes as "&#x1F600". */
export function characterOf(row: string): string {
  return String.fromCodePoint(Number.parseInt(row.slice(3), 16));
}

/** The list with the counts of whoever is logged in, which lie in the host's profile. */
export function emojiOfUser(root: RootScope): OvEmojiList {
  const owner = () => [ovConst.ServerInfo.ID, ovConst.UserInfo.UIN, ovConst.storageOpts.POPULARSMILES] as const;
  const list = new OvEmojiList({
    save: (counts) => void root.Storage.COMMON.save(...owner(), counts),
    load: (take) => void root.Storage.COMMON.load(...owner()).then(take),
  });
  root.$on("loadPopularEmoji", () => list.load());
  return list;
}
