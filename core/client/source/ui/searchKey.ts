/** Letters that have no decomposition into a base letter and a mark. */
const undecomposed: Record<string, string> = { ł: "l", ø: "o", đ: "d", ı: "i", ß: "ss", æ: "ae", œ: "oe" };

/** Returns a text as searches compare it, in lower case and without diacritics: "tomas" finds "Tomáš". */
export const searchKey = (text: string): string =>
  text
    .toLowerCase()
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "")
    .replace(/[łøđıßæœ]/g, (letter) => undecomposed[letter] ?? letter);

/** Whether each word of the text begins a word of the name, in any order: "petrenko" fits "Kovalenko-Petrenko, I." */
export function fitsName(name: string, text: string): boolean {
  const split = (words: string) => searchKey(words).split(/[^\p{L}\p{N}]+/u);
  const names = split(name);
  return split(text).every((word) => names.some((part) => part.startsWith(word)));
}

/**
 * Returns the only person whose name fits the text. Enter before the results are listed means this person: without
 * having seen the list, the user can't mean one of several.
 */
export function findOnly<P extends { UIN?: number; DisplayName: string }>(people: readonly P[], text: string) {
  const [named, ...others] = people.filter(({ DisplayName }) => fitsName(DisplayName, text));
  // A contact may be in several groups.
  return others.every(({ UIN }) => UIN === named?.UIN) ? named : undefined;
}
