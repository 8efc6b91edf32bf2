/** Stores the commands that have arrived until a test reads them. */
export class Mailbox {
  readonly #arrived: [code: string, data: unknown][] = [];
  readonly #waiting: [code: string, resolve: (data: never) => void][] = [];

  put(code: string, data: unknown): void {
    const index = this.#waiting.findIndex(([wanted]) => wanted === code);
    if (index >= 0) this.#waiting.splice(index, 1)[0]?.[1](data as never);
    else this.#arrived.push([code, data]);
  }

  /** Resolves with the next command of this code, even if it has already arrived. */
  next<Data>(code: string): Promise<Data> {
    const index = this.#arrived.findIndex(([arrived]) => arrived === code);
    if (index >= 0) return Promise.resolve(this.#arrived.splice(index, 1)[0]?.[1] as Data);
    return new Promise((resolve) => this.#waiting.push([code, resolve]));
  }

  /** The codes of commands that weren't read. */
  get unread(): string[] {
    return this.#arrived.map(([code]) => code);
  }
}
