/** Rows by ID, in an order of their own. Changing or moving one takes the same time in a list of any length. */
export class RowList<T extends { readonly id: string }> {
  readonly #rows = new Map<string, { item: T; rank: number }>();
  /** Cache of the sorted rows, until the next change. */
  #sortedItems: readonly T[] | undefined;
  #lowest = 0;
  #highest = 0;

  get items(): readonly T[] {
    this.#sortedItems ??= [...this.#rows.values()].sort((a, b) => a.rank - b.rank).map(({ item }) => item);
    return this.#sortedItems;
  }

  get(id: string): T | undefined {
    return this.#rows.get(id)?.item;
  }

  /** Replaces the row with the same ID. A new row is added at the top or at the end. */
  put(item: T, atTop: boolean): void {
    const rank = this.#rows.get(item.id)?.rank ?? (atTop ? --this.#lowest : ++this.#highest);
    this.#rows.set(item.id, { item, rank });
    this.#sortedItems = undefined;
  }

  /** Replaces the row with a changed copy, so that lists can tell which rows to redraw. */
  change(id: string, fields: Partial<T>): void {
    const item = this.get(id);
    if (item) this.put({ ...item, ...fields }, true);
  }

  toTop(id: string): void {
    const row = this.#rows.get(id);
    if (!row) return;
    row.rank = --this.#lowest;
    this.#sortedItems = undefined;
  }

  remove(id: string): void {
    if (this.#rows.delete(id)) this.#sortedItems = undefined;
  }

  sort(compare: (a: T, b: T) => number): void {
    const sorted = this.items.toSorted(compare);
    this.#rows.clear();
    for (const [rank, item] of sorted.entries()) this.#rows.set(item.id, { item, rank });
    this.#sortedItems = sorted;
    this.#lowest = 0;
    this.#highest = sorted.length;
  }
}
