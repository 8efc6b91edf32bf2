/** Stores the commands that have arrived until a test reads them. */
export class Mailbox {
  readonly #kept: [code: string, data: unknown][] = [];
  readonly #waiting: [code: string, take: (data: never) => void][] = [];

  put(code: string, data: unknown): void {
    const index = this.#waiting.findIndex(([wanted]) => wanted === code);
    if (index >= 0) this.#waiting.splice(index, 1)[0]?.[1](data as never);
    else this.#kept.push([code, data]);
  }

  /** Resolves with the next command of this code, even if it has already arrived. */
  next<Data>(code: string): Promise<Data> {
    const index = this.#kept.findIndex(([kept]) => kept === code);
    if (index >= 0) return Promise.resolve(this.#kept.splice(index, 1)[0]?.[1] as Data);
    return new Promise((take) => this.#waiting.push([code, take]));
  }

  /** The codes of commands that weren't read. */
  get unread(): string[] {
    return this.#kept.map(([code]) => code);
  }
}
