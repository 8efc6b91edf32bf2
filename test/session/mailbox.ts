/** Commands that have arrived, kept until a test asks for them. */
export class Mailbox {
  readonly #kept: [code: string, data: unknown][] = [];
  readonly #waiting: [code: string, take: (data: never) => void][] = [];

  put(code: string, data: unknown): void {
    const index = this.#waiting.findIndex(([wanted]) => wanted === code);
    if (index >= 0) this.#waiting.splice(index, 1)[0]?.[1](data as never);
    else this.#kept.push([code, data]);
  }

  /** The next command of this code, be it here already or not. */
  next<Data>(code: string): Promise<Data> {
    const index = this.#kept.findIndex(([kept]) => kept === code);
    if (index >= 0) return Promise.resolve(this.#kept.splice(index, 1)[0]?.[1] as Data);
    return new Promise((take) => this.#waiting.push([code, take]));
  }

  /** Codes that nobody has asked for. */
  get unread(): string[] {
    return this.#kept.map(([code]) => code);
  }
}
