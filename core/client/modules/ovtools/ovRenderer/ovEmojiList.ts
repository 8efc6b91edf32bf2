/** The list of emoji, and how often the user has used each. */
import { ovConst } from "../../../source/service/ovConst.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";
import { emojiPackages, emojiWithPicture } from "./emojiCatalogue.ts";

declare module "../other/ovComponents.ts" {
  interface PageEvents {
    /** Raised when a user has logged in. */
    loadPopularEmoji(): void;
  }
}

/** The number of uses of each character. Equal counts stay in the order of first use. */
type EmojiCounts = Record<string, number>;

interface EmojiStorage {
  save(counts: string): void;
  load(take: (counts: unknown) => void): void;
}

const saveDelayMs = 2000;
const withPicture = new Set(emojiWithPicture);
const allRows = emojiPackages.flat();

export function hasPicture(codePoint: number): boolean {
  return withPicture.has(codePoint);
}

export class OvEmojiList {
  #counts: EmojiCounts = {};
  #saving = false;
  readonly #storage: EmojiStorage | undefined;

  /** Without a storage, the counts are lost when the page is closed. */
  constructor(storage?: EmojiStorage) {
    this.#storage = storage;
  }

  /** Returns the rows of a package, numbered 1 to 7. */
  getPackage(number: number): readonly string[] {
    return emojiPackages[number - 1] ?? [];
  }

  getAllEmoji(): readonly string[] {
    return allRows;
  }

  getPlainList(): readonly number[] {
    return emojiWithPicture;
  }

  /** Returns the most frequently used rows of the picker. */
  getFavorites(limit?: number): string[] {
    return Object.entries(this.#counts)
      .sort(([, a], [, b]) => b - a)
      .map(([character]) => rowOf.get(character))
      .filter((row) => row !== undefined)
      .slice(0, limit || 20);
  }

  /** Counts the emoji of a sent text. */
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
    }, saveDelayMs);
  }

  /** Loads the counts of the logged-in user. */
  load(): void {
    this.#storage?.load((stored) => {
      if (!stored) return;
      const counts = ovService.StringToObj(stored);
      this.#counts = ovService.isObject(counts) ? (counts as EmojiCounts) : {};
    });
  }
}

const rowOf = new Map(allRows.map((row) => [characterOf(row), row]));

/** Returns the character of a row, which begins with a code such as "&#x1F600". */
export function characterOf(row: string): string {
  return String.fromCodePoint(Number.parseInt(row.slice(3), 16));
}

/** Creates the list for the logged-in user. The host stores the counts in the profile. */
export function emojiOfUser(root: RootScope): OvEmojiList {
  const owner = () => [ovConst.ServerInfo.ID, ovConst.UserInfo.UIN, ovConst.storageOpts.POPULARSMILES] as const;
  const list = new OvEmojiList({
    save: (counts) => void root.Storage.COMMON.save(...owner(), counts),
    load: (take) => void root.Storage.COMMON.load(...owner()).then(take),
  });
  root.$on("loadPopularEmoji", () => list.load());
  return list;
}
