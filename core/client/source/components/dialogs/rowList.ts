/** Rows by id, in an order of their own. One of thousands changes or moves as quickly as one of three. */
export class RowList<T extends { readonly id: string }> {
  readonly #rows = new Map<string, { item: T; rank: number }>();
  /** Made anew when it is looked at after a change. */
  #inOrder: readonly T[] | undefined;
  #lowest = 0;
  #highest = 0;

  /** All rows, from top to bottom. */
  get items(): readonly T[] {
    this.#inOrder ??= [...this.#rows.values()].sort((a, b) => a.rank - b.rank).map(({ item }) => item);
    return this.#inOrder;
  }

  get(id: string): T | undefined {
    return this.#rows.get(id)?.item;
  }

  /** Puts a row in place of the one with its id; a new one comes to the top, or else to the end. */
  put(item: T, atTop: boolean): void {
    const rank = this.#rows.get(item.id)?.rank ?? (atTop ? --this.#lowest : ++this.#highest);
    this.#rows.set(item.id, { item, rank });
    this.#inOrder = undefined;
  }

  /** Rows are replaced, never written to: whoever draws them sees by that which are to be drawn again. */
  change(id: string, fields: Partial<T>): void {
    const item = this.get(id);
    if (item) this.put({ ...item, ...fields }, true);
  }

  toTop(id: string): void {
    const row = this.#rows.get(id);
    if (!row) return;
    row.rank = --this.#lowest;
    this.#inOrder = undefined;
  }

  remove(id: string): void {
    if (this.#rows.delete(id)) this.#inOrder = undefined;
  }

  sort(compare: (a: T, b: T) => number): void {
    const sorted = this.items.toSorted(compare);
    this.#rows.clear();
    for (const [rank, item] of sorted.entries()) this.#rows.set(item.id, { item, rank });
    this.#inOrder = sorted;
    this.#lowest = 0;
    this.#highest = sorted.length;
  }
}
