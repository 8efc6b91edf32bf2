import type { ChildPart } from "lit";
import { directive } from "lit/directive.js";
import { getCommittedValue, getDirectiveClass } from "lit/directive-helpers.js";
import { repeat as litRepeat, type RepeatDirective } from "lit/directives/repeat.js";

type ForItem<T> = (item: T, index: number) => unknown;

const Repeat = getDirectiveClass(litRepeat([], () => undefined)) as typeof RepeatDirective;

/**
 * lit's own `repeat` removes rows, but leaves an end marker of each in the page, so a list that is scrolled all day
 * keeps growing. This one removes the markers, too.
 */
class TidyRepeat extends Repeat {
  override update<T>(part: ChildPart, values: [items: Iterable<T>, keyOf: ForItem<T>, row: ForItem<T>]) {
    const before = rowsOf(part);
    const result = super.update<T>(part, values);
    const left = new Set(rowsOf(part));
    for (const row of before) if (!left.has(row)) (row.endNode as ChildNode | null)?.remove();
    return result;
  }
}

/** Returns a copy, since lit modifies the list itself. */
function rowsOf(part: ChildPart): ChildPart[] {
  const rows = getCommittedValue(part);
  return Array.isArray(rows) ? [...rows] : [];
}

/** Draws a row for each item. `keyOf` returns the identity of an item, so that it keeps its elements when it moves. */
export const repeat = directive(TidyRepeat) as <T>(items: Iterable<T>, keyOf: ForItem<T>, row: ForItem<T>) => unknown;
