/** Finds a text in messages: marks every place where it stands, and goes from one to the next. */

const hitClass = "findItem";
const selectedClass = "findItemSelected";

interface Range {
  from: number;
  to: number;
}

export class OvTextFinder {
  /** In the order in which they stand. Messages that come later have none before the next search. */
  #hits: HTMLElement[] = [];
  #selected = 0;
  #text = "";

  /** "2 / 14", or "0" when the text stands nowhere; nothing before a search. */
  get result(): string {
    if (!this.#text) return "";
    return this.#hits.length ? `${this.#selected + 1} / ${this.#hits.length}` : "0";
  }

  /** Marks what the container's messages have of the text, word by word. The same text again leads to the next place. */
  find(container: Element, searched: string): void {
    const text = searched.trim().toLowerCase();
    if (!text) return;
    // Where there was none, older messages may have come in since.
    if (text === this.#text && this.#hits.length) {
      this.#select((this.#selected + 1) % this.#hits.length);
      return;
    }
    this.clear();
    this.#text = text;
    const words = text.split(/\s+/).map((word) => new RegExp(word.replace(/\W/gu, escapeSign), "giu"));
    for (const node of [...container.querySelectorAll(".messageText")].flatMap(ownText)) {
      // From the last to the first: what is cut off stands behind.
      for (const range of rangesOf(node.data, words).reverse()) mark(node, range);
    }
    this.#hits = [...container.querySelectorAll<HTMLElement>(`.${hitClass}`)];
    this.#select(0);
  }

  /** The messages read as before. */
  clear(): void {
    const parents = new Set(this.#hits.map(({ parentNode }) => parentNode));
    for (const hit of this.#hits) hit.replaceWith(...hit.childNodes);
    for (const parent of parents) parent?.normalize();
    this.#hits = [];
    this.#selected = 0;
    this.#text = "";
  }

  #select(index: number): void {
    this.#hits[this.#selected]?.classList.remove(selectedClass);
    const hit = this.#hits[index];
    if (!hit) return;
    this.#selected = index;
    hit.classList.add(selectedClass);
    hit.scrollIntoView({ block: "center" });
  }
}

const escapeSign = (sign: string) => `\\u{${(sign.codePointAt(0) as number).toString(16)}}`;

/** What the message itself says, with the names of its links: neither what it quotes nor its tables and files. */
function ownText(message: Element): Text[] {
  return [...message.childNodes].flatMap((node) => {
    if (node instanceof Text) return [node];
    // Some texts have an element around them as a whole.
    const isText = node instanceof Element && node.matches("a, .ov-bidi, .ov-indented");
    return isText ? ownText(node) : [];
  });
}

/** Where the words stand. Those that overlap are one place. */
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

function mark(node: Text, { from, to }: Range): void {
  const hit = document.createElement("fndel");
  hit.className = hitClass;
  const range = document.createRange();
  range.setStart(node, from);
  range.setEnd(node, to);
  range.surroundContents(hit);
}
