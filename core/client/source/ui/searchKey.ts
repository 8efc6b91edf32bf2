/** Letters that have no decomposition into a base letter and a mark. */
const undecomposed: Record<string, string> = { ł: "l", ø: "o", đ: "d", ı: "i", ß: "ss", æ: "ae", œ: "oe" };

/** Returns a text as searches compare it, in lower case and without diacritics: "tomas" finds "Tomáš". */
export const searchKey = (text: string): string =>
  text
    .toLowerCase()
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "")
    .replace(/[łøđıßæœ]/g, (letter) => undecomposed[letter] ?? letter);

const wordsOf = (text: string): readonly string[] => searchKey(text).match(/[\p{L}\p{N}]+/gu) ?? [];
const beginWordsOf = (name: readonly string[], text: readonly string[]) =>
  text.every((word) => name.some((part) => part.startsWith(word)));

/** Whether each word of the text begins a word of the name, in any order: "petrenko" fits "Kovalenko-Petrenko, I." */
export const fitsName = (name: string, text: string): boolean => beginWordsOf(wordsOf(name), wordsOf(text));

/**
 * Returns the people with this name or number. If it is the whole name of some of them, returns only those: "olena koval"
 * isn't Olena Kovalchuk.
 */
export function findNamed<P extends { UIN?: number }>(
  people: readonly P[],
  text: string,
  nameOf: (person: P) => string,
): P[] {
  const words = wordsOf(text);
  const named: P[] = [];
  const whole: P[] = [];
  for (const person of people) {
    const name = wordsOf(nameOf(person));
    if (String(person.UIN) !== text && !beginWordsOf(name, words)) continue;
    named.push(person);
    if (name.every((part) => words.includes(part))) whole.push(person);
  }
  return whole.length ? whole : named;
}

const readingMs = 400;

/**
 * Whether the user can have read the items that were listed at `listedAt`. Until then, Enter isn't meant for the first
 * of several, but was pressed for the typed text, or pressed twice.
 */
export const canBeRead = (listedAt: number): boolean => performance.now() - listedAt > readingMs;

/**
 * Returns the only person found, or the only one of that name. Enter before the results are listed means this person:
 * without having seen the list, the user can't mean one of several.
 */
export function findOnly<P extends { UIN?: number; DisplayName: string }>(people: readonly P[], text: string) {
  const named = findNamed(people, text, ({ DisplayName }) => DisplayName);
  const [first, ...others] = named.length ? named : people;
  // A contact may be in several groups.
  return others.every(({ UIN }) => UIN === first?.UIN) ? first : undefined;
}
