import type { ChildPart } from "lit";
import { directive } from "lit/directive.js";
import { getCommittedValue, getDirectiveClass } from "lit/directive-helpers.js";
import { type RepeatDirective, repeat as repeatAndLeave } from "lit/directives/repeat.js";

type ForItem<T> = (item: T, index: number) => unknown;

const Repeat = getDirectiveClass(repeatAndLeave([], () => undefined)) as typeof RepeatDirective;

/** The library's own one takes rows out, but leaves the mark at the end of each: a list that is scrolled all day grows. */
class TidyRepeat extends Repeat {
  override update<T>(part: ChildPart, values: [items: Iterable<T>, keyOf: ForItem<T>, row: ForItem<T>]) {
    const before = rowsOf(part);
    const result = super.update<T>(part, values);
    const left = new Set(rowsOf(part));
    for (const row of before) if (!left.has(row)) (row.endNode as ChildNode | null)?.remove();
    return result;
  }
}

/** A copy: the library strikes out what it has moved. */
function rowsOf(part: ChildPart): ChildPart[] {
  const rows = getCommittedValue(part);
  return Array.isArray(rows) ? [...rows] : [];
}

/** Draws a row for each item; `keyOf` tells an item from all others, so that it keeps its elements wherever it moves. */
export const repeat = directive(TidyRepeat) as <T>(items: Iterable<T>, keyOf: ForItem<T>, row: ForItem<T>) => unknown;
