/** Searches displayed messages for a text: highlights all matches and moves from one to the next. */

const hitClass = "findItem";
const selectedClass = "findItemSelected";

interface Range {
  from: number;
  to: number;
}

export class OvTextFinder {
  /** In document order. Messages added later aren't searched until the next search. */
  #hits: HTMLElement[] = [];
  #selected = 0;
  #text = "";

  /** Such as "2 / 14", or "0" without matches. Empty before the first search. */
  get result(): string {
    if (!this.#text) return "";
    return this.#hits.length ? `${this.#selected + 1} / ${this.#hits.length}` : "0";
  }

  /**
   * Highlights all words of the text in the container's messages. Searching for the same text again selects the next
   * match.
   */
  find(container: Element, searched: string): void {
    const text = searched.trim().toLowerCase();
    if (!text) return;
    // Without matches the search is repeated, because older messages may have been loaded since.
    if (text === this.#text && this.#hits.length) {
      this.#select((this.#selected + 1) % this.#hits.length);
      return;
    }
    this.clear();
    this.#text = text;
    // Not from the lower-case text, in which "İ" is two characters that don't match it.
    const words = searched.trim().split(/\s+/).map(patternOf);
    for (const node of [...container.querySelectorAll(".messageText")].flatMap(ownText)) {
      // Backwards, so that the remaining offsets stay valid while the text node is split.
      for (const range of rangesOf(node.data, words).reverse()) highlight(node, range);
    }
    this.#hits = [...container.querySelectorAll<HTMLElement>(`.${hitClass}`)];
    this.#select(0);
  }

  /** Removes all highlights. */
  clear(): void {
    const parents = new Set(this.#hits.map(({ parentNode }) => parentNode));
    for (const match of this.#hits) match.replaceWith(...match.childNodes);
    for (const parent of parents) parent?.normalize();
    this.#hits = [];
    this.#selected = 0;
    this.#text = "";
  }

  #select(index: number): void {
    this.#hits[this.#selected]?.classList.remove(selectedClass);
    const match = this.#hits[index];
    if (!match) return;
    this.#selected = index;
    match.classList.add(selectedClass);
    match.scrollIntoView({ block: "center" });
  }
}

const patternOf = (word: string) => new RegExp(word.replace(/\W/gu, escapeCharacter), "giu");
const escapeCharacter = (sign: string) => `\\u{${(sign.codePointAt(0) as number).toString(16)}}`;

/** Returns the text nodes of the message itself and of its links, but not those of quotes, tables and files. */
function ownText(message: Element): Text[] {
  return [...message.childNodes].flatMap((node) => {
    if (node instanceof Text) return [node];
    // Some message types wrap their whole text in an element.
    const isText = node instanceof Element && node.matches("a, .ov-bidi, .ov-indented");
    return isText ? ownText(node) : [];
  });
}

/** Returns the matches of all words. Overlapping matches are merged. */
function rangesOf(text: string, words: readonly RegExp[]): Range[] {
  const found = words.flatMap((word) =>
    [...text.matchAll(word)].map((match): Range => ({ from: match.index, to: match.index + match[0].length })),
  );
  const ranges: Range[] = [];
  for (const range of found.sort((a, b) => a.from - b.from)) {
    const last = ranges.at(-1);
    if (last && range.from < last.to) last.to = Math.max(last.to, range.to);
    else ranges.push(range);
  }
  return ranges;
}

function highlight(node: Text, { from, to }: Range): void {
  const match = document.createElement("fndel");
  match.className = hitClass;
  const range = document.createRange();
  range.setStart(node, from);
  range.setEnd(node, to);
  range.surroundContents(match);
}
